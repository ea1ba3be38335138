/*
 * Allocates, maps, synchronises and frees ion buffers through the functions of vpu_library.
 * Between calls a buffer is known by its client, descriptor and address; the later calls import
 * the descriptor to get a handle again. Allocating, freeing and synchronising return 1 for success
 * and 0 for failure.
 */
#include "engine/vpu/ion.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstdio>

#include "engine/vpu/library.h"

namespace {
constexpr int32_t least_length = 256;
constexpr size_t buffer_alignment = 64;
constexpr unsigned cached_flags = 3;

int fail(const char* text) {
    std::puts(text);
    return 0;
}

int sync(int client, uint32_t descriptor, void* address, uint32_t size, IonSync type) {
    const VpuLibrary& ion = vpu_library();
    int handle;
    if (ion.ion_import(client, int(descriptor), &handle)) return 0;
    IonCacheSync request = {.handle = handle, .address = address, .size = size, .type = type};
    const bool done = ion.ion_custom_ioctl(client, 0, &request) == 0;
    // Gives back the reference that the import took, whether or not the request succeeded.
    ion.ion_free(client, handle);
    return done;
}
}

int tarn_ion_alloc(int client, int32_t size, int32_t, int32_t cached, uint32_t* descriptor, void** address) {
    const VpuLibrary& ion = vpu_library();
    // Small sizes are raised, so 100 becomes 256, and tarn_ion_free has to unmap the same length.
    // A negative size is kept as it is, to fail below before anything is allocated.
    const int32_t length = size < 0 ? size : std::max(size, least_length);
    int handle, shared;
    *address = nullptr;
    if (length < 0 || ion.ion_alloc_mm(client, size_t(length), buffer_alignment, cached ? cached_flags : 0, &handle)) {
        std::printf("fail to get ion buffer handle (drv_h=0x%x, len=%d)\n", unsigned(client), length);
        return 0;
    }
    if (ion.ion_share(client, handle, &shared)) {
        fail("fail to get ion buffer share handle");
        return ion.ion_free(client, handle) ? fail("ion free fail") : 0;
    }
    void* const mapped = ion.ion_mmap(client, nullptr, size_t(length), PROT_READ | PROT_WRITE, MAP_SHARED, shared, 0);
    // Undoes the share and the allocation; *descriptor isn't written on failure.
    if (!mapped || mapped == MAP_FAILED) {
        ion.ion_share_close(client, shared);
        ion.ion_free(client, handle);
        return fail("fail to get buffer virtual address");
    }
    *descriptor = uint32_t(shared);
    *address = mapped;
    // The handle isn't freed: its reference keeps the buffer alive until tarn_ion_free.
    return 1;
}

int tarn_ion_free(int client, int32_t size, uint32_t descriptor, void* address) {
    const VpuLibrary& ion = vpu_library();
    int handle;
    if (ion.ion_import(client, int(descriptor), &handle)) return fail("fail to get import share buffer fd");
    // Drops the import's reference only. The one from the allocation still holds the buffer, so
    // the handle stays good for the last free.
    if (ion.ion_free(client, handle)) return fail("fail to free ion buffer (free ion_import ref cnt)");
    const int unmapped = ion.ion_munmap(client, address, size_t(std::max(size, least_length)));
    // Closed before the result of unmapping is looked at, so a failure there doesn't leave the
    // descriptor open.
    const int closed = ion.ion_share_close(client, int(descriptor));
    if (unmapped) {
        ion.ion_free(client, handle);
        return fail("fail to get unmap virtual memory");
    }
    if (closed) return fail("fail to close share buffer fd");
    return ion.ion_free(client, handle) ? fail("fail to free ion buffer (free ion_alloc_mm ref cnt)") : 1;
}

int tarn_ion_cache_flush(int client, uint32_t descriptor, void* address, uint32_t size) {
    return sync(client, descriptor, address, size, IonSync::device_will_read);
}

int tarn_ion_cache_invalidate(int client, uint32_t descriptor, void* address, uint32_t size) {
    return sync(client, descriptor, address, size, IonSync::device_has_written);
}

// -1 if the library has no such function, so callers must check before using the client.
int tarn_ion_open_nn() { return vpu_library().mt_ion_open ? vpu_library().mt_ion_open("Nor_NN") : -1; }

int tarn_ion_close(int client) {
    if (vpu_library().ion_close) vpu_library().ion_close(client);
    return 0;
}
