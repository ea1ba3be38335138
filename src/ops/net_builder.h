// Describes a network in a few lines, and writes it as a model: a graph and its weights.
//
//     NetBuilder b(DataType::u8);
//     auto x = b.input({1, 3, 320, 320}, {.range = Range{-1, 1}});
//     x = b.fix(conv(b, x, {.kernel = 3, .pad = 1}, weights, bias), {.range = Range{0, 6}});
//     b.output(x);
//     const Blobs model = b.finish(Backend::cpu);            // for Tarn_Net_Create
//
// Nets are described in real numbers, whatever their type. Each family of operators declares its calls in the header
// of its name, such as ops/convolution/convolution.h. A layer that doesn't fit its inputs throws its Fault where it is
// described; one that the back end can't run, in finish. Vulkan, DSP and VPU refuse some only when the net is opened or
// first run.
#pragma once
#include <map>
#include <optional>

#include "ops/frame/growing_block.h"
#include "ops/frame/target.h"

namespace ops {
struct Tensor {
    uint32_t place;
};

// What a description may fix of a tensor. Without it, a layer's outputs have the type of its first input, and five
// dimensions where that has them.
struct Format {
    std::optional<DataType> type = {};
    std::optional<TarnLayout> layout = {};
    std::optional<std::array<uint32_t, dimensions>> align = {};     // in place of the back end's own
    std::optional<Range> range = {};                                // of 8 and 16 bits; Range{0, 255} are plain bytes
    std::optional<Shape> shape = {};                                // where the operator's rule writes none
};

// One layer of any operator, but for its parameters.
struct LayerDescription {
    std::vector<Tensor> inputs;
    std::vector<Constant> constants = {};
    int outputs = 1;
    Format format = {};                           // of each output
    bool passes_range = false;                    // it can't requantise: outputs get the first input's scale
    const TarnKernelRecord* kernel = nullptr;     // one of the operator's, for the back end that it belongs to
    std::function<void(Finishing&)> finish = {};  // fills in multipliers and tables, packs weights, refuses
};

class NetBuilder {
public:
    explicit NetBuilder(DataType type = DataType::f32) : net_type(type) {}

    // With a depth above 1 it has layout ncdhw. Until the caller says otherwise, an edge takes floats for a real tensor
    // and a whole one's own type; volumes, and a camera's images at an input, come in the tensor's layout.
    Tensor input(Shape shape, const Format& format = {});
    void output(Tensor x);

    // Type, layout and shape are fixed before a further layer reads the tensor, the rest at any time. Returns x.
    Tensor fix(Tensor x, const Format& format);
    Shape shape(Tensor x) const { return shape_of(record(x)); }
    const TarnTensor& record(Tensor x) const { return *at<TarnTensor>(block.net(), x.place); }

    // `fill` writes the parameters into the layer, which holds their defaults.
    template <class Parameters, class Fill> Tensor add(const Operator& op, const LayerDescription& layer, Fill&& fill) {
        return add_layer(op, layer, [&](void* record) { fill(*static_cast<Parameters*>(record)); })[0];
    }
    std::vector<Tensor> add_layer(const Operator& op, const LayerDescription& layer,
                                  const std::function<void(void*)>& fill = {});

    // Lets Tarn_Net_SetScalar change a parameter of the layer that writes x: so many bytes into its record.
    // IDs are above 0.
    void name_scalar(uint32_t id, Tensor x, uint32_t parameter);

    std::vector<const Operator*> operators() const;         // of all layers
    // Throws also for an 8-bit tensor that neither has a range nor is passed one. The Fault names the layer.
    Blobs finish(Backend backend) const;
    // The same without asking the kernels: for whoever wants to see what they answer to a stored model.
    Blobs write(Backend backend) const;

private:
    struct Layer {
        const Operator* op;
        LayerDescription description;
    };
    void quantise_outputs(TarnNet* net, uint32_t layer, const Target& target) const;
    void finish_layer(TarnNet* net, uint32_t layer, const Target& target, std::vector<std::byte>& weights) const;

    DataType net_type;
    GrowingBlock block;                           // the graph so far: no scales, no kernels, no memory plan
    std::map<uint32_t, Layer> layers;             // by their places, like the
    std::map<uint32_t, Format> formats;           // tensors' ranges and alignments
    std::map<uint32_t, uint32_t> scalars;         // their places, by ID
};
}
