// Max and sum norm: divides the channels at each place by their largest, drops the small ones, and divides by the sum.
#include "ops/frame/opencl/record.h"
#include "ops/frame/shape_rules.h"
#include "ops/normalisation/normalisation.h"
#include "ops/normalisation/slices.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// The work takes two rounds. The first divides by the largest channel and writes the shares that
// pass the threshold; the second sums those shares, not the input, and divides by that sum. The
// CPU does both on one block of places, using the output as its working store, while OpenCL gives
// each round a kernel and puts a temporary tensor between them.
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
    // v != v holds only for NaN, so a NaN replaces the largest so far, and it then stays because
    // nothing compares greater than it. Every share at that place becomes NaN, fails the threshold
    // test and is written as 0.
    const auto larger_or_nan = [](Lanes most, Lanes v) { return ((v > most) | (v != v)) ? v : most; };
    fold_slices(x, places, lowest_of<float>, larger_or_nan, divisors);
    const auto unless_small = [=](Lanes v, Lanes largest) {
        const Lanes share = v / (largest + epsilon);
        // A share equal to the threshold is dropped too. With channels 8, 4 and 1, a threshold of
        // 0.2 and no epsilon, the shares are 1, 0.5 and 0.125; the last becomes 0, the sum is 1.5,
        // and the results are about 0.67, 0.33 and 0.
        return share > threshold ? share : splat(0);
    };
    for (int s = 0; s < x.count; ++s) map_run(y[s], places, unless_small, x[s], divisors);
    // The largest values are overwritten by the sums here, so this has to wait until the loop
    // above has divided every slice.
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

#pragma pack(push, 1)
struct ClMaxSumState {
    Word tag;
    TarnClKernelSlot by_largest, by_sum;
    TarnTensor shares;
    ClBufferNumber buffer;
    uint8_t reserved[124];

    void each_part(auto& visit) { visit(by_largest), visit(by_sum), visit(shares), visit(buffer); }
};
#pragma pack(pop)
// The size is held at 388 bytes, so room for a new field has to come out of `reserved`.
static_assert(sizeof(ClMaxSumState) == 388);

void on_opencl(ClLayer& l) {
    const MaxSumNormLayer& p = l.parameters<MaxSumNormLayer>();
    ClMaxSumState& state = l.state<ClMaxSumState>();
    const auto sizes = [](const ClTensor& from, const ClTensor& to) {
        return Int8{from.c, from.pitch, from.plane, to.c, to.pitch, to.plane, to.d};
    };
    // Lives outside both blocks because the first pass writes it and the second reads it and
    // shapes the output after it.
    ClTensor shares;
    if (const ClPass pass = l.pass(state.by_largest, "max_select_norm_step0")) {
        const ClTensor in = l.in();
        shares = l.temporary(state.shares, state.buffer, in);
        pass.bind(in, {in, shares, +p.threshold, +p.epsilon, sizes(in, shares)});
    }
    if (const ClPass pass = l.pass(state.by_sum, "max_select_norm_step1")) {
        const ClTensor out = l.out_like(shares);
        pass.bind(out, {shares, out, +p.epsilon, sizes(shares, out)});
    }
    l.convert_constants();
}
}

const TarnOpTypeDescriptor op_desc_channel_max_sum_norm = op_type<MaxSumNormLayer, 0x19b>(55, copy_four);
const TarnKernelRecord cpu_kernel_channel_max_sum_norm = cpu_kernel<KernelState<11>, 0x1be>(run);
const ClRecord cl_kernel_max_select_norm = cl_record<ClMaxSumState, 0x19d>(on_opencl);
const Operator op_max_sum_norm = {
    "MaxSumNorm", &op_desc_channel_max_sum_norm, {&cpu_kernel_channel_max_sum_norm}, {&cl_kernel_max_select_norm}};

Tensor max_sum_norm(NetBuilder& b, Tensor x, float threshold, float epsilon) {
    return b.add<MaxSumNormLayer>(op_max_sum_norm, {{x}}, [&](MaxSumNormLayer& l) {
        l.threshold = threshold;
        l.epsilon = epsilon;
    });
}
}
