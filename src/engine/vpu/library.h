// The libraries of the VPU and of its memory, loaded once for the process, and the stream that all nets share.
//
// Loading and unloading belong to the start and the end of the process, and take no lock.
#pragma once
#include <type_traits>

#include "platform/ion.h"
#include "platform/vpu_stream.h"

constexpr uint32_t vpu_with_version = 1;       // a flag of the load: the library has to tell its version too
int32_t tarn_vpu_library_load(uint32_t flags); // 0, also when they are loaded already; −1 leaves nothing open
int tarn_vpu_library_unload();

void tarn_vpu_stream_open();
void tarn_vpu_stream_close();

// All null while nothing is loaded.
struct VpuLibrary {
    VpuStream* (*createInstance)() = nullptr;
    int (*getVPUVersion)() = nullptr;
#define MEMBER(name, type) std::add_pointer_t<type> name = nullptr;
    ION_ENTRY_POINTS(MEMBER)
    ION_MTK_ENTRY_POINTS(MEMBER)
#undef MEMBER
    VpuStream* stream = nullptr;
};
const VpuLibrary& vpu_library();
