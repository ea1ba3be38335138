// Stands in for the maker's half of ION: memory, its mapping, and its caches.
#include <sys/mman.h>

#include <algorithm>

#include "ion_driver.h"

int mt_ion_open(const char*) {
    int client = -1;
    ion_driver()->serve("mt_ion_open", [&] { return client = ++ion_driver()->last_client; });
    return client;
}

int ion_alloc_mm(int, size_t size, size_t, unsigned, int* handle) {
    return ion_driver()->serve("ion_alloc_mm", [&] {
        if (!size) return false;
        *handle = ++ion_driver()->last_handle;
        ion_driver()->buffers[*handle].device.resize(size);
        ++stand_in()->open;
        return true;
    });
}

void* ion_mmap(int, void*, size_t size, int, int, int descriptor, off_t offset) {
    void* address = MAP_FAILED;
    ion_driver()->serve("ion_mmap", [&] {
        IonBuffer* const buffer = ion_driver()->by_descriptor(descriptor);
        if (!buffer || offset || size != buffer->device.size() || !buffer->mapped.empty()) return false;
        buffer->mapped.resize(size);
        buffer->synced = buffer->mapped;
        address = buffer->mapped.data();
        return true;
    });
    return address;
}

int ion_munmap(int, void* address, size_t size) {
    return ion_driver()->serve("ion_munmap", [&] {
        for (auto& [handle, buffer] : ion_driver()->buffers)
            if (buffer.mapped.data() == address && buffer.mapped.size() == size) {
                buffer.mapped = std::vector<std::byte>();
                return true;
            }
        return false;
    });
}

int ion_share_close(int, int descriptor) {
    return ion_driver()->serve("ion_share_close", [&] {
        IonBuffer* const buffer = ion_driver()->by_descriptor(descriptor);
        if (buffer) buffer->shared = false;
        return buffer != nullptr;
    });
}

int ion_cache_sync_flush_all(int) {
    return ion_driver()->serve("ion_cache_sync_flush_all", [] {
        for (auto& [handle, buffer] : ion_driver()->buffers) std::ranges::copy(buffer.mapped, buffer.device.begin());
        return true;
    });
}

int ion_custom_ioctl(int, unsigned command, void* request) {
    return ion_driver()->serve("ion_custom_ioctl", [&] {
        const IonCacheSync& sync = *static_cast<const IonCacheSync*>(request);
        IonBuffer* const buffer =
            command == 0 && sync.sub_command == 0 ? ion_driver()->by_handle(sync.handle) : nullptr;
        if (!buffer || sync.address != buffer->mapped.data() || sync.size > buffer->mapped.size()) return false;
        if (sync.type == IonSync::device_will_read)
            std::copy_n(buffer->mapped.begin(), sync.size, buffer->device.begin());
        else std::copy_n(buffer->device.begin(), sync.size, buffer->mapped.begin());
        std::copy_n(buffer->mapped.begin(), sync.size, buffer->synced.begin());
        return true;
    });
}
