// The back end of the VPU. The net runs there as a whole, from a block that stays on the host and takes the caller's
// settings as on the CPU. Block, weights, workspace, inputs and outputs are each a whole block of shared_memory.h.
#include <algorithm>
#include <memory>
#include <vector>

#include "engine/backend.h"
#include "engine/check_model.h"
#include "engine/vpu/requests.h"
#include "engine/vpu/shared_memory.h"

namespace {
// What a caller holds for the net: it begins like one.
struct TarnVpuNet {
    uint64_t reserved = 0;
    const TarnRuntimeTable* runtime = &vpu_runtime_table;
    TarnNet* net = nullptr;
    // Borrowed, like the net and the buffers below: releasing the context leaves them all to their
    // owner.
    const void *weights = nullptr, *workspace = nullptr;
    std::vector<const void*> inputs, outputs;
};

// Valid only for a handle that tarn_vpu_create gave out, since that is a TarnVpuNet behind a
// TarnNet pointer. The host's own block must not come in here.
TarnVpuNet& vpu(TarnNet* context) { return *reinterpret_cast<TarnVpuNet*>(context); }

// The size is 0 where no block starts, as for null, and submit leaves out a buffer of size 0. An
// input that was never set is therefore not sent, and the request goes ahead without it.
VpuBufferRecord whole_block(const void* address) { return {0, address, tarn_shm_block_size(address)}; }

// Here the sizes are the caller's, not the pool's as in whole_block. The status starts as not
// completed and becomes 0 only if the request succeeds, so a load that never reached the VPU is
// reported as a failure.
int tarn_vpu_load(const TarnVpuNet& context, uint32_t block_size, uint32_t weights_size, uint32_t workspace_size) {
    const auto buffer = [](const void* address, uint32_t size) {
        return VpuBufferRecord{tarn_shm_block_handle(address), address, size};
    };
    VpuLoadRecord record = {buffer(context.net, block_size), buffer(context.weights, weights_size),
                            buffer(context.workspace, workspace_size), tarn_not_completed};
    tarn_vpu_request_load(&record);
    return int(record.status);
}

// The edges are checked before their counts size the two vectors, which start out as null
// pointers. The context belongs to the unique_ptr until the VPU has loaded the net; after a failed
// load it is destroyed and the caller's handle stays null.
int tarn_vpu_create(TarnNet** out, TarnNet* net, uint32_t block_size, const void* weights, uint32_t weights_size,
                    void* workspace, uint32_t workspace_size, TarnNetConfig*) try {
    *out = nullptr;
    if (!workspace) return tarn_bad_argument;
    if (const int status = check_edges(net)) return status;
    net->runtime = &vpu_runtime_table;
    auto made = std::make_unique<TarnVpuNet>();
    made->net = net;
    made->weights = weights;
    made->workspace = workspace;
    made->inputs.resize(net->inputs.size);
    made->outputs.resize(net->outputs.size);
    const int status = tarn_vpu_load(*made, block_size, weights_size, workspace_size);
    if (!status) *out = reinterpret_cast<TarnNet*>(made.release());
    return status;
} catch (const std::bad_alloc&) {
    return tarn_no_room;
}

int tarn_vpu_forward(TarnNet* handle, const void*) {
    const TarnVpuNet& context = vpu(handle);
    // The record's arrays hold eight entries each, and the transforms below would write past them.
    if (context.inputs.size() > vpu_most_edges || context.outputs.size() > vpu_most_edges) return tarn_not_completed;
    VpuForwardRecord record;
    record.net = whole_block(context.net);
    record.weights = whole_block(context.weights);
    record.workspace = whole_block(context.workspace);
    std::ranges::transform(context.inputs, record.inputs, whole_block);
    std::ranges::transform(context.outputs, record.outputs, whole_block);
    record.input_count = uint32_t(context.inputs.size());
    record.output_count = uint32_t(context.outputs.size());
    // Stays in place when the request fails; otherwise the record copied back from the device
    // brings its own status. The extra buffer is left empty and so isn't sent.
    record.status = tarn_not_completed;
    tarn_vpu_request_forward(&record);
    return int(record.status);
}

int tarn_vpu_release(TarnNet* context) {
    delete &vpu(context);
    return tarn_ok;
}

// Only the pointer is kept. The data is flushed at each forward run, so the block may be refilled
// between runs but has to exist during them.
void tarn_vpu_set_input_buffer(TarnNet* context, uint32_t i, void* data) {
    if (i < vpu(context).inputs.size()) vpu(context).inputs[i] = data;
}

void tarn_vpu_set_output_buffer(TarnNet* context, uint32_t i, void* data) {
    if (i < vpu(context).outputs.size()) vpu(context).outputs[i] = data;
}

// Asks the VPU for the shape, since the net runs there. An index above 255 is refused because the
// record carries it in one byte, and a request that fails leaves the count at 0, which is then the
// answer.
uint32_t tarn_vpu_output_dims(TarnNet* context, uint32_t i, int32_t* dims, uint32_t room) {
    if (room < 2 || i > UINT8_MAX || i >= vpu(context).outputs.size()) return 0;
    VpuInfoRecord record = {whole_block(vpu(context).net), VpuQuestion::output_dims, uint8_t(i)};
    tarn_vpu_request_getinfo(&record);
    // Bounded by what the VPU reported, the caller's room and the seven results of a record. Four
    // dimensions with room for eight give 4 and a zero in dims[4]; with room for four there is no
    // closing zero. A null dims gets the count alone.
    const uint32_t count = std::min({record.count, room, uint32_t{std::size(record.results)}});
    if (!count || !dims) return count;
    std::copy_n(record.results, count, dims);
    if (count < room) dims[count] = 0;
    return count;
}

// For this question the count is a status. It starts as unsupported, so finding that value
// afterwards means that no answer came or that the VPU gave the same one. No net is needed, and
// the empty data buffer isn't sent.
int tarn_vpu_device_info(uint32_t version[4]) {
    VpuInfoRecord record = {.data = {}, .command = VpuQuestion::version, .count = tarn_unsupported};
    tarn_vpu_request_getinfo(&record);
    if (record.count == tarn_unsupported) return tarn_not_completed;
    std::copy_n(record.results, 4, version);
    return tarn_ok;
}

// The CPU's own slot, on the context's block.
template <auto slot> constexpr auto as_on_cpu = [](TarnNet* context, auto... arguments) {
    return (cpu_runtime_table.*slot)(vpu(context).net, arguments...);
};
using Table = TarnRuntimeTable;
}

// Slots left null have nothing to call, so a caller must test them first. The query passes the
// handle on as it is, where as_on_cpu would put the host's block in its place.
constinit const TarnRuntimeTable vpu_runtime_table = {
    .create = tarn_vpu_create,
    .forward = tarn_vpu_forward,
    .release = tarn_vpu_release,
    .set_input_data = tarn_vpu_set_input_buffer,
    .get_input_tensor = nullptr,
    .set_input_shape = as_on_cpu<&Table::set_input_shape>,
    .set_input_align = as_on_cpu<&Table::set_input_align>,
    .set_input_type = as_on_cpu<&Table::set_input_type>,
    .set_input_layout = as_on_cpu<&Table::set_input_layout>,
    .input_scale = as_on_cpu<&Table::input_scale>,
    .input_zero_point = as_on_cpu<&Table::input_zero_point>,
    .set_output_data = tarn_vpu_set_output_buffer,
    .get_output_tensor = nullptr,
    .set_output_shape = as_on_cpu<&Table::set_output_shape>,
    .set_output_align = as_on_cpu<&Table::set_output_align>,
    .set_output_type = as_on_cpu<&Table::set_output_type>,
    .set_output_layout = as_on_cpu<&Table::set_output_layout>,
    .output_scale = as_on_cpu<&Table::output_scale>,
    .output_zero_point = as_on_cpu<&Table::output_zero_point>,
    .reserved = not_offered,
    .create_with_workspace = not_offered,
    .input_dims = as_on_cpu<&Table::input_dims>,
    .output_dims = tarn_vpu_output_dims,
    .query = [](const TarnNet* header, uint32_t key) { return cpu_runtime_table.query(header, key); },
    .set_scalar = as_on_cpu<&Table::set_scalar>,
    .attach_external = nullptr,
    .run_external = nullptr,
    .finalize_device = nullptr,
    .set_external_flag = nullptr,
    .plan_partial_run = nullptr,
    .version = tarn_vpu_device_info,
};
