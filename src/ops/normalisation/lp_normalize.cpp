// Lp normalisation: divides the channels at each place by their norm.
#include <cmath>

#include "ops/frame/opencl/record.h"
#include "ops/frame/shape_rules.h"
#include "ops/normalisation/normalisation.h"
#include "ops/normalisation/slices.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// The CPU path gathers one factor per place over a block of places, then multiplies each channel
// slice by it; the OpenCL path hands the whole job to one kernel pass. Both accept only the
// channel axis with p = 2, but they refuse anything else with different codes: tarn_unsupported
// from the CPU, tarn_bad_argument from OpenCL. lp_normalize sets epsilon alone, so the layers it
// adds keep the defaults that both paths accept.
struct LpNormalizeLayer {
    TarnLayer head;
    float p = 2;
    int32_t axis = dim_c;
    float epsilon = 1e-12f;                   // is added under the root
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(LpNormalizeLayer) == 76);

template <class T> void normalise(float epsilon, Slices<T> x, Slices<T> y, int places) {
    float factors[block_places];
    // The fold starts from epsilon rather than 0, so with a positive epsilon a place whose
    // channels are all 0 still gets a finite factor. Channels 3 and 4 sum to 25 (plus epsilon),
    // which gives the factor 0.2 and the results 0.6 and 0.8.
    fold_slices(x, places, epsilon, [](Lanes sum, Lanes v) { return fused_add(v, v, sum); }, factors);
    // The root and the quotient are taken in double, and rounded to float once.
    for (int i = 0; i < places; ++i) factors[i] = float(1 / std::sqrt(double{factors[i]}));
    for (int s = 0; s < x.count; ++s) map_run(y[s], places, std::multiplies{}, x[s], factors);
}

int run(TarnNet* net, uint32_t, uint32_t offset) {
    const LpNormalizeLayer& l = *at<LpNormalizeLayer>(net, offset);
    const bool bytes = input(net, offset).type == DataType::u8;
    const Demands demands = {.same_shape = true, .other_type = bytes ? tarn_unsupported : tarn_bad_argument};
    return run_as<float, Half>(net, offset, demands, [&]<class T>(const ViewOf<T>& in, const ViewOf<T>& out) {
        if (l.axis != dim_c || l.p != 2) return tarn_unsupported;
        across_slices(in, out, dim_c, [&](Slices<T> x, Slices<T> y, int places) {
            normalise(l.epsilon, x, y, places);
        });
        return tarn_ok;
    });
}

void on_opencl(ClLayer& l) {
    const LpNormalizeLayer& p = l.parameters<LpNormalizeLayer>();
    require(p.axis == dim_c && p.p == 2, tarn_bad_argument);
    if (const ClPass pass = l.pass(l.state<ClState<204>>().kernel, "normalizenn_axis_c")) {
        const ClTensor in = l.in(), out = l.out_like(in);
        pass.bind(out, {in, out, Int8{in.d, in.c, in.pitch, in.plane, out.pitch, out.plane},
                        std::array{+p.p, +p.epsilon}});
    }
    l.convert_constants();
}
}

const TarnOpTypeDescriptor op_desc_lp_normalize = op_type<LpNormalizeLayer, 0x248>(63, copy_five);
const TarnKernelRecord cpu_kernel_lp_normalize = cpu_kernel<KernelState<9>, 0x275>(run);
const ClRecord cl_kernel_normalize = cl_record<ClState<204>, 0x340>(on_opencl);
const Operator op_lp_normalize = {
    "LpNormalize", &op_desc_lp_normalize, {&cpu_kernel_lp_normalize}, {&cl_kernel_normalize}};

Tensor lp_normalize(NetBuilder& b, Tensor x, float epsilon) {
    return b.add<LpNormalizeLayer>(op_lp_normalize, {{x}}, [&](LpNormalizeLayer& l) { l.epsilon = epsilon; });
}
}
