/*
 * Hands out blocks by first fit from a caller's buffer, or from malloc when the manager is null.
 * The manager itself lies at the start of the buffer, and a chain of headers fills the rest up to
 * `end`. Freeing a managed block only clears its flag; a later allocation that walks past joins
 * the neighbouring gaps. Counters shared by the whole process let a caller make one allocation
 * fail and count the heap blocks still held.
 */
#include "platform/memory.h"

#ifndef NORVALE_WITH_TAMRIN
#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <new>

namespace {
// Blocks and gaps follow one another through the whole buffer, each behind a header.
struct alignas(16) Header {
    size_t size;   // of what follows the header, a multiple of 16
    bool held;
    Header* next() { return reinterpret_cast<Header*>(reinterpret_cast<char*>(this + 1) + size); }
};

std::atomic<int> allocations{0}, failing{0}, heap_blocks{0}, shift{0};

// With `failing` at 3 the third request fails and the fourth passes; 0 matches none, because the
// first count is 1.
bool ordered_to_fail() { return ++allocations == failing.load(); }
}

struct MemMgr {
    std::mutex mutex;
    Header* first;
    Header* end;
    int held = 0;

    // The first gap that is large enough, after joining the gaps on the way.
    void* allocate(size_t size) {
        for (Header* block = first; block < end; block = block->next()) {
            if (block->held) continue;
            while (block->next() < end && !block->next()->held) block->size += sizeof(Header) + block->next()->size;
            if (block->size < size) continue;
            // The remainder becomes a gap only if it holds more than its own header. With 16-byte
            // headers, a request for 32 from a gap of 96 leaves a gap of 48; one for 80 takes all
            // 96.
            if (block->size - size > sizeof(Header)) {
                const size_t rest = block->size - size - sizeof(Header);
                block->size = size;
                new (block->next()) Header{rest, false};
            }
            block->held = true;
            ++held;
            return block + 1;
        }
        return nullptr;
    }
};

MemMgrHandle MMemMgrCreate(void* buffer, size_t size) {
    // Three roundings lose at most 15 bytes each, 45 of these 64, so the size of the first gap
    // can't wrap below zero.
    constexpr size_t overhead = 64 + sizeof(MemMgr) + 2 * sizeof(Header);
    if (!buffer || size < overhead) return nullptr;
    const uintptr_t start = (reinterpret_cast<uintptr_t>(buffer) + 15) & ~uintptr_t{15};
    const uintptr_t end = (reinterpret_cast<uintptr_t>(buffer) + size) & ~uintptr_t{15};
    auto* const manager = new (reinterpret_cast<void*>(start)) MemMgr;
    const uintptr_t first = (start + sizeof(MemMgr) + 15) & ~uintptr_t{15};
    manager->first = new (reinterpret_cast<void*>(first)) Header{end - first - sizeof(Header), false};
    manager->end = reinterpret_cast<Header*>(end);
    return manager;
}

void MMemMgrDestroy(MemMgrHandle manager) {
    if (!manager) return;
    heap_blocks += manager->held;
    manager->~MemMgr();
}

void* MMemAlloc(MemMgrHandle manager, size_t size) {
    // The count comes first, so a request that is too large advances it too. The limit keeps the
    // rounding up to 16 from wrapping to a tiny size.
    if (ordered_to_fail() || size > SIZE_MAX / 2) return nullptr;
    if (!manager) {
        char* const block = static_cast<char*>(std::malloc(std::max<size_t>(size + size_t(shift), 1)));
        if (!block) return nullptr;
        ++heap_blocks;
        return block + shift;
    }
    const std::lock_guard lock(manager->mutex);
    return manager->allocate((size + 15) & ~size_t{15});
}

void MMemFree(MemMgrHandle manager, void* block) {
    if (!block) return;
    if (!manager) {
        --heap_blocks;
        // The shift must still be what it was at allocation, or free gets an address that malloc
        // never returned.
        return std::free(static_cast<char*>(block) - shift);
    }
    const std::lock_guard lock(manager->mutex);
    (static_cast<Header*>(block) - 1)->held = false;
    --manager->held;
}

void* MMemCpy(void* to, const void* from, size_t size) { return size ? std::memcpy(to, from, size) : to; }
void* MMemSet(void* to, int value, size_t size) { return size ? std::memset(to, value, size) : to; }

int host::fail_allocation(int n) {
    failing = n;
    return allocations.exchange(0);
}

void host::shift_blocks(int bytes) { shift = bytes; }

int host::blocks_held(MemMgrHandle manager) {
    if (!manager) return heap_blocks;
    const std::lock_guard lock(manager->mutex);
    return manager->held;
}
#endif
