#include "engine/dsp/remote.h"

#include <algorithm>
#include <atomic>
#include <mutex>

#include "engine/dsp/fastrpc.h"

namespace {
std::mutex handle_mutex;
uint64_t shared_handle = 0;
std::atomic<int> last_error = 0;

// Its numbers, its records, its status, and data.
using Arguments = RemoteBuffer[3 + dsp_most_buffers];

int invoke(const RemoteScalars& scalars, RemoteBuffer* arguments, const uint32_t& status) {
    uint64_t handle;
    tarn_dsp_get_handle(&handle);              // without one, the call fails
    const auto remote_invoke = fastrpc().remote_handle64_invoke;
    int result = remote_invoke ? remote_invoke(handle, scalars.word(), arguments) : -1;
    if (!result) result = int(status);
    if (result <= 0) last_error = result ? -1 : 0;
    return result;
}
}

bool tarn_dsp_reachable() {
    const FastRpc& rpc = fastrpc();
    return rpc.remote_handle64_open && rpc.remote_handle64_invoke && rpc.rpcmem_alloc && rpc.rpcmem_free;
}

int tarn_dsp_get_handle(uint64_t* handle) {
    const std::lock_guard lock(handle_mutex);
    int result = 0;
    if (!shared_handle)
        result = fastrpc().remote_handle64_open ? fastrpc().remote_handle64_open(dsp_skeleton_uri, &shared_handle) : -1;
    if (result) shared_handle = 0;
    *handle = shared_handle;
    return result;
}

int tarn_dsp_close_handle() {
    const std::lock_guard lock(handle_mutex);
    if (!shared_handle) return 0;
    const int result = fastrpc().remote_handle64_close ? fastrpc().remote_handle64_close(shared_handle) : -1;
    if (!result) shared_handle = 0;
    return result;
}

int tarn_dsp_last_error() { return last_error; }

int dsp_call(DspMethod method, std::initializer_list<RemoteBuffer> inputs,
             std::initializer_list<RemoteBuffer> outputs) {
    uint32_t status = 0;
    const bool answers = method != dsp_three_words && method != dsp_two_words;
    Arguments arguments;
    RemoteBuffer* const answer = std::ranges::copy(inputs, arguments).out;
    *answer = buffer_of(status);
    std::ranges::copy(outputs, answer + 1);
    return invoke({method, uint32_t(inputs.size()), uint32_t(outputs.size()) + answers}, arguments, status);
}

int dsp_call_create(RemoteBuffer block, RemoteBuffer weights, uint32_t workspace_size, uint64_t* net) {
    DspCreateCall call = {uint32_t(block.size), uint32_t(weights.size), workspace_size};
    DspCreateAnswer answer = {};
    RemoteBuffer arguments[] = {buffer_of(call), block, weights, buffer_of(answer)};
    const int result = invoke({dsp_create, 3, 1}, arguments, answer.status);
    *net = answer.net;
    return result;
}

int dsp_call_forward(const DspForwardMethod& method, uint64_t net, std::span<DspRecord> records,
                     std::span<const RemoteBuffer> inputs, std::span<const RemoteBuffer> outputs) {
    DspForwardCall call = {net, uint32_t(records.size()), {}};
    std::ranges::transform(inputs, call.sizes, &RemoteBuffer::size);
    std::ranges::transform(outputs, call.sizes + method.inputs, &RemoteBuffer::size);
    uint32_t status = 0;
    Arguments arguments = {{&call, method.call_bytes()}, {records.data(), records.size_bytes()}};
    RemoteBuffer* const answer = arguments + 2 + method.inputs;
    std::ranges::copy(inputs, arguments + 2);
    *answer = buffer_of(status);
    std::ranges::copy(outputs, answer + 1);
    return invoke({method.number, 2 + method.inputs, 1 + method.outputs}, arguments, status);
}
