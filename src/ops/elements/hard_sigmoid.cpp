// Hard sigmoid: slope · x + offset, kept within 0 … 1.
#include "ops/elements/elements.h"
#include "ops/elements/map_opencl.h"
#include "ops/frame/map.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Maps each element through a clamped line whose slope and offset are set when the network is
// built. The CPU does so in float lanes, and OpenCL passes the same two numbers to its kernel.
// Both read them from this layer, so its packed layout must stay as it is.
struct HardSigmoidLayer {
    TarnLayer head;
    float slope = 0, offset = 0;
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(HardSigmoidLayer) == 72);

int run(TarnNet* net, uint32_t, uint32_t layer) {
    const HardSigmoidLayer& l = *at<HardSigmoidLayer>(net, layer);
    const Lanes slope = splat(l.slope), offset = splat(l.offset);
    return run_as<float>(net, layer, map_demands(), [&]<class T>(const ViewOf<T>& in, const ViewOf<T>& out) {
        // With slope 0.2 and offset 0.5, x = 1 gives 0.7, x = 3 gives 1.1 and is cut to 1, and x =
        // −3 gives −0.1 and is raised to 0.
        map_elements(out, [=](Lanes x) { return within(fused_add(slope, x, offset), 0, 1); }, in);
        return tarn_ok;
    });
}

void on_opencl(ClLayer& l) {
    const HardSigmoidLayer& p = l.parameters<HardSigmoidLayer>();
    map_on_opencl(l, "hardsigmoid", [&](const ClPass& pass, const ClTensor& in, const ClTensor& out) {
        // The pluses copy the two floats out of the packed struct, to whose fields no reference
        // can bind.
        pass.bind(out, {in, out, pitches(in, out), +p.slope, +p.offset});
    });
}
}

const TarnOpTypeDescriptor op_desc_type116 = op_type<HardSigmoidLayer, 0x3ce>(116, copy_five);
const TarnKernelRecord cpu_kernel_type116 = cpu_kernel<KernelState<9>, 0x3d0>(run);
const ClRecord cl_kernel_hardsigmoid = cl_record<ClMapState, 0x410>(on_opencl);
const Operator op_hard_sigmoid = {"HardSigmoid", &op_desc_type116, {&cpu_kernel_type116}, {&cl_kernel_hardsigmoid}};

Tensor hard_sigmoid(NetBuilder& b, Tensor x, float slope, float offset) {
    return b.add<HardSigmoidLayer>(op_hard_sigmoid, {{x}}, [&](HardSigmoidLayer& l) {
        l.slope = slope;
        l.offset = offset;
    });
}
}
