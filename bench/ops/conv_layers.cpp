// Whole layers of convolution, as the builder makes them, beside the direct record on floats.
#include "bench.h"
#include "engine/engine_model.h"
#include "ops/convolution/convolution.h"

using namespace ops;

namespace {
// Times single convolution layers on the CPU, in the type and layout that a row asks for, against
// the same convolution done directly on floats. For each row main builds two Layers: the
// constructor makes a net, binds its buffers and runs one forward pass, and the call operator then
// repeats the layer's kernel without the rest of the net. That first pass must come before any
// call. A Size gives a layer equal input and output channels and square planes.
struct Size {
    int channels, side;
};

// A net of one convolution that has run once; calling it runs that layer alone.
class Layer {
public:
    Layer(DataType type, Size size, const ConvOptions& o) {
        const Shape shape = {1, size.channels, size.side, size.side};
        // Multiplies before it divides: 64 channels with a 3 x 3 kernel need 64 * 64 * 9 = 36864
        // weights in one group, and 576 in 64 groups.
        std::vector<float> weights(size_t(size.channels * size.channels / o.groups * o.kernel.h * o.kernel.w));
        for (size_t i = 0; i < weights.size(); ++i) weights[i] = float(i % 17) / 64 - 0.125f;
        NetBuilder b(type);
        b.output(b.fix(conv(b, b.input(shape, {.range = Range{-1, 1}}), o, weights), {.range = Range{0, 8}}));
        const Blobs blobs = b.finish(Backend::cpu);
        model.open(nullptr, blobs.graph, blobs.weights);
        TarnNet* const net = model.net();
        // The input's size is enough for an output of as many channels whose side stays the same,
        // or falls from 80 to 40 with stride 2.
        in.assign(shape.elements(), 0.5f), out.resize(in.size());
        Tarn_Net_SetInputData(net, 0, in.data());
        Tarn_Net_SetOutputData(net, 0, out.data());
        status = Tarn_Net_Forward(net, nullptr);
    }

    void operator()() const {
        TarnNet* const net = model.net();
        const uint32_t layer = entries(net, net->layers)[0], state = at<TarnLayer>(net, layer)->state;
        tarn_kernel_record(net, state)->run(net, state, layer);
    }
    int status;

private:
    EngineModel model;
    std::vector<float> in, out;
};
}

int main() {
    using enum TarnDataType;
    struct Row {
        const char* name;
        DataType type;
        Size size;
        ConvOptions options;
    };
    // For a 3 x 3 in one group, deep and wide need equally many multiplications: 64 * 64 * 9 * 80
    // * 80 = 16 * 16 * 9 * 320 * 320 = 235,929,600. They differ in how these spread over channels
    // and places.
    const Size deep = {64, 80}, wide = {16, 320}, small = {256, 10}, odd = {256, 14}, smallest = {512, 7};
    const ConvOptions three = {.kernel = 3, .pad = 1}, depthwise = {.kernel = 3, .pad = 1, .groups = deep.channels};
    const Row rows[] = {
        {"Winograd", f32, deep, three},
        {"Winograd", f32, wide, three},
        {"Winograd", f32, small, three},
        {"3 x 3 as the builder likes", f32, smallest, three},
        {"packed 3 x 3", f32, deep, {.kernel = 3, .pad = 1, .layout = TarnLayout::packed_3x3}},
        {"packed 3 x 3", f32, wide, {.kernel = 3, .pad = 1, .layout = TarnLayout::packed_3x3}},
        {"packed 3 x 3", f32, small, {.kernel = 3, .pad = 1, .layout = TarnLayout::packed_3x3}},
        {"packed 3 x 3, stride 2", f32, deep, {.kernel = 3, .stride = 2, .pad = 1}},
        {"packed 1 x 1", f32, deep, {}},
        {"packed 1 x 1, ReLU", f32, deep, {.act = Act::relu}},
        {"packed depthwise", f32, deep, depthwise},
        {"packed depthwise, stride 2", f32, deep, {.kernel = 3, .stride = 2, .pad = 1, .groups = deep.channels}},
        {"packed depthwise", f32, odd, {.kernel = 3, .pad = 1, .groups = odd.channels}},
        {"bytes, 3 x 3", u8, deep, three},
        {"bytes, 3 x 3", u8, wide, three},
        {"bytes, 3 x 3", u8, small, three},
        {"bytes, Winograd", u8, deep, {.kernel = 3, .pad = 1, .layout = TarnLayout::winograd_3x3}},
        {"bytes, 1 x 1", u8, deep, {}},
        {"bytes, 1 x 1", u8, smallest, {}},
        {"bytes, depthwise", u8, deep, depthwise},
        {"halves, Winograd", f16, deep, three},
        {"halves, depthwise", f16, deep, depthwise},
    };
    for (const auto& [name, type, size, options] : rows) {
        ConvOptions plain = options;
        // Clears a layout that the row demands and asks for the direct way; kernel, stride, pads,
        // groups and activation stay, so both layers compute the same convolution.
        plain.layout.reset(), plain.direct = true;
        const Layer layer(type, size, options), direct(f32, size, plain);
        if (layer.status || direct.status) continue;
        double time = 1e9, direct_time = 1e9;
        for (int turn = 0; turn < 8; ++turn)          // in turns, so that both meet the same machine
            time = std::min(time, fastest(layer, 4)), direct_time = std::min(direct_time, fastest(direct, 4));
        // The ratio is above 1 where the row's layer wins: 2 ms against 5 ms direct prints 2.50.
        std::printf("%-28s %3d of %3d x %-3d %7.3f ms: %5.2f x as fast as direct floats (%.3f ms)\n", name,
                    size.channels, size.side, size.side, time, direct_time / time, direct_time);
    }
}
