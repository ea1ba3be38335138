// ION, the allocator of memory that a device shares: what the engine expects of "libion.so" and "libion_mtk.so".
//
// A client holds a buffer by a counted handle, and names it to others by a descriptor. 0 is success.
#pragma once
#include <sys/types.h>

#include <cstddef>
#include <cstdint>

#define ION_ENTRY_POINTS(X) \
    X(ion_close, int(int client)) \
    X(ion_share, int(int client, int handle, int* descriptor)) \
    X(ion_free, int(int client, int handle)) \
    X(ion_import, int(int client, int descriptor, int* handle))

#define ION_MTK_ENTRY_POINTS(X) \
    X(ion_alloc_mm, int(int client, size_t size, size_t alignment, unsigned flags, int* handle)) \
    X(ion_mmap, void*(int client, void* address, size_t size, int protection, int flags, int descriptor, off_t offset)) \
    X(ion_munmap, int(int client, void* address, size_t size)) \
    X(ion_share_close, int(int client, int descriptor)) \
    X(mt_ion_open, int(const char* name)) \
    X(ion_cache_sync_flush_all, int(int client)) \
    X(ion_custom_ioctl, int(int client, unsigned command, void* request))

enum class IonSync : uint32_t { device_has_written = 1, device_will_read = 2 };

// The request of ion_custom_ioctl's command 0.
struct IonCacheSync {
    uint32_t sub_command = 0, reserved = 0;
    int32_t handle;
    uint32_t reserved2 = 0;
    void* address;
    uint32_t size;
    IonSync type;
};
static_assert(sizeof(IonCacheSync) == 32);
