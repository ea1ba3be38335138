// Constant expand: appends channels that hold one value.
#include "ops/frame/shape_rules.h"
#include "ops/movement/movement.h"
#include "ops/movement/reindex.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Widens a tensor along C by a number of channels that hold one value. The builder function fills
// the record, the shape rule adds the new channels to the input's, and the OpenCL kernel writes
// the result. The operator lists no other kernel.
struct ConstExpandLayer {
    TarnLayer head;
    float value = 0;
    int32_t channels = 1;
    uint32_t axis = 0;                        // has to be C
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(ConstExpandLayer) == 76);

int shape(ConstExpandLayer& l, const Dims& in, TarnTensor& out) {
    if (l.axis != dim_c) return tarn_unsupported;
    // An input of 3 channels with 2 to append gives 5; the other extents pass through.
    return set_five(out, {in.n, in.c + l.channels, in.h, in.w, in.d});
}

void on_opencl(ClLayer& l) {
    const ConstExpandLayer& p = l.parameters<ConstExpandLayer>();
    // The kernel is written for C alone, so a record that names another axis has to stop here.
    require(p.axis == dim_c, tarn_bad_argument);
    reindex(l, "constexpand_axis_c", [&](const ClPass& pass, const ClTensor& in, const ClTensor& out) {
        // The unary plus copies the value, since a reference can't bind to a field of a packed
        // record.
        pass.bind(out, {in, out, +p.value, both_sides(in, out), geometry(out)});
    });
}
}

const TarnOpTypeDescriptor op_desc_const_expand =
    op_type<ConstExpandLayer, 0x1bc>(58, with_tensors<one_or_more, {1}, first_to_first<shape>>);
const ClRecord cl_kernel_constexpand = cl_record<ClMoveState, 0x1c2>(on_opencl);
const Operator op_const_expand = {"ConstExpand", &op_desc_const_expand, {}, {&cl_kernel_constexpand}};

Tensor const_expand(NetBuilder& b, Tensor x, int channels, float value) {
    return b.add<ConstExpandLayer>(op_const_expand, {.inputs = {x}, .passes_range = true}, [&](ConstExpandLayer& l) {
        l.axis = dim_c;
        l.channels = channels;
        l.value = value;
    });
}
}
