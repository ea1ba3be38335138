// What the stand-ins for ION's libraries and for the VPU share: the buffers, which "libion.so" keeps.
//
// A buffer has two views, the process's and the device's, and only a cache sync copies between them: a forgotten flush
// gives a wrong result. What the process has written without one may still reach the device, but at a bad time.
#pragma once
#include <cstring>
#include <map>
#include <mutex>
#include <vector>

#include "platform/ion.h"
#include "stand_in.h"

struct IonBuffer {
    // While the device worked, the cache had to make room.
    void evict() {
        if (std::memcmp(mapped.data(), synced.data(), mapped.size()) == 0) return;   // as it is without a fault
        for (size_t i = 0; i < mapped.size(); ++i)
            if (mapped[i] != synced[i]) device[i] = synced[i] = mapped[i];
    }

    std::vector<std::byte> device, mapped;     // empty: it isn't
    std::vector<std::byte> synced;             // what was mapped at the last sync
    int references = 1;                        // of its handle
    bool shared = false;
};

struct IonDriver {
    static constexpr int first_descriptor = 100;               // each lies so far above its buffer's handle

    // Null: there is none.
    IonBuffer* by_handle(int handle) {
        return buffers.contains(handle) && buffers[handle].references ? &buffers[handle] : nullptr;
    }
    IonBuffer* by_descriptor(int descriptor) {
        const auto found = buffers.find(descriptor - first_descriptor);
        return found != buffers.end() && found->second.shared ? &found->second : nullptr;
    }

    // Runs one call of a library: −1 when it is made to fail or refuses, else 0. What nothing holds any more goes.
    template <class Call> int serve(const char* name, Call&& call) {
        const std::lock_guard lock(mutex);
        if (control.fails(name) || !call()) return -1;
        control.open -= int(std::erase_if(buffers, [](const auto& entry) {
            return !entry.second.references && !entry.second.shared && entry.second.mapped.empty();
        }));
        return 0;
    }

    StandIn control;
    std::mutex mutex;
    std::map<int, IonBuffer> buffers;
    int last_handle = 0, last_client = 2;
};

extern "C" {
EXPORTED IonDriver* ion_driver();

#define DECLARE(name, type) EXPORTED std::type_identity_t<type> name;
ION_ENTRY_POINTS(DECLARE)
ION_MTK_ENTRY_POINTS(DECLARE)
#undef DECLARE
}
