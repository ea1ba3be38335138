// The library that carries calls to the DSP, loaded once for the process.
//
//     if (tarn_fastrpc_load() == 0) block = fastrpc().rpcmem_alloc(rpcmem_heap, rpcmem_flags, size);
//     status = vndk_remote_handle_close(handle);           // as the entry point, with a line on standard output
//
// Loading and unloading belong to the start and the end of the process, and take no lock.
#pragma once
#include <cstdio>
#include <type_traits>

#include "platform/fastrpc.h"

int tarn_fastrpc_load();                       // 0, also when it is loaded already; else −1
void tarn_fastrpc_unload();

// Null: isn't loaded, or the library lacks it.
struct FastRpc {
#define MEMBER(name, type, ...) std::add_pointer_t<type> name = nullptr;
    FASTRPC_ENTRY_POINTS(MEMBER)
#undef MEMBER
};
const FastRpc& fastrpc();

constexpr int rpcmem_heap = 25;
constexpr uint32_t rpcmem_flags = 1;

// Calls an entry point, then prints its arguments and its result. One that is missing answers −1, or null.
template <auto entry, class Type> struct LoggedCall;
template <auto entry, class Result, class... Arguments> struct LoggedCall<entry, Result(Arguments...)> {
    Result operator()(Arguments... arguments) const {
        const auto function = fastrpc().*entry;
        if constexpr (std::is_void_v<Result>) {
            if (function) function(arguments...);
            std::printf(format, shown(arguments)...);
        } else {
            Result result = {};
            if (function) result = function(arguments...);
            else if constexpr (!std::is_pointer_v<Result>) result = -1;
            std::printf(format, shown(arguments)..., shown(result));
            return result;
        }
    }

    // In 32 bits; of a number that the call has written, its value.
    template <class T> static auto shown(T value) {
        if constexpr (std::is_same_v<T, const char*>) return value ? value : "";
        else if constexpr (std::is_same_v<T, uint32_t*> || std::is_same_v<T, uint64_t*>)
            return value ? uint32_t(*value) : 0u;
        else if constexpr (std::is_pointer_v<T>) return uint32_t(reinterpret_cast<uintptr_t>(value));
        else return uint32_t(value);
    }

    const char* format;
};
#define WRAPPER(name, type, wrapper, text) \
    inline constexpr LoggedCall<&FastRpc::name, type> wrapper = {#wrapper ": " text "\n"};
FASTRPC_LOGGED_ENTRY_POINTS(WRAPPER)
#undef WRAPPER
