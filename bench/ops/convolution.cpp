// How much of a good matrix product's speed each convolution reaches: multiplications per second of both, in one run.
#include <cstdio>
#include <vector>

#include "bench.h"
#include "matrix_product.h"
#include "ops/convolution/whole_window.h"

using namespace ops;

// Times the float convolution kernels without a net around them and relates their multiplications
// per second to those of a MatrixProduct timed in the same turn of the loop. For each shape, main
// derives the output's size, allocates the buffers, describes the work in a Convolution that
// points into them, and prints what fastest finds. The buffers and the staging memory must outlive
// the timed runs.
int main() {
    struct Shape {
        const char* name;
        int channels, out_channels, size, window, stride, dilation;
        bool depthwise;
    };
    const Shape shapes[] = {
        {"3 x 3", 64, 64, 80, 3, 1, 1, false},          {"3 x 3, few channels", 16, 16, 320, 3, 1, 1, false},
        {"3 x 3, small planes", 256, 256, 10, 3, 1, 1, false}, {"3 x 3, dilation 2", 64, 64, 80, 3, 1, 2, false},
        {"3 x 3, stride 2", 64, 64, 80, 3, 2, 1, false}, {"5 x 5, stride 2", 32, 64, 80, 5, 2, 1, false},
        {"2 x 2, stride 2", 64, 64, 80, 2, 2, 1, false}, {"1 x 1", 64, 64, 80, 1, 1, 1, false},
        {"1 x 1, stride 2", 64, 128, 80, 1, 2, 1, false},  {"3 x 3 depthwise", 64, 64, 80, 3, 1, 1, true},
        {"3 x 3 depthwise, stride 2", 64, 64, 80, 3, 2, 1, true}, {"5 x 5 depthwise", 64, 64, 80, 5, 1, 1, true},
        {"3 x 3 depthwise, small planes", 512, 512, 7, 3, 1, 1, true},
        {"3 x 3 to one channel", 64, 1, 80, 3, 1, 1, false},    {"the same for each two", 2, 1, 80, 3, 1, 1, false},
        {"7 x 7 depthwise", 64, 64, 80, 7, 1, 1, true}, {"3 x 3, dilation 16", 64, 64, 80, 3, 1, 16, false},
        {"the whole input", 32, 32, 16, 16, 1, 1, false}, {"the whole input, depthwise", 256, 256, 16, 16, 1, 1, true}};
    MatrixProduct product;
    for (const Shape& s : shapes) {
        // A window of 3 with dilation 2 reaches over 2 * 2 + 1 = 5 samples and gets a pad of 2,
        // which keeps the size at stride 1. Even windows get no pad, so 16 on a plane of 16 leaves
        // a single result.
        const int reach = s.dilation * (s.window - 1) + 1, pad = s.window % 2 ? reach / 2 : 0;
        // The division rounds down: 3 x 3 with stride 2 gives (80 + 2 - 3) / 2 + 1 = 40. A
        // depthwise output channel reads one input channel, so inputs shrinks both the weights and
        // the count of products.
        const int out = (s.size + 2 * pad - reach) / s.stride + 1, inputs = s.depthwise ? 1 : s.channels;
        std::vector<float> in(size_t(s.channels * s.size * s.size), 1), result(size_t(s.out_channels * out * out));
        std::vector<float> weights(size_t(s.out_channels * inputs * s.window * s.window), 0.5f),
            bias(size_t(s.out_channels));
        Convolution<float> c = {.in = in.data(),
                                .in_channels = s.channels,
                                .in_plane = s.size * s.size,
                                .out = result.data(),
                                .out_channels = s.out_channels,
                                .out_plane = out * out,
                                .out_row = out,
                                .weights = weights.data(),
                                .bias = bias.data(),
                                .rows = axis(s.size, out, s.window, s.stride, s.dilation, pad),
                                .columns = axis(s.size, out, s.window, s.stride, s.dilation, pad),
                                .depthwise = s.depthwise};
        std::vector<std::byte> staging(staging_bytes(c));
        const auto run = [&] {
            is_whole_window(c) ? convolve_whole_window(c, staging.data()) : convolve(c, staging.data());
        };
        const double time = fastest(run, 30), other = fastest(product, 10);
        const double products = double(s.out_channels) * out * out * inputs * s.window * s.window;
        // Products per millisecond times 2e-6 are Gflop/s, as a multiplication and its addition
        // count as two: 235,929,600 products in 2 ms make 235.9. The percentage compares products
        // alone.
        std::printf("%-28s %7.3f ms, %5.1f Gflop/s = %3.0f %% of a matrix product (%.1f)\n", s.name, time,
                    2e-6 * products / time, 100 * products / time / (product.products() / other),
                    2e-6 * product.products() / other);
    }
}
