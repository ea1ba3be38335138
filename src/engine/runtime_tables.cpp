// What the calls of engine.h do on the back ends that run layers themselves. The GPUs' table is the CPU's with a few
// more places filled; what sets OpenCL and Vulkan apart lies in their device tables.
#include <cstring>

#include "common/check.h"
#include "engine/backend.h"
#include "engine/check_model.h"
#include "engine/engine.h"
#include "engine/partial_run.h"
#include "engine/runner.h"
#include "platform/memory.h"

namespace {
void free_workspace(TarnNet* net) {
    // Memory that the caller supplied stays untouched: only the flag tells the two apart.
    if (!has_flag(net, owns_workspace)) return;
    std::byte* const start = reinterpret_cast<std::byte*>(net->workspace + 8);
    // The byte before the start says how far back the allocation begins, as allocate_workspace
    // left it.
    MMemFree(nullptr, start - std::to_integer<int>(start[-1]));
    net->workspace = 0;
    net->flags &= ~owns_workspace;
}

// Forgets the old address and flag before anything can fail, so a failure leaves nothing for
// free_workspace to free. A size of 0 succeeds with no workspace.
int allocate_workspace(TarnNet* net) {
    net->workspace = 0;
    net->flags &= ~owns_workspace;
    if (!net->workspace_size) return tarn_ok;
    // Widened first, so that adding 16 can't wrap a 32-bit size where size_t has 64 bits.
    std::byte* const memory = static_cast<std::byte*>(MMemAlloc(nullptr, size_t{net->workspace_size} + 16));
    if (!memory) return keep_reason(tarn_no_room, "the heap has no room for a net's workspace");
    // At least one byte lies before the start: it holds the way back.
    const uint64_t start = (reinterpret_cast<uint64_t>(memory) + 16) / 16 * 16;
    std::byte* const aligned = reinterpret_cast<std::byte*>(start);
    aligned[-1] = std::byte(aligned - memory);
    if (net->backend == TarnBackendId::opencl) std::memset(aligned, 0, net->workspace_size);   // it keeps a pointer
    net->workspace = start - 8;
    net->flags |= owns_workspace;
    return tarn_ok;
}

// What a net holds before it is prepared.
int let_go(TarnNet* net) {
    // Releasing tensors goes through the device's table, so it comes before the device is
    // detached.
    const int released = net->device ? tarn_net_release_tensor_memory(net) : 0;
    const int cleared = tarn_net_clear_host_data(net);
    tarn_device_detach(net->device, net);
    // A null device marks the net as closed: a later release skips both unpreparing and the
    // tensors.
    net->device = nullptr;
    free_workspace(net);
    return released ? released : cleared;
}

int release(TarnNet* net) {
    // The order of the two matters: the kernels and the net state let go while device, tensors and
    // workspace still exist. The first failure is reported, but let_go runs in any case.
    const int unprepared = net->device ? tarn_net_unprepare(net) : 0, released = let_go(net);
    return unprepared ? unprepared : released;
}

// Takes a net from a checked block to a prepared one; each step runs only if those before it
// succeeded. Whatever fails, the workspace is freed if the net owns it, so callers have nothing to
// undo.
int open(TarnNet* net) {
    net->device = nullptr;
    // Comes before all that follows offsets in the net. No device is attached yet, so a failure
    // has only the workspace to free.
    if (const int status = check_model(net)) {
        free_workspace(net);
        return status;
    }
    TarnDevice* device = nullptr;
    int status = tarn_device_attach(&device, uint32_t(net->backend));
    net->device = device;
    if (!status) status = tarn_net_create_tensor_memory(net);
    // A plan that doesn't tell its sizes holds the shapes that follow from the inputs'. The first run reports a fault.
    if (!status && net->backend == TarnBackendId::cpu) tarn_net_shape_all(net);
    if (!status) status = tarn_net_prepare(net);
    // let_go rather than release, because a failed tarn_net_prepare has already unprepared what it
    // began.
    if (status) let_go(net);
    else net->runtime = tarn_backend_runtime_table(uint32_t(net->backend));     // which tells the next life of this one
    return status;
}

// On the CPU, a net's first sub-network gets its bridge once all layers are prepared.
int open_with_subnet(TarnNet* net, const TarnNetConfig* config) {
    if (const int status = open(net)) return status;
    // Without a net state tarn_net_prepare did nothing, so there is no prepared layer to give a
    // bridge to.
    if (net->backend != TarnBackendId::cpu || !net->net_state || !has_flag(net, has_subnet)) return tarn_ok;
    for (const uint32_t layer : entries(net, net->layers)) {
        if (!is_op_type(net, layer, subnet_op_type)) continue;
        const int status = tarn_subnet_create(net, at<TarnLayer>(net, layer)->state, layer, config);
        // The net is fully prepared by now, so this takes the whole release, not let_go alone.
        if (status) release(net);
        // Returns from inside the loop: later sub-networks are not looked at.
        return status;
    }
    return tarn_ok;
}

// On success *out stays as the caller set it; only a failure writes to it.
int created(TarnNet** out, int status) {
    if (status) *out = nullptr;
    return status;
}

int create_on_cpu(TarnNet** out, TarnNet* net, uint32_t, const void*, uint32_t, void* workspace,
                  uint32_t workspace_size, TarnNetConfig* config) {
    // A size without memory is refused. The workspace address isn't stored here, so the net has to
    // hold it already.
    return created(out, !workspace && workspace_size ? int{tarn_bad_argument} : open_with_subnet(net, config));
}

int create_with_workspace(TarnNet** out, TarnNet* net, uint32_t, const void*, uint32_t, TarnNetConfig* config) {
    // Allocated before opening, so that the net is prepared with its workspace in place. If
    // opening fails, open has freed it again.
    const int status = allocate_workspace(net);
    return created(out, status ? status : open_with_subnet(net, config));
}

int forward_on_cpu(TarnNet* net, const void* options) {
    // Without these, no layer is prepared.
    const bool ready = net && net->workspace && net->weights && net->net_state;
    return ready ? tarn_net_forward(net, options) : int{tarn_no_data};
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

// Unknown keys give 0, which is also the answer for a workspace of size 0, so a caller can't tell
// these apart.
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
// Gives a function without a result the status that its place in the table needs. So
// set_input_shape reports success even for an input that doesn't exist.
template <auto act> constexpr auto succeeding = [](auto... arguments) -> int { return act(arguments...), tarn_ok; };
constexpr auto input = tarn_net_input_layer, output = tarn_net_output_layer;

// The null places are those the CPU leaves empty, and gpu_table fills all of them. A place added
// here is inherited by the GPUs unless it is replaced there.
constexpr TarnRuntimeTable cpu_table = {
    .create = create_on_cpu,
    .forward = forward_on_cpu,
    .release = release,
    .set_input_data = setter<input, tarn_input_set_data>,
    .get_input_tensor = nullptr,
    .set_input_shape = succeeding<setter<input, tarn_input_set_shape>>,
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
    .reserved = not_offered,
    .create_with_workspace = create_with_workspace,
    .input_dims = dims_getter<input, tarn_input_get_dims>,
    .output_dims = dims_getter<output, tarn_output_get_dims>,
    .query = query,
    .set_scalar = succeeding<tarn_net_set_scalar>,
    .attach_external = nullptr,
    .run_external = nullptr,
    .finalize_device = nullptr,
    .set_external_flag = nullptr,
    .plan_partial_run = nullptr,
    .version = nullptr,
};

int create_on_gpu(TarnNet** out, TarnNet* net, uint32_t, const void*, uint32_t, void* workspace,
                  uint32_t workspace_size, TarnNetConfig* config) {
    // This path allocates no workspace, so the flag goes before open can fail: otherwise
    // free_workspace would treat the caller's memory as the net's own.
    net->flags &= ~owns_workspace;
    if (!workspace && workspace_size) return created(out, tarn_bad_argument);
    // Stores a null config too, which clears what an earlier life of the net left in options.
    if (has_flag(net, has_extension)) net->options = config;
    else if (config) return created(out, tarn_unsupported);
    return created(out, open(net));
}

int forward_on_gpu(TarnNet* net, const void* options) {
    // Options are read as a TarnNetConfig here, and one with its flag set is refused before
    // anything runs.
    if (options && static_cast<const TarnNetConfig*>(options)->flag) return tarn_unsupported;
    return net->device ? tarn_net_forward(net, options) : int{tarn_no_data};
}

int release_on_gpu(TarnNet* net) {
    const int status = release(net);
    // Set whatever the status, so a release that reports a failure still forces the reshape.
    net->flags |= must_reshape;                // the kernels of its next life have no arguments yet
    return status;
}

bool takes_external(const TarnNet* net) { return net->device && may_extend(net, 1); }

int attach_external(TarnNet* net, void* object, void* argument) {
    if (!takes_external(net)) return tarn_unsupported;
    // Stored first: the device's function gets only the net and the argument, so this is how it
    // can reach the object.
    net->external = object;
    return tarn_net_attach_external(net, object, argument);
}

// Unlike setter, this passes on the 0 of a missing layer and returns 0 whatever the getter did.
template <auto find_layer, auto get> constexpr auto tensor_getter = [](TarnNet* net, uint32_t i, TarnTensor** tensor) {
    get(net, find_layer(net, i), tensor);
    return 0;
};

constexpr TarnRuntimeTable gpu_table() {
    // Starts from a copy, so places not named below stay the CPU's. create_with_workspace is one,
    // which is why allocate_workspace and open_with_subnet have to deal with GPU nets too.
    TarnRuntimeTable table = cpu_table;
    table.create = create_on_gpu;
    table.forward = forward_on_gpu;
    table.release = release_on_gpu;
    table.get_input_tensor = tensor_getter<input, tarn_input_get_tensor>;
    table.get_output_tensor = tensor_getter<output, tarn_output_get_tensor>;
    table.attach_external = attach_external;
    table.run_external = not_offered;
    table.finalize_device = [](TarnNet* net) {
        return takes_external(net) ? tarn_net_device_finalize(net) : int{tarn_unsupported};
    };
    table.set_external_flag = tarn_net_set_external_flag;
    table.plan_partial_run = tarn_partial_plan;
    table.version = [](uint32_t version[4]) { return Tarn_GetVersion(version), 0; };
    return table;
}
}

// constinit has both tables filled before any code runs, so even the constructors of static
// objects can use them.
constinit const TarnRuntimeTable cpu_runtime_table = cpu_table;
constinit const TarnRuntimeTable gpu_runtime_table = gpu_table();
