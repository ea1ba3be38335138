// The CPU back end: how the engine reaches it (backend.h).
#include "engine/backend.h"
#include "engine/check_model.h"
#include "engine/cpu_plan.h"
#include "engine/runner.h"
#include "platform/memory.h"

// The device: the CPU needs no memory of its own, only a kernel for each layer.
namespace {
TarnDevice* get_device(const TarnDeviceTable* table) {
    static TarnDevice device = {table, TarnBackendId::cpu};
    return &device;
}

int create_net_state(TarnDevice*, TarnNet* net, uint32_t* state) {
    *state = tarn_kernel_state_create(net, named_by_id | cpu_net_state.record.id);
    return 0;
}

// Rounds planes, or rows, up to whole vectors.
void set_alignment(TarnTensor& tensor, bool volume) {
    const TarnDataType type = tensor.type;
    if (volume && type != TarnDataType::f32 && type != TarnDataType::u8) return;
    for (uint32_t& align : tensor.align) align = 1;
    if (type == TarnDataType::u8) tensor.align[volume && tensor.layout == TarnLayout::ncdhw ? 4 : 3] = 8;
    else if (type == TarnDataType::f16 || type == TarnDataType::i16) tensor.align[3] = 4;
    else tensor.align[volume && tensor.layout == TarnLayout::ncdhw ? 4 : 1] = 4;
}

// Operators whose outputs keep the alignment that the model gives them.
constexpr uint32_t subnet = 64, layout_export = 66;

int choose_kernel(TarnDevice*, TarnNet* net, uint32_t layer_offset) {
    if (!layer_offset || at<TarnLayer>(net, layer_offset)->state) return tarn_bad_argument;
    const TarnOpTypeDescriptor* const type = tarn_op_type(net, layer_offset);
    if (!type || type->op_type >= op_types) return tarn_no_room;
    const Operator* const op = tarn_op_registry()->operators[type->op_type];
    if (!op) return tarn_no_room;

    TarnLayer& layer = *at<TarnLayer>(net, layer_offset);
    const TarnKernelRecord* kernel = type->op_type == 0 ? op->cpu.real : nullptr;   // outputs: one for all data
    const auto is_volume = [&](uint32_t tensor) {
        return tensor && at<TarnTensor>(net, tensor)->layout == TarnLayout::ncdhw;
    };
    if (type->op_type != 0)
        for (const uint32_t output : entries(net, layer.outputs)) {
            TarnTensor& tensor = *at<TarnTensor>(net, output);
            const bool volume = is_volume(output) || is_volume(first(net, layer.inputs));
            const bool quantised = tensor.type == TarnDataType::u8 || tensor.type == TarnDataType::i16;
            const bool has_volume = tensor.type == TarnDataType::f32 || tensor.type == TarnDataType::u8;
            if (volume || (type->op_type != subnet && type->op_type != layout_export)) set_alignment(tensor, volume);
            kernel = volume ? (has_volume ? op->cpu.volume : nullptr) : quantised ? op->cpu.quantised : op->cpu.real;
        }
    const uint32_t state = kernel ? tarn_kernel_state_create(net, named_by_id | kernel->record.id) : 0;
    at<TarnLayer>(net, layer_offset)->state = state;
    return state ? tarn_ok : tarn_no_room;
}
}

const TarnDeviceTable cpu_device_table = {
    .get = get_device,
    .init = nullptr,
    .teardown = [](TarnDevice*) {},
    .create_tensor = [](TarnDevice*, TarnNet*, uint32_t) { return 0; },
    .release_tensor = [](TarnDevice*, TarnNet*, uint32_t) {},
    .create_net_state = create_net_state,
    .choose_kernel = choose_kernel,
    .attach_external = nullptr,
    .finalize = nullptr,
};

namespace {
int forward(TarnNet* net, const void* options) {
    return net && net->workspace && net->weights ? tarn_net_forward(net, options) : int{tarn_no_data};
}

void free_workspace(TarnNet* net) {
    if (!has_flag(net, owns_workspace)) return;
    std::byte* const start = reinterpret_cast<std::byte*>(net->workspace + 8);
    MMemFree(nullptr, start - std::to_integer<int>(start[-1]));
    net->workspace = 0;
    net->flags &= ~owns_workspace;
}

// What a net holds before it is prepared.
int let_go(TarnNet* net) {
    const int released = net->device ? tarn_net_release_tensor_memory(net) : 0;
    const int cleared = tarn_net_clear_host_data(net);
    tarn_device_detach(net->device);
    net->device = nullptr;
    free_workspace(net);
    return released ? released : cleared;
}

int release(TarnNet* net) {
    const int unprepared = tarn_net_unprepare(net), released = let_go(net);
    return unprepared ? unprepared : released;
}

int open(TarnNet* net) {
    net->runtime = &cpu_runtime_table;
    net->device = nullptr;
    if (const int status = check_model(net)) {
        free_workspace(net);
        return status;
    }
    TarnDevice* device = nullptr;
    int status = tarn_device_attach(&device, uint32_t(net->backend));
    net->device = device;
    if (!status) status = tarn_net_create_tensor_memory(net);
    if (!status) status = tarn_net_prepare(net);
    if (status) let_go(net);
    return status;
}

int create(TarnNet** out, TarnNet* net, uint32_t, const void*, uint32_t, void* workspace, uint32_t workspace_size,
           TarnNetConfig*) {
    const int status = !workspace && workspace_size ? int{tarn_bad_argument} : open(net);
    if (status) *out = nullptr;
    return status;
}

int create_with_workspace(TarnNet** out, TarnNet* net, uint32_t, const void*, uint32_t, TarnNetConfig*) {
    net->workspace = 0;
    net->flags &= ~owns_workspace;
    if (net->workspace_size) {
        std::byte* const memory = static_cast<std::byte*>(MMemAlloc(nullptr, size_t{net->workspace_size} + 16));
        if (!memory) {
            *out = nullptr;
            return tarn_no_room;
        }
        // At least one byte lies before the start: it holds the way back.
        const uint64_t start = (reinterpret_cast<uint64_t>(memory) + 16) / 16 * 16;
        std::byte* const aligned = reinterpret_cast<std::byte*>(start);
        aligned[-1] = std::byte(aligned - memory);
        net->workspace = start - 8;
        net->flags |= owns_workspace;
    }
    const int status = open(net);
    if (status) *out = nullptr;
    return status;
}

// Of an output that isn't there: no scaling.
TarnTensor output_tensor(TarnNet* net, uint32_t i) {
    TarnTensor none = {}, *tensor = &none;
    none.scale = 1;
    tarn_output_get_tensor(net, tarn_net_output_layer(net, i), &tensor);
    return *tensor;
}

template <class Value> Value edge_value(TarnNet* net, uint32_t i, Value TarnInputLayer::*field, Value otherwise) {
    const uint32_t layer = tarn_net_input_layer(net, i);
    return layer ? at<TarnInputLayer>(net, layer)->*field : otherwise;
}

uint32_t query(const TarnNet* net, uint32_t key) {
    if (key == 0x80000001 || key == 0x80000002 || key == 0x80000004) return 1;
    return key == 0x40000001 ? net->workspace_size : 0;
}

// The accessors of an edge layer, by its number.
template <auto find_layer, auto set> constexpr auto setter = [](TarnNet* net, uint32_t i, auto value) {
    if (const uint32_t layer = find_layer(net, i)) set(net, layer, value);
};
template <auto find_layer, auto get>
constexpr auto dims_getter = [](TarnNet* net, uint32_t i, int32_t* dims, uint32_t count) {
    const uint32_t layer = find_layer(net, i);
    return layer ? get(net, layer, dims, count) : 0;
};
constexpr auto input = tarn_net_input_layer, output = tarn_net_output_layer;
}

const TarnRuntimeTable cpu_runtime_table = {
    .create = create,
    .forward = forward,
    .release = release,
    .set_input_data = setter<input, tarn_input_set_data>,
    .get_input_tensor = nullptr,
    .set_input_shape = setter<input, tarn_input_set_shape>,
    .set_input_align = setter<input, tarn_input_set_align>,
    .set_input_type = setter<input, tarn_input_set_type>,
    .set_input_layout = setter<input, tarn_input_set_layout>,
    .input_scale = [](TarnNet* net, uint32_t i) { return edge_value(net, i, &TarnInputLayer::scale, 1.0f); },
    .input_zero_point = [](TarnNet* net, uint32_t i) { return edge_value(net, i, &TarnInputLayer::zero_point, 0u); },
    .set_output_data = setter<output, tarn_output_set_data>,
    .get_output_tensor = nullptr,
    .set_output_shape = setter<output, tarn_output_set_shape>,
    .set_output_align = setter<output, tarn_output_set_align>,
    .set_output_type = setter<output, tarn_output_set_type>,
    .set_output_layout = setter<output, tarn_output_set_layout>,
    .output_scale = [](TarnNet* net, uint32_t i) { return output_tensor(net, i).scale; },
    .output_zero_point = [](TarnNet* net, uint32_t i) { return uint32_t(output_tensor(net, i).zero_point); },
    .reserved = [](TarnNet*, void*) -> int { return tarn_unsupported; },
    .create_with_workspace = create_with_workspace,
    .input_dims = dims_getter<input, tarn_input_get_dims>,
    .output_dims = dims_getter<output, tarn_output_get_dims>,
    .query = query,
    .set_scalar = tarn_net_set_scalar,
    .attach_external = nullptr,
    .run_external = nullptr,
    .finalize_device = nullptr,
    .set_external_flag = nullptr,
    .plan_partial_run = nullptr,
    .version = nullptr,
};
