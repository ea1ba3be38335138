// Convolutions of volumes, and deconvolutions: products per second, beside the direct 3 x 3 of the same type. Also the
// maxima of a volume's windows, beside their means.
#include "bench.h"
#include "last_layer.h"
#include "ops/convolution/conv3d.h"
#include "ops/windows/windows.h"

using namespace ops;

namespace {
// The values step by 1/64 from -0.125 to 16/64 - 0.125 = 0.125 and start again after 17, so signs
// are mixed and a full cycle sums to zero.
std::vector<float> some_weights(int count) {
    std::vector<float> weights(size_t(count), 0);
    for (size_t i = 0; i < weights.size(); ++i) weights[i] = float(i % 17) / 64 - 0.125f;
    return weights;
}

// Makes a net around one layer: describe gets the builder and the input and returns the layer's
// result, which is then given the range -8 to 8.
template <class Describe> LastLayer layer_of(DataType type, Shape in, Describe&& describe) {
    NetBuilder b(type);
    const Tensor x = b.input(in, {.range = Range{-4, 4}});
    return {b, {x}, b.fix(describe(b, x), {.range = Range{-8, 8}})};
}

// products counts the multiplications in one run of layer. The yardstick has 64 * 64 * 9 weights
// at 80 * 80 positions, about 236 million products; a layer with three times as many that takes
// three times as long gets 100 %.
void rate(const char* name, DataType type, const LastLayer& layer, double products) {
    constexpr int channels = 64, side = 80, weights = channels * channels * 9;
    const LastLayer direct = layer_of(type, {1, channels, side, side}, [](NetBuilder& b, Tensor x) {
        return conv(b, x, {.kernel = 3, .pad = 1, .direct = true}, some_weights(weights));
    });
    // The least time counts, since disturbances only add to it; 1e9 gives way to the first
    // measurement.
    double time = 1e9, direct_time = 1e9;
    for (int turn = 0; turn < 8; ++turn)              // in turns, so that both meet the same machine
        time = std::min(time, fastest(layer, 3)), direct_time = std::min(direct_time, fastest(direct, 3));
    std::printf("%-40s %-6s %7.3f ms: %4.0f %% of the direct 3 x 3\n", name, type == DataType::u8 ? "bytes" : "floats",
                time, 100 * products / time / (double{weights} * side * side / direct_time));
}

// There are 32 * 32 * 27 = 27648 weights, used at 40 * 40 * 16 positions. Winograd is credited
// with the same count although it multiplies less, so it may pass 100 %.
void rate_volume(const char* name, DataType type, Conv3dLayout layout) {
    constexpr Shape in = {1, 32, 40, 40, 16};
    constexpr int weights = in.c * in.c * 27;
    const Conv3dOptions o = {.kernel = 3, .pad_begin = 1, .pad_end = 1, .layout = layout};
    const auto describe = [&](NetBuilder& b, Tensor x) { return conv3d(b, x, o, some_weights(weights)); };
    rate(name, type, layer_of(type, in, describe), double{weights} * in.d * in.h * in.w);
}

// Each input position meets the whole kernel, so the products follow from the input's size and the
// stride doesn't enter. Groups divide the weights: 32 * 32 / 32 * 4 * 4 = 512 depthwise, against
// 32 * 64 * 4 * 4 = 32768 without groups.
void rate_deconvolution(const char* name, DataType type, Shape in, int outputs, const DeconvOptions& o) {
    const int weights = outputs * in.c / o.groups * o.kernel.h * o.kernel.w;
    const auto describe = [&](NetBuilder& b, Tensor x) { return deconv(b, x, o, some_weights(weights)); };
    rate(name, type, layer_of(type, in, describe), double(weights) * in.h * in.w);
}
}

int main() {
    const auto pooled = [](PoolKind kind) {
        const Pool3dOptions o = {.plane = {.kind = kind, .window = 3, .pad = 1}, .window_d = 3, .pad_front = 1,
                                 .pad_back = 1};
        return layer_of(DataType::f32, {1, 32, 40, 40, 16}, [&](NetBuilder& b, Tensor x) { return pool3d(b, x, o); });
    };
    compare("largest of 3 x 3 x 3", pooled(PoolKind::max), "means", pooled(PoolKind::average), 20);
    for (const DataType type : {DataType::f32, DataType::u8}) {
        rate_volume("3 x 3 x 3 in blocks", type, Conv3dLayout::blocks);
        rate_volume("3 x 3 x 3 by Winograd", type, Conv3dLayout::winograd);
        rate_deconvolution("deconvolution 4 x 4, stride 2", type, {1, 64, 80, 80}, 32,
                           {.kernel = 4, .stride = 2, .pad = 1});
        rate_deconvolution("deconvolution 2 x 2, stride 2", type, {1, 16, 160, 160}, 16, {.kernel = 2, .stride = 2});
        rate_deconvolution("deconvolution 4 x 4, stride 2, depthwise", type, {1, 32, 80, 80}, 32,
                           {.kernel = 4, .stride = 2, .pad = 1, .groups = 32});
        rate_deconvolution("deconvolution 2 x 2, stride 2, depthwise", type, {1, 32, 80, 80}, 32,
                           {.kernel = 2, .stride = 2, .groups = 32});
    }
}
