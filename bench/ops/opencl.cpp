// Convolutions on OpenCL, as a share of the multiply-adds a second that a kernel without any memory reaches.
#include <vector>

#include "opencl_bench.h"
#include "ops/convolution/conv3d.h"

using namespace ops;

namespace {
// Measures the device's arithmetic peak, then times nets of one convolution and prints their rates
// as shares of that peak or of an earlier row. rate and volume_rate build a net, time its forward
// pass and hand the count of multiply-adds to report; main keeps the rates of the two plain 3 x 3
// rows as the measure for later ones. The ClReference in main must exist before the first of these
// calls.
constexpr Shape shape = {1, 32, 272, 272};

// Multiply-adds a millisecond, of eight independent chains of float4.
double peak_rate() {
    // rounds and the factor 8 * 4 below must agree with the loops in the source: 16384 * 1024 * 32
    // = 536,870,912 multiply-adds.
    constexpr size_t items = 1 << 14, rounds = 1024;
    // Each chain depends on its own last value, the factor arrives as an argument, and the output
    // sums all eight chains, so that the compiler can't drop a chain or work it out beforehand.
    const char* source = R"(
        kernel void plain(global float4* out, float factor) {
            float4 sums[8];
            for (int i = 0; i < 8; ++i) sums[i] = (float4)(i, 1, 2, get_global_id(0));
            for (int round = 0; round < 1024; ++round)
                _Pragma("unroll") for (int i = 0; i < 8; ++i) sums[i] = mad(sums[i], factor, 1.0f);
            out[get_global_id(0)] = sums[0] + sums[1] + sums[2] + sums[3] + sums[4] + sums[5] + sums[6] + sums[7];
        })";
    const double time = PlainKernel(source).time({items}, PlainBuffer(4 * items).memory, 0.5f);
    return double(items * rounds * 8 * 4) / time;
}

// Returns the rate. Winograd counts the multiply-adds that it stands for.
double report(const char* name, double multiply_adds, double time, double other, const char* other_name) {
    const double own = multiply_adds / time;
    std::printf("%-44s %9.2f ms = %5.0f %% of the rate of %s\n", name, time, 100 * own / other, other_name);
    return own;
}

// Of a net of one layer, with its pass for the border.
template <class Options>
double rate(const char* name, DataType type, const Options& o, double other, const char* other_name) {
    constexpr bool spreads = std::is_same_v<Options, DeconvOptions>;
    const std::vector<float> weights(size_t(shape.c * shape.c * o.kernel.h * o.kernel.w), 0.01f);
    NetBuilder b(type);
    Tensor y = b.input(shape);
    if constexpr (spreads) y = deconv(b, y, o, weights);
    else y = conv(b, y, o, weights);
    b.output(y);
    // A convolution applies its weights once for each output place, a deconvolution once for each
    // input place. At stride 2 a convolution of 272 x 272 thus counts 9216 weights * 136 * 136 =
    // 170,459,136.
    const Shape places = spreads ? shape : b.shape(y);
    return report(name, double(weights.size()) * places.h * places.w, forward_time(b, shape), other, other_name);
}

// As many samples as the planes have, in eight slices.
void volume_rate(const char* name, DataType type, bool by_tiles, double other, const char* other_name) {
    // 136 * 68 * 8 = 73,984 = 272 * 272 places, which is why the count below can use shape's h and
    // w.
    constexpr Shape volume = {1, shape.c, shape.h / 2, shape.w / 4, 8};
    const std::vector<float> weights(size_t(shape.c * shape.c * 27), 0.01f);
    NetBuilder b(type);
    const Conv3dOptions o = {.kernel = 3, .pad_begin = 1, .pad_end = 1, .winograd_on_opencl = by_tiles};
    b.output(conv3d(b, b.input(volume), o, weights));
    report(name, double(weights.size()) * shape.h * shape.w, forward_time(b, volume), other, other_name);
}
}

int main() {
    const ClReference runtime;
    check(bool(runtime));
    using enum TarnDataType;
    const ConvOptions three = {.kernel = 3, .pad = 1}, halving = {.kernel = 3, .stride = 2, .pad = 1};
    const DeconvOptions doubling = {.kernel = 3, .stride = 2, .pad = {0, 0, 1, 1}};
    const double peak = peak_rate();
    const double single = rate("3 x 3, 32 to 32 channels at 272 x 272", f32, three, peak, "eight chains");
    rate("1 x 1", f32, ConvOptions{}, peak, "eight chains");
    const double half = rate("3 x 3 in half", f16, three, single, "3 x 3");
    rate("1 x 1 in half", f16, ConvOptions{}, half, "3 x 3 in half");
    rate("3 x 3 of stride 2 in half", f16, halving, half, "3 x 3 in half");
    rate("deconvolution 3 x 3 of stride 2 in half", f16, doubling, half, "3 x 3 in half");
    const ConvOptions tiles = {.kernel = 3, .pad = 1, .winograd_on_opencl = true};
    rate("3 x 3 by Winograd", f32, tiles, single, "3 x 3");
    rate("3 x 3 by Winograd in half", f16, tiles, half, "3 x 3 in half");
    volume_rate("3 x 3 x 3", f32, false, single, "3 x 3");
    volume_rate("3 x 3 x 3 in half", f16, false, half, "3 x 3 in half");
    volume_rate("3 x 3 x 3 by Winograd", f32, true, single, "3 x 3");
}
