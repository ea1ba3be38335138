#include "ops/net_builder.h"

#include <algorithm>
#include <cstring>
#include <map>

#include "common/check.h"
#include "engine/arena.h"
#include "engine/backend.h"
#include "engine/cpu_plan.h"
#include "engine/partial_run.h"
#include "engine/runner.h"
#include "ops/frame/layer.h"

namespace ops {
namespace {
constexpr uint32_t first_block = 256 << 10, spare = 64 << 10;    // bytes; no layer takes as much as is kept spare
constexpr uint32_t for_each_tensor = 256;     // bytes for its layer's kernel, its place in the plan, and lists that grow
constexpr uint32_t constant_alignment = 128;                     // OpenCL makes a buffer of its own of each constant

TarnExtent& last_extent(TarnNet* net) { return *at<TarnExtent>(net, net->size - 8 * net->free_count); }
}

NetBuilder::NetBuilder(DataType type) : type(type), block(first_block), weights(sizeof(TarnWeights)) {
    TarnNet* const n = tarn_arena_init(block.data(), first_block);
    tarn_arena_alloc(n, sizeof(TarnNet) - 8);                    // the header lies where the arena begins
    std::copy_n(tarn_op_registry()->version, 4, n->version);
    tarn_freelist_init(n, offsetof(TarnNet, parameter_heap), 8 + sizeof(TarnWeights), 0xc0000000);
    n->flags = inputs_changed | outputs_changed | must_reshape | has_extension;
    n->extension = 2;
}

// The list of free extents lies at the block's end, and moves with it.
void NetBuilder::make_room() {
    while (last_extent(net()).size < spare + for_each_tensor * net()->tensors.size) {
        const uint32_t size = net()->size, list = 8 * net()->free_count;
        block.resize(2 * size_t{size});
        std::memcpy(&block[2 * size_t{size} - list], &block[size - list], list);
        net()->size = 2 * size;
        last_extent(net()).size += size;
    }
}

uint32_t NetBuilder::allocate(uint32_t size) {
    const uint32_t place = tarn_arena_alloc(net(), size);
    require(place, no_memory);
    std::memset(at<std::byte>(net(), place), 0, size);
    return place;
}

uint32_t NetBuilder::add_tensor() {
    const uint32_t tensor = tarn_tensor_alloc(net());
    require(tensor, no_memory);
    at<TarnTensor>(net(), tensor)->type = type;
    return tensor;
}

uint32_t NetBuilder::add_constant(const Constant& constant) {
    const uint32_t tensor = add_tensor(), bytes = uint32_t(constant.data.size_bytes());
    TarnTensor& t = *at<TarnTensor>(net(), tensor);
    std::copy(constant.shape.begin(), constant.shape.end(), t.dims);
    t.type = DataType::f32;
    t.layout = constant.layout;
    t.data = tarn_freelist_alloc(net(), offsetof(TarnNet, parameter_heap),
                                 round_up(std::max(bytes, 1u), constant_alignment));
    require(t.data, no_memory);
    weights.resize(round_up(t.data - 8 + bytes, constant_alignment));
    if (bytes) std::memcpy(&weights[t.data - 8], constant.data.data(), bytes);
    return tensor;
}

std::vector<NetBuilder::Tensor> NetBuilder::add_layer(const TarnOpTypeDescriptor& op, std::span<const Tensor> inputs,
                                                      std::span<const Constant> constants, int outputs,
                                                      const std::function<void(void*)>& fill) {
    make_room();
    const uint32_t layer = allocate(op.record.size);
    op.record.init(net(), at<std::byte>(net(), layer));
    TarnLayer& head = *at<TarnLayer>(net(), layer);
    require(!tarn_list_alloc(net(), &head.inputs, uint32_t(inputs.size())), no_memory);
    for (size_t i = 0; i < inputs.size(); ++i) entries(net(), head.inputs)[i] = inputs[i].place;
    require(!tarn_list_alloc(net(), &head.constants, uint32_t(constants.size())), no_memory);
    for (size_t i = 0; i < constants.size(); ++i) entries(net(), head.constants)[i] = add_constant(constants[i]);
    require(!tarn_list_alloc(net(), &head.outputs, uint32_t(outputs)), no_memory);
    std::vector<Tensor> made;
    for (int i = 0; i < outputs; ++i) {
        const uint32_t tensor = add_tensor();
        at<TarnTensor>(net(), tensor)->producer = layer;
        entries(net(), head.outputs)[size_t(i)] = tensor;
        made.push_back({tensor});
    }
    fill(at<std::byte>(net(), layer));
    if (const int status = op.shape(net(), layer)) throw Fault(status);
    for (const Tensor tensor : made) require(append(net(), &net()->tensors, tensor.place), no_memory);
    TarnArenaVector& list = op.op_type == 1 ? net()->inputs : op.op_type == 0 ? net()->outputs : net()->layers;
    require(append(net(), &list, layer), no_memory);
    return made;
}

NetBuilder::Constant NetBuilder::window_weights(Floats weights, int input_channels, Extent kernel) {
    const int of_output = input_channels * kernel.h * kernel.w;
    require(of_output > 0 && !weights.empty() && weights.size() % size_t(of_output) == 0, tarn_bad_argument);
    return {weights, {int32_t(weights.size()) / of_output, input_channels, kernel.h, kernel.w}};
}

std::vector<NetBuilder::Constant> NetBuilder::with_bias(const Constant& weights, Floats bias, Act act, Floats slopes) {
    std::vector<Constant> constants = {weights};
    for (const Floats& each : {bias, act == Act::prelu ? slopes : Floats{}})
        if (!each.empty()) constants.push_back({each, {1, int32_t(each.size()), 1, 1}});
    return constants;
}

NetBuilder::Shape NetBuilder::shape(Tensor x) const {
    const TarnTensor& tensor = *at<TarnTensor>(net(), x.place);
    return {tensor.dims[0], tensor.dims[1], tensor.dims[2], tensor.dims[3]};
}

namespace {
// Tells when each tensor is written and when it has been read for the last time, in the order in which layers run: the
// one plan behind workspaces and pools.
template <class Begin, class Run, class End> void each_lifetime(TarnNet* net, Begin&& begin, Run&& run, End&& end) {
    std::map<uint32_t, uint32_t> last_reader;
    each_layer(net, [&](uint32_t layer) {
        for (const uint32_t tensor : entries(net, at<TarnLayer>(net, layer)->inputs)) last_reader[tensor] = layer;
        return 0;
    });
    each_layer(net, [&](uint32_t layer) {
        const auto outputs = entries(net, at<TarnLayer>(net, layer)->outputs),
                   inputs = entries(net, at<TarnLayer>(net, layer)->inputs);
        for (const uint32_t tensor : outputs) begin(tensor);
        run(layer);
        for (const uint32_t tensor : outputs)
            if (!last_reader.contains(tensor)) end(tensor);
        for (const uint32_t tensor : inputs)
            if (const auto found = last_reader.find(tensor); found != last_reader.end() && found->second == layer) {
                end(tensor);
                last_reader.erase(found);         // a layer may read it twice
            }
        return 0;
    });
}

void plan_workspace(TarnNet* net) {
    each_lifetime(
        net,
        [&](uint32_t tensor) {
            const uint64_t size = storage_bytes(*at<TarnTensor>(net, tensor));
            require(size <= INT32_MAX, no_memory);
            const uint32_t block = cpu_plan_block(net, uint32_t(size));
            require(block, no_memory);
            at<TarnTensor>(net, tensor)->slot = block;
            at<TarnTensor>(net, tensor)->planned_size = uint32_t(size);
        },
        [&](uint32_t layer) {
            const uint32_t state = at<TarnLayer>(net, layer)->state;
            const TarnKernelRecord* const kernel = tarn_kernel_record(net, state);
            if (!kernel->scratch) return;
            const uint64_t wanted = kernel->scratch(net, layer) + 16 + 15;   // a block takes 16 more than it gives
            require(wanted <= INT32_MAX, no_memory);
            const uint32_t size = uint32_t(wanted) / 16 * 16, place = tarn_layer_scratch_alloc(net, net->net_state, size);
            require(place, no_memory);
            kernel->place_scratch(at<std::byte>(net, state), place, size);
            tarn_layer_scratch_free(net, net->net_state, place, size);
        },
        [&](uint32_t tensor) {
            cpu_release_block(net, at<TarnTensor>(net, tensor)->slot, at<TarnTensor>(net, tensor)->planned_size);
        });
    tarn_net_state_record(net)->finish_planning(net, net->net_state);
    net->workspace_size = at<TarnCpuNetState>(net, net->net_state)->size;
    tarn_freelist_init(net, offsetof(TarnNet, workspace_heap), 8, net->workspace_size);
}

// Stored models name records by ID: places in the registry may change.
void name_by_id(TarnNet* net, uint32_t record) {
    if (const TarnRecord* const found = tarn_registry_lookup(net, at<Word>(net, record)))
        *at<Word>(net, record) = named_by_id | found->id;
}

uint64_t digest(uint64_t seed, std::span<const std::byte> bytes) {
    for (const std::byte b : bytes) seed = (seed ^ std::to_integer<uint64_t>(b)) * 0x100000001b3;
    return seed;
}
}

Blobs NetBuilder::finish(Backend backend) const {
    NetBuilder copy = *this;
    copy.make_room();
    TarnNet* const n = copy.net();
    n->backend = backend;
    TarnDevice* device = nullptr;
    if (const int status = tarn_device_attach(&device, uint32_t(backend))) throw Fault(status);
    n->device = device;
    uint32_t state = 0;
    device->table->create_net_state(device, n, &state);
    require(state, no_memory);
    n->net_state = state;
    if (const int status = tarn_net_generate_op_envs(n)) throw Fault(status);
    plan_workspace(n);
    if (const int status = tarn_partial_init(n)) throw Fault(status);
    tarn_device_detach(device);
    n->device = nullptr;

    each_layer(n, [&](uint32_t layer) {
        name_by_id(n, layer);
        name_by_id(n, at<TarnLayer>(n, layer)->state);
        return 0;
    });
    name_by_id(n, n->net_state);

    // What is free at the end goes, but for a little that a net may want while it lives.
    n->arena_start = last_extent(n).offset;
    n->size = n->arena_start + 1024;
    n->free_count = 1;
    n->weights_size = uint32_t(weights.size());
    copy.block.resize(n->size);
    n->model_id = digest(digest(0xcbf29ce484222325, copy.block), weights);
    TarnWeights header = {};
    std::copy_n(n->version, 4, header.version);
    header.model_id = n->model_id;
    std::memcpy(copy.weights.data(), &header, sizeof header);
    return {std::move(copy.block), std::move(copy.weights)};
}
}
