// All operators of this engine. A new one is a new line in the list.
#include "engine/registry.h"

#include "common/check.h"
#include "engine/cpu_plan.h"
#include "ops/frame/record_ids.h"
#include "ops/operators.h"

namespace ops {
namespace {
constexpr const Operator* operators[] = {
    &op_output,             // operator types 0, 1, 2, …
    &op_input,
    &op_convolution,
    &op_pooling,
    &op_softmax,
    &op_concat,
    &op_eltwise,
    &op_shufflechannel,
    &op_deconvolution,
    &op_resize_bilinear,
    &op_scale,
    &op_depth_to_space,
    &op_layout_export,
};

TarnOpRegistry fill_registry() {
    TarnOpRegistry registry = {
        .version = {1, 2, 0, 523},
        .identifier = "7d1f0c52a9e84b36b0c7e15f2a83d964",
        .build_date = "12/22/2023",
        .banner = "Norvale_RorER_1.2.0.523_#23002-11-B5683",
        .notice = "Norvale Vesperine inference engine",
        .reserved = {0, 1},
        .records = {},
        .ids = record_ids,
        .operators = {}};
    const auto add = [&](const TarnRecord& record) {
        const int32_t place = tarn_find_u32(record_ids, registry_size, record.id);
        INVARIANT(place > 0 && (!registry.records[place] || registry.records[place] == &record));
        registry.records[place] = &record;
    };
    add(op_desc_generic.record);
    add(cpu_net_state.record);
    for (const Operator* op : operators) {
        add(op->type->record);
        op->each_kernel([&](TarnBackendId, const TarnKernelRecord& kernel) { add(kernel.record); });
        INVARIANT(!registry.operators[op->type->op_type]);
        registry.operators[op->type->op_type] = op;
    }
    return registry;
}
}
}

const TarnOpRegistry* tarn_op_registry() {
    static const TarnOpRegistry registry = ops::fill_registry();
    return &registry;
}
