// Max and sum norm: divides the channels at each place by their largest, drops the small ones, and divides by the sum.
#include "ops/frame/shape_rules.h"
#include "ops/normalisation/normalisation.h"
#include "ops/normalisation/slices.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct MaxSumNormLayer {
    TarnLayer head;
    uint32_t reserved = 0;
    float epsilon = 0;                        // is added to both divisors
    float threshold = 0;                      // of a value over the largest
    uint32_t reserved2[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(MaxSumNormLayer) == 76);

void normalise(float threshold, float epsilon, Slices<float> x, Slices<float> y, int places) {
    float divisors[block_places];
    const auto larger_or_nan = [](Lanes most, Lanes v) { return ((v > most) | (v != v)) ? v : most; };
    fold_slices(x, places, lowest_of<float>, larger_or_nan, divisors);
    const auto unless_small = [=](Lanes v, Lanes largest) {
        const Lanes share = v / (largest + epsilon);
        return share > threshold ? share : splat(0);
    };
    for (int s = 0; s < x.count; ++s) map_run(y[s], places, unless_small, x[s], divisors);
    sums_of(y, places, divisors);
    for (int s = 0; s < x.count; ++s)
        map_run(y[s], places, [=](Lanes share, Lanes sum) { return share / (sum + epsilon); }, y[s], divisors);
}

int run(TarnNet* net, uint32_t, uint32_t offset) {
    const MaxSumNormLayer& l = *at<MaxSumNormLayer>(net, offset);
    return run_as<float>(net, offset, {.same_shape = true}, [&]<class T>(const ViewOf<T>& in, const ViewOf<T>& out) {
        across_slices(in, out, dim_c, [&](Slices<T> x, Slices<T> y, int places) {
            normalise(l.threshold, l.epsilon, x, y, places);
        });
        return tarn_ok;
    });
}
}

const TarnOpTypeDescriptor op_desc_channel_max_sum_norm = op_type<MaxSumNormLayer, 0x19b>(55, copy_four);
const TarnKernelRecord cpu_kernel_channel_max_sum_norm = cpu_kernel<KernelState<11>, 0x1be>(run);
const Operator op_max_sum_norm = {"MaxSumNorm", &op_desc_channel_max_sum_norm, {&cpu_kernel_channel_max_sum_norm}};

Tensor max_sum_norm(NetBuilder& b, Tensor x, float threshold, float epsilon) {
    return b.add<MaxSumNormLayer>(op_max_sum_norm, {{x}}, [&](MaxSumNormLayer& l) {
        l.threshold = threshold;
        l.epsilon = epsilon;
    });
}
}
