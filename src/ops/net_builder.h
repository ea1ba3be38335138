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
#include "ops/frame/activation.h"
#include "ops/frame/border.h"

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

    // Any operator. `fill` writes the parameters into the layer, which holds their defaults.
    struct Constant {
        Floats data;
        Shape shape;
        TarnLayout layout = TarnLayout::plain;
    };
    template <class Parameters, class Fill>
    Tensor add(const TarnOpTypeDescriptor& type, std::initializer_list<Tensor> inputs, std::initializer_list<Constant> constants, Fill&& fill) {
        return add_layer(type, {inputs.begin(), inputs.size()}, {constants.begin(), constants.size()}, 1,
                         [&](void* layer) { fill(*static_cast<Parameters*>(layer)); })[0];
    }
    std::vector<Tensor> add_layer(const TarnOpTypeDescriptor& type, std::span<const Tensor> inputs, std::span<const Constant> constants,
                                  int outputs, const std::function<void(void*)>& fill);

    Shape shape(Tensor x) const;
    Blobs finish(Backend backend) const;

private:
    uint32_t allocate(uint32_t size);
    uint32_t add_tensor();
    uint32_t add_constant(const Constant& constant);
    void make_room();
    TarnNet* net() const { return reinterpret_cast<TarnNet*>(const_cast<std::byte*>(block.data())); }

    DataType type;
    std::vector<std::byte> block;              // the graph so far: no kernels, no memory plan
    std::vector<std::byte> weights;
};
