// Describes a network in a few lines, and writes it as a model: a graph and its weights.
//
//     NetBuilder b;
//     auto x = b.input({1, 3, 320, 320});
//     x = b.conv(x, {.kernel = 3, .pad = 1, .act = Act::relu}, weights, bias);
//     b.output(x);
//     const Blobs model = b.finish(Backend::cpu);            // for Tarn_Net_Create
//
// A layer that doesn't fit its inputs throws its Fault where it is described.
#pragma once
#include <array>
#include <functional>
#include <initializer_list>
#include <span>
#include <vector>

#include "engine/registry.h"
#include "ops/frame/act.h"
#include "ops/frame/border.h"

namespace ops {
using DataType = TarnDataType;
using Backend = TarnBackendId;

struct Blobs {
    std::vector<std::byte> graph, weights;
};

// A number for both directions, or one for each: .stride = 2, .kernel = {1, 5}.
struct Extent {
    constexpr Extent(int both) : h(both), w(both) {}
    constexpr Extent(int h, int w) : h(h), w(w) {}
    int h, w;
};
struct Pads {
    constexpr Pads(int all) : top(all), left(all), bottom(all), right(all) {}
    constexpr Pads(int top, int left, int bottom, int right) : top(top), left(left), bottom(bottom), right(right) {}
    int top, left, bottom, right;
};
// Stored takes the pads given; same chooses them so that only the stride shrinks the output; valid has none.
enum class PadMode : uint32_t { stored, same, valid };

struct ConvOptions {
    Extent kernel = 1, stride = 1, dilation = 1;
    Pads pad = 0;
    PadMode pad_mode = PadMode::stored;
    BorderMode border = BorderMode::constant;
    float border_value = 0;
    int groups = 1;
    Act act = Act::none;
    std::span<const float> slopes = {};        // of Act::prelu, one for each output channel
};

struct DeconvOptions {
    Extent kernel = 1, stride = 1, dilation = 1;
    Pads pad = 0;                              // taken off the result, and
    Pads out_pad = 0;                          // added to it again
    PadMode pad_mode = PadMode::stored;
    int groups = 1;
    Act act = Act::none;
    std::span<const float> slopes = {};
};

enum class PoolKind : uint32_t { max, average };
// When windows don't fit exactly. The last: up, but no window starts beyond the input.
enum class PoolRounding { down, up, up_inside };
struct PoolOptions {
    PoolKind kind = PoolKind::max;
    Extent window = 1, stride = 1;
    Pads pad = 0;
    PadMode pad_mode = PadMode::stored;
    PoolRounding rounding = PoolRounding::down;
    bool count_pads = false;                   // means divide by the whole window, not by its samples of the input
    bool whole_plane = false;                  // the window is as large as the input
};

struct ConcatOptions {
    std::span<const float> constant = {};      // joins the end
    std::array<int32_t, 4> constant_shape = {};
    Act act = Act::none;
    std::span<const float> slopes = {};
};

enum class Combine : uint32_t { product = 0, sum = 1, max = 2, quotient = 6 };
struct EltwiseOptions {
    std::span<const float> constant = {};      // with a single input: the other operand, one for each channel
    Act act = Act::none;
    std::span<const float> slopes = {};
};

// What the channels of a block are sorted by: place in the block (blocks of 2 only), or channel of the output.
enum class DepthOrder : uint32_t { blocks_first, channels_first };
// Where samples lie: at their pixel's corner, in its middle, or so that the outermost ones of both sides coincide.
enum class Samples { plain, in_the_middle, at_corners };

class NetBuilder {
public:
    using Shape = std::array<int32_t, 4>;      // N, C, H, W
    using Floats = std::span<const float>;
    struct Tensor { uint32_t place; };

    explicit NetBuilder(DataType type = DataType::f32);

    Tensor input(Shape shape);
    void output(Tensor x);
    // Weights: output channel, input channel of the group, kernel row, kernel column. Without a bias: zeros.
    Tensor conv(Tensor x, const ConvOptions& options, Floats weights, Floats bias = {});
    // Weights that the net works out itself: a plane for each output channel and input channel of the group.
    Tensor conv(Tensor x, const ConvOptions& options, Tensor weights, Floats bias = {});

    Tensor deconv(Tensor x, const DeconvOptions& options, Floats weights, Floats bias = {});
    // Here the planes of input channels come first.
    Tensor deconv(Tensor x, const DeconvOptions& options, Tensor weights, Floats bias = {});
    Tensor pool(Tensor x, const PoolOptions& options);
    std::vector<Tensor> pool_with_index(Tensor x, const PoolOptions& options);     // the largest values, and their places
    Tensor concat(const std::vector<Tensor>& inputs, Dimension axis = dim_c, const ConcatOptions& options = {});
    Tensor eltwise(const std::vector<Tensor>& inputs, Combine operation, const EltwiseOptions& options = {});
    // One factor and bias for each channel, or for each element.
    Tensor scale(Tensor x, Floats factor, Floats bias = {}, Act act = Act::none, Floats slopes = {});
    Tensor softmax(Tensor x, Dimension axis = dim_c);
    Tensor depth_to_space(Tensor x, int block, DepthOrder order = DepthOrder::blocks_first);
    Tensor resize_bilinear(Tensor x, Extent size, Samples samples = Samples::plain);
    Tensor shuffle_channel(Tensor x, int groups);

    // Any operator. `fill` writes the parameters into the layer, which holds their defaults.
    struct Constant {
        Floats data = {};
        Shape shape = {1, 1, 1, 1};
        TarnLayout layout = TarnLayout::plain;
    };
    template <class Parameters, class Fill>
    Tensor add(const TarnOpTypeDescriptor& type, std::initializer_list<Tensor> inputs,
               std::initializer_list<Constant> constants, Fill&& fill) {
        return add_layer(type, {inputs.begin(), inputs.size()}, {constants.begin(), constants.size()}, 1,
                         [&](void* layer) { fill(*static_cast<Parameters*>(layer)); })[0];
    }
    std::vector<Tensor> add_layer(const TarnOpTypeDescriptor& type, std::span<const Tensor> inputs,
                                  std::span<const Constant> constants, int outputs,
                                  const std::function<void(void*)>& fill);

    Shape shape(Tensor x) const;
    Blobs finish(Backend backend) const;

private:
    std::vector<Tensor> pool(Tensor x, const PoolOptions& options, int outputs);
    // The constants of layers with a window: weights (an empty place when they come as an input), bias, slopes.
    static Constant window_weights(Floats weights, int input_channels, Extent kernel);
    static std::vector<Constant> with_bias(const Constant& weights, Floats bias, Act act, Floats slopes);
    uint32_t allocate(uint32_t size);
    uint32_t add_tensor();
    uint32_t add_constant(const Constant& constant);
    void make_room();
    TarnNet* net() const { return reinterpret_cast<TarnNet*>(const_cast<std::byte*>(block.data())); }

    DataType type;
    std::vector<std::byte> block;              // the graph so far: no kernels, no memory plan
    std::vector<std::byte> weights;
};
}
