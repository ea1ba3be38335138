// Stands in for FastRPC's transport. The far side is the library that a URI names; it sees the transport's own memory
// as it is, and of everything else a copy. Only outputs are copied back.
#include <dlfcn.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "platform/fastrpc.h"
#include "stand_in.h"

namespace {
constexpr int failure = -1;

// It keeps the count of open things up to date.
using Skeleton = int (*)(uint32_t scalars, RemoteBuffer* arguments, StandIn*);

// The mutex guards handles and blocks. It is not recursive, so a function that holds it may not
// call skeleton_of or own_block, which take it themselves.
struct Transport {
    StandIn control;
    std::mutex mutex;
    // A handle is an index here. Place 0 stays null, so the first library gets 1 and a zeroed
    // handle is refused; closed places are not given out again.
    std::vector<Skeleton> handles = {nullptr};                 // null: closed
    // Keyed by the address of the block's own first byte, in order, so that a pointer into the
    // middle of a block can be looked up.
    std::map<const std::byte*, std::vector<std::byte>> blocks;
};
Transport& transport() {
    static Transport* const one = new Transport;               // stays for those who close at the process's end
    return *one;
}

// The block that holds all of a buffer; null: none does.
const std::byte* own_block(const RemoteBuffer& buffer) {
    const std::lock_guard lock(transport().mutex);
    const std::byte* const start = static_cast<const std::byte*>(buffer.data);
    // Finds the first block that starts behind the address; the one before it is the sole
    // candidate. For a block of 100 bytes, a buffer at byte 40 belongs to it up to a size of 60.
    auto found = transport().blocks.upper_bound(start);
    if (found == transport().blocks.begin()) return nullptr;
    --found;
    return size_t(start - found->first) + buffer.size <= found->second.size() ? found->first : nullptr;
}

// "file:///library?function&more"
int open_handle(std::string_view uri, uint64_t* handle) {
    constexpr std::string_view scheme = "file:///";
    const size_t question = uri.find('?');
    if (stand_in()->fails("remote_handle_open") || !uri.starts_with(scheme) || question == uri.npos) return failure;
    const std::string library(uri.substr(scheme.size(), question - scheme.size()));
    // Without an '&' the length wraps to a huge number, and substr then takes all that is left.
    const std::string function(uri.substr(question + 1, uri.find('&') - question - 1));
    // The library is not closed again, because handles keeps bare pointers into it.
    void* const loaded = dlopen(library.c_str(), RTLD_NOW | RTLD_NODELETE);
    void* const skeleton = loaded ? dlsym(loaded, function.c_str()) : nullptr;
    if (!skeleton) return failure;
    const std::lock_guard lock(transport().mutex);
    *handle = transport().handles.size();
    transport().handles.push_back(reinterpret_cast<Skeleton>(skeleton));
    return 0;
}

Skeleton skeleton_of(uint64_t handle) {
    const std::lock_guard lock(transport().mutex);
    return handle < transport().handles.size() ? transport().handles[handle] : nullptr;
}

int close_handle(uint64_t handle) {
    // The check comes before the lock, since skeleton_of locks too. A second close finds null and
    // fails.
    if (stand_in()->fails("remote_handle_close") || !skeleton_of(handle)) return failure;
    const std::lock_guard lock(transport().mutex);
    transport().handles[handle] = nullptr;
    return 0;
}

// The status is the answer's first word, or the one behind a net's name.
int answer_with_failure(const RemoteScalars& call, RemoteBuffer* arguments) {
    // A call without outputs has no place for a status and fails by its return value.
    if (!stand_in()->by_status || !call.outputs) return failure;
    const RemoteBuffer& answer = arguments[call.inputs];
    const uint32_t status = 7;
    // A 16-byte answer starts with the eight bytes of the name, so the status goes to byte 8; a
    // 4-byte answer gets it at 0.
    std::memcpy(static_cast<std::byte*>(answer.data) + (answer.size > 8 ? 8 : 0), &status, sizeof status);
    return 0;
}

int invoke(uint64_t handle, uint32_t scalars, RemoteBuffer* arguments) {
    const RemoteScalars call = RemoteScalars::of(scalars);
    const Skeleton skeleton = skeleton_of(handle);
    if (!skeleton) return failure;
    if (stand_in()->fails("remote_handle_invoke")) return answer_with_failure(call, arguments);

    stand_in()->show("scalars", &scalars, sizeof scalars);
    // Inputs come first, then outputs. The list is a copy, so arguments keeps the caller's
    // addresses for copying back.
    std::vector<RemoteBuffer> far(arguments, arguments + call.inputs + call.outputs);
    std::vector<std::vector<std::byte>> copies(far.size());
    for (size_t i = 0; i < far.size(); ++i) {
        // An empty place may be null; a null with a size may not.
        if (!far[i].data && far[i].size) return failure;
        stand_in()->show(i < call.inputs ? "input" : "output", far[i].data, far[i].size);
        // Such buffers keep their pointer and an empty copy, so the loop at the end has nothing to
        // write for them.
        if (!far[i].size || own_block(far[i])) continue;
        const std::byte* const from = static_cast<const std::byte*>(far[i].data);
        // Outputs start as zeros on the far side, whatever the caller's buffer held.
        copies[i] = i < call.inputs ? std::vector(from, from + far[i].size) : std::vector<std::byte>(far[i].size);
        far[i].data = copies[i].data();
    }
    // After a failure the copied outputs are dropped, and the caller's buffers stay as they were.
    if (const int result = skeleton(scalars, far.data(), stand_in())) return result;
    for (size_t i = call.inputs; i < far.size(); ++i)
        std::ranges::copy(copies[i], static_cast<std::byte*>(arguments[i].data));
    return 0;
}
}

extern "C" {
// Declares the entry points with the types of the shared list. A definition below with another
// signature would then not compile.
#define DECLARE(name, type, ...) EXPORTED std::type_identity_t<type> name;
FASTRPC_ENTRY_POINTS(DECLARE)

StandIn* stand_in() { return &transport().control; }

int remote_handle64_open(const char* uri, uint64_t* handle) { return open_handle(uri, handle); }
int remote_handle_open(const char* uri, uint32_t* handle) {
    // Zero is what the caller gets after a failed opening, and no library has that handle.
    uint64_t wide = 0;
    const int result = open_handle(uri, &wide);
    *handle = uint32_t(wide);
    return result;
}
int remote_handle64_invoke(uint64_t handle, uint32_t scalars, RemoteBuffer* arguments) {
    return invoke(handle, scalars, arguments);
}
int remote_handle_invoke(uint32_t handle, uint32_t scalars, RemoteBuffer* arguments) {
    return invoke(handle, scalars, arguments);
}
int remote_handle64_close(uint64_t handle) { return close_handle(handle); }
int remote_handle_close(uint32_t handle) { return close_handle(handle); }

// One address space, and nothing to tune.
int remote_handle_control(uint32_t, void*, uint32_t) { return 0; }
int remote_handle64_control(uint64_t handle, uint32_t, void*, uint32_t) { return skeleton_of(handle) ? 0 : failure; }
int remote_session_control(uint32_t, void*, uint32_t) { return 0; }
int remote_mmap(int, uint32_t, uint32_t address, int, uint32_t* far_address) { return *far_address = address, 0; }
int remote_munmap(uint32_t, int) { return 0; }
void remote_register_buf(void*, int, int) {}
void remote_register_buf_attr(void*, int, int, int) {}
int remote_register_dma_handle(int, uint32_t) { return 0; }
int remote_register_dma_handle_attr(int, uint32_t, uint32_t) { return 0; }
int remote_set_mode(uint32_t) { return 0; }
void* remote_register_fd(int, int) { return nullptr; }
// One byte is enough to ask for, so a pointer into the middle of a block counts as well. The
// number is the same for all blocks.
int rpcmem_to_fd(void* block) { return own_block({block, 1}) ? 1 : failure; }

#ifndef WITHOUT_ALLOCATOR
void* rpcmem_alloc(int, uint32_t, int size) {
    if (stand_in()->fails("rpcmem_alloc") || size < 0) return nullptr;
    // A size of 0 still gets one byte, so it has an address of its own. The 0xff shows up code
    // that takes fresh memory for zeros.
    std::vector<std::byte> block(size_t(std::max(size, 1)), std::byte{0xff});
    // Read before the move, which hands the same memory to the map and leaves `block` without it.
    std::byte* const start = block.data();
    const std::lock_guard lock(transport().mutex);
    transport().blocks[start] = std::move(block);
    ++stand_in()->open;
    return start;
}
#endif

void rpcmem_free(void* block) {
    const std::lock_guard lock(transport().mutex);
    // erase gives 0 for null or an unknown address, and the count of open things then stays as it
    // is.
    stand_in()->open -= int(transport().blocks.erase(static_cast<std::byte*>(block)));
}
}
