/*
 * Grows a graph in one block as layers are described, then turns a copy of it into a stored model
 * for one back end. add_layer allocates a layer with its tensors and lists, runs the operator's
 * shape rule at once, and keeps the description for later. write lets the target finish the layers
 * in turn, which settles scales, constants and kernels, then plans memory, puts IDs in place of
 * registry places and seals both blobs. Layers and tensors are named by their places in the block,
 * so the builder's maps hold for the copy too, while net pointers are fetched afresh after
 * make_room.
 */
#include "ops/net_builder.h"

#include <algorithm>
#include <cstring>

#include "common/check.h"
#include "engine/arena.h"
#include "engine/backend.h"
#include "engine/partial_run.h"
#include "engine/runner.h"
#include "ops/operators.h"

namespace ops {
namespace {
constexpr uint32_t constant_alignment = 128;                     // OpenCL makes a buffer of its own of each constant
constexpr const Target* targets[] = {&cpu_target, &opencl_target, &vulkan_target, &dsp_target, &vpu_target};

const Target& target_of(Backend backend) {
    const auto found = std::ranges::find(targets, backend, &Target::backend);
    require(found != std::end(targets), tarn_no_backend);
    return **found;
}

// A place of 0 means that the allocation failed.
uint32_t new_tensor(TarnNet* net) {
    const uint32_t tensor = tarn_tensor_alloc(net);
    require(tensor, no_memory);
    return tensor;
}

std::span<Word> new_list(TarnNet* net, TarnIndexList& list, size_t count) {
    require(!tarn_list_alloc(net, &list, uint32_t(count)), no_memory);
    return entries(net, list);
}

// Their records alone, in place of those that the layer has.
void list_constants(TarnNet* net, TarnLayer& layer, const std::vector<Constant>& constants) {
    // The list is read for its tensors before it is freed itself. add_layer calls this for a layer
    // just made, finish_layer again with the constants that finishing has left. The tensors' data
    // is set only in finish_layer, once the bytes have a place among the weights.
    for (const uint32_t tensor : entries(net, layer.constants)) tarn_tensor_free(net, tensor);
    tarn_list_free(net, &layer.constants);
    const std::span<Word> list = new_list(net, layer.constants, constants.size());
    for (size_t i = 0; i < constants.size(); ++i) {
        list[i] = new_tensor(net);
        TarnTensor& t = tensor_at(net, list[i]);
        write_shape(constants[i].shape, t.dims);
        t.type = constants[i].type;
        t.layout = constants[i].layout;
        t.scale = constants[i].quantisation.scale;
        t.zero_point = constants[i].quantisation.zero_point;
    }
}

// Returns its place, as a tensor names it.
uint32_t add_to_weights(TarnNet* net, const std::vector<std::byte>& data, std::vector<std::byte>& weights) {
    require(data.size() <= INT32_MAX, no_memory);
    // An empty constant still gets a place of its own: 0 bytes take 128, and so do 100, while 130
    // take 256. The limit above keeps the rounding within 32 bits.
    const uint32_t size = round_up(std::max(uint32_t(data.size()), 1u), constant_alignment);
    const uint32_t place = tarn_freelist_alloc(net, offsetof(TarnNet, parameter_heap), size);
    require(place, no_memory);
    // Places run 8 ahead of the blob's bytes: place 136 is byte 128. The blob is cut or grown to
    // end with this constant, so places have to rise from call to call. New bytes are zeros, which
    // settles the padding that the digest reads.
    weights.resize(place - 8 + size);
    std::ranges::copy(data, weights.begin() + (place - 8));
    return place;
}

// Stored models name records by ID: places in the registry may change.
void name_by_id(TarnNet* net, uint32_t record) {
    // A record begins with the word that names it. One that the registry doesn't find is left as
    // it is.
    if (const TarnRecord* const found = tarn_registry_lookup(net, at<Word>(net, record)))
        *at<Word>(net, record) = named_by_id | found->id;
}

// This is 64-bit FNV-1a. As the seed is an argument, a second span can carry on where the first
// ended.
uint64_t digest(uint64_t seed, std::span<const std::byte> bytes) {
    for (const std::byte b : bytes) seed = (seed ^ std::to_integer<uint64_t>(b)) * 0x100000001b3;
    return seed;
}

// Gives both blobs the number by which they know each other.
void seal(Blobs& model) {
    TarnNet* const net = reinterpret_cast<TarnNet*>(model.graph.data());
    // The order matters: the size lies in the graph's digested bytes, so it is set first. The ID
    // itself and the weights' header are written after the digest, so digesting the sealed blobs
    // again gives another number.
    net->weights_size = uint32_t(model.weights.size());
    net->model_id = digest(digest(0xcbf29ce484222325, model.graph), model.weights);
    TarnWeights header = {};
    std::copy_n(net->version, 4, header.version);
    header.model_id = net->model_id;
    std::memcpy(model.weights.data(), &header, sizeof header);
}
}

std::vector<Tensor> NetBuilder::add_layer(const Operator& op, const LayerDescription& description,
                                          const std::function<void(void*)>& fill) {
    // Room is made before the net is fetched, because `net` and references into the block are used
    // down to the end.
    block.make_room();
    TarnNet* const net = block.net();
    const TarnOpTypeDescriptor& type = *op.type;
    const uint32_t layer = tarn_arena_alloc(net, type.record.size);
    require(layer, no_memory);
    std::memset(at<std::byte>(net, layer), 0, type.record.size);
    type.record.init(net, at<std::byte>(net, layer));

    TarnLayer& head = *at<TarnLayer>(net, layer);
    const std::vector<Tensor>& inputs = description.inputs;
    std::ranges::transform(inputs, new_list(net, head.inputs, inputs.size()).begin(), &Tensor::place);
    list_constants(net, head, description.constants);
    std::vector<Tensor> made;
    for (Word& place : new_list(net, head.outputs, size_t(description.outputs))) {
        place = new_tensor(net);
        TarnTensor& tensor = tensor_at(net, place);
        tensor.producer = layer;
        // Type and layout are only defaults here: fix lays the description's format over them, and
        // both are settled before the shape rule runs.
        tensor.type = inputs.empty() ? net_type : record(inputs[0]).type;
        if (!inputs.empty() && record(inputs[0]).layout == TarnLayout::ncdhw) tensor.layout = TarnLayout::ncdhw;
        made.push_back(fix({place}, description.format));
    }
    if (fill) fill(at<std::byte>(net, layer));
    // The parameters are filled in first, since shape rules read them, as upsample's reads its
    // factor. A layer that is refused here has not yet joined the net's lists or `layers`, so
    // later walks don't meet it.
    if (const int status = type.shape ? type.shape(net, layer) : 0) throw Fault(status);

    for (const Tensor tensor : made) require(append(net, &net->tensors, tensor.place), no_memory);
    // Input and output layers are told by the address of their operator and go on lists of their
    // own.
    TarnArenaVector& list = &op == &op_input ? net->inputs : &op == &op_output ? net->outputs : net->layers;
    require(append(net, &list, layer), no_memory);
    layers.emplace(layer, Layer{&op, description});
    return made;
}

Tensor NetBuilder::fix(Tensor x, const Format& format) {
    TarnTensor& tensor = tensor_at(block.net(), x.place);
    if (format.type) tensor.type = *format.type;
    if (format.layout) tensor.layout = *format.layout;
    if (format.shape) write_shape(*format.shape, tensor.dims);
    // Type, layout and shape went into the record, where shape rules see them; range and alignment
    // wait here until a target is known. The entry is made even if both are empty: finishing looks
    // up outputs with formats.at, which would throw without it.
    Format& kept = formats[x.place];
    if (format.align) kept.align = format.align;
    if (format.range) kept.range = format.range;
    return x;
}

void NetBuilder::name_scalar(uint32_t id, Tensor x, uint32_t parameter) {
    const uint32_t layer = record(x).producer, size = layers.at(layer).op->type->record.size;
    // The parameter has to be a whole word behind the common head. For Upsample, with 32 bytes of
    // head in 72, that allows 32 to 68.
    require(id && parameter >= sizeof(TarnLayer) && parameter <= size - sizeof(Word), tarn_bad_argument);
    require(scalars.emplace(id, layer + parameter).second, tarn_bad_argument);
}

std::vector<const Operator*> NetBuilder::operators() const {
    std::vector<const Operator*> all;
    for (const auto& [place, layer] : layers) all.push_back(layer.op);
    return all;
}

void NetBuilder::quantise_outputs(TarnNet* net, uint32_t layer, const Target& target) const {
    for (const uint32_t place : entries(net, at<TarnLayer>(net, layer)->outputs)) {
        TarnTensor& tensor = tensor_at(net, place);
        if (!is_quantised(tensor.type)) continue;
        const std::optional<Range>& range = formats.at(place).range;
        // The input's scale is read from its record, so the layer that writes it must have been
        // finished before. A range of the output's own gives way to the passed scale, unless the
        // target requantises everywhere.
        const bool passed = layers.at(layer).description.passes_range && ops::input(net, layer).type == tensor.type &&
                            !(range && target.requantises_everywhere);
        // Only u8 is refused for want of both; another quantised type falls through to the default
        // Quantisation.
        require(passed || range || tensor.type != DataType::u8, tarn_bad_argument);
        const Quantisation q = passed  ? quantisation(ops::input(net, layer))
                               : range ? quantisation(*range, tensor.type)
                                       : Quantisation{};
        tensor.scale = q.scale;
        tensor.zero_point = q.zero_point;
    }
}

void NetBuilder::finish_layer(TarnNet* net, uint32_t layer, const Target& target,
                              std::vector<std::byte>& weights) const {
    const auto& [op, description] = layers.at(layer);
    quantise_outputs(net, layer, target);
    // A kernel asked for in the description counts only if the operator has it for this target;
    // otherwise the field is null.
    Finishing f = {net, layer, target.kernels, description.constants,
                   op->has(description.kernel, target.kernels) ? description.kernel : nullptr};
    store_constants(net, layer, f.constants);
    if (description.finish) description.finish(f);
    target.adapt(f);

    TarnLayer& head = *at<TarnLayer>(net, layer);
    // The description's finish and the target's adapt may have changed the number, type or shape
    // of the constants, so their records are made anew before the bytes are placed.
    list_constants(net, head, f.constants);
    for (size_t i = 0; i < f.constants.size(); ++i)
        constant(net, layer, i)->data = add_to_weights(net, f.constants[i].bytes, weights);
    target.choose(f);
    // The caller's alignment is written after the target's choice, so that it has the last word.
    for (const uint32_t place : entries(net, head.outputs))
        if (const auto& align = formats.at(place).align)
            std::memcpy(tensor_at(net, place).align, align->data(), sizeof *align);
    if (f.then) f.then();
}

Blobs NetBuilder::finish(Backend backend) const {
    Blobs model = write(backend);
    if (const auto rehearse = target_of(backend).rehearse) rehearse(model);
    return model;
}

Blobs NetBuilder::write(Backend backend) const {
    const Target& target = target_of(backend);
    // Work goes on in a copy, so the builder stays as it was and can write the same net for
    // another back end.
    GrowingBlock graph = block;
    // The blob starts with room for its header, which seal fills in last.
    std::vector<std::byte> weights(sizeof(TarnWeights));
    graph.make_room();
    // Until the plan is made, the net names the back end whose kernels it uses, which may differ
    // from the one asked for.
    graph.net()->backend = target.kernels;
    target.begin(graph.net());
    // The walk is over the builder's own block, which stands still while the copy may move in
    // make_room. Places are the same in both.
    each_layer(block.net(), [&](uint32_t layer) {
        graph.make_room();
        step_for_layer(graph.net(), layer, [&] { finish_layer(graph.net(), layer, target, weights); });
        return 0;
    });

    graph.make_room();
    TarnNet* const net = graph.net();
    target.plan(net);
    net->backend = backend;
    for (const auto& [id, place] : scalars) {
        if (const int status = tarn_net_add_scalar_id(net, id)) throw Fault(status);
        tarn_net_add_scalar_value(net, place);
    }
    if (const int status = tarn_partial_init(net)) throw Fault(status);
    each_layer(net, [&](uint32_t layer) {
        name_by_id(net, layer);
        name_by_id(net, at<TarnLayer>(net, layer)->state);
        return 0;
    });
    // This is the last change through `net`, which points into the block that close takes over.
    name_by_id(net, net->net_state);
    Blobs model = {std::move(graph).close(), std::move(weights)};
    seal(model);
    return model;
}
}
