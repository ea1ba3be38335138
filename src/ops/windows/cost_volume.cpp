// Cost volume: how alike two inputs are at each place, with a channel for each shift of the second along its rows.
//
// Channel k is the mean over c of a(c, y, x) · b(c, y, x − k · step), and 0 where that lies outside.
#include "ops/frame/opencl/record.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"
#include "ops/windows/windows.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct CostVolumeLayer {
    TarnLayer head;
    uint32_t reserved = 0;
    int32_t step = 0;                         // columns from one shift to the next; counts as at least 1
    int32_t shifts = 0;
    uint32_t reserved2[12] = {};
};
#pragma pack(pop)
static_assert(sizeof(CostVolumeLayer) == 92);

int shape(CostVolumeLayer& l, const Dims& in, TarnTensor& out) { return set_shape(out, in.n, l.shifts, in.h, in.w); }

void on_opencl(ClLayer& l) {
    const CostVolumeLayer& p = l.parameters<CostVolumeLayer>();
    if (const ClPass pass = l.pass(l.state<ClState<204>>().kernel, "cost_volume")) {
        const ClTensor a = l.in(0), b = l.in(1), out = l.out_like({a.n, p.shifts, a.h, a.w});
        require(a.shape() == b.shape() && a.d == 1, tarn_bad_argument);
        pass.bind(out, {a, b, out,
                        Int16{a.pitch, a.plane, b.pitch, b.plane, out.pitch, out.plane, a.c, out.c, p.shifts, p.step}});
    }
    l.convert_constants();
}
}

const TarnOpTypeDescriptor op_desc_cost_volume =
    op_type<CostVolumeLayer, 0x37c>(113, with_tensors<{2}, {1}, first_to_first<shape>>);
const ClRecord cl_kernel_cost_volume = cl_record<ClState<204>, 0x3b9>(on_opencl);
const Operator op_cost_volume = {"CostVolume", &op_desc_cost_volume, {}, {&cl_kernel_cost_volume}};

Tensor cost_volume(NetBuilder& b, Tensor left, Tensor right, int shifts, int step) {
    return b.add<CostVolumeLayer>(op_cost_volume, {{left, right}}, [&](CostVolumeLayer& l) {
        l.shifts = shifts;
        l.step = step;
    });
}
}
