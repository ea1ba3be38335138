/*
 * Keeps a table of the blocks handed out and sends each allocation, release and cache operation to
 * one of two allocators. A nonzero ION client selects the VPU's; otherwise the DSP's rpcmem
 * functions serve, if they are there. Static initialisation makes that choice, and the exit
 * handler empties the table before the libraries go. Lookups copy an entry out under the table's
 * lock, while work on a block itself holds the allocation lock throughout.
 */
#include "engine/vpu/shared_memory.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <iterator>
#include <mutex>
#include <utility>

#include "engine/dsp/fastrpc.h"
#include "engine/vpu/ion.h"
#include "engine/vpu/library.h"

namespace {
enum Kind : uint32_t { callers, requests };

struct Block {
    std::byte* address = nullptr;              // null: the entry is free
    uint32_t size = 0, handle = 0;
    Kind kind = callers;

    // Offsets are unsigned, so an address below the block wraps round to a huge one and fails.
    // With size 256, offsets 0 to 255 are inside; a block of size 0 still holds its own start.
    bool holds(uint64_t offset) const { return offset < size || offset == 0; }
};

// The first is held around every call of the allocator, and taken first; the second guards the table alone.
constinit std::mutex allocation_mutex, table_mutex;
constinit Block table[800];
constinit int ion_client = 0;                  // 0: none

// The test runs under the table's lock, so it must not look up another block. No match gives an
// empty block, whose zeros serve as the answers for an unknown address.
template <class Test> Block find(Test&& test) {
    const std::lock_guard lock(table_mutex);
    const Block* const found =
        std::ranges::find_if(table, [&](const Block& block) { return block.address && test(block); });
    return found == std::end(table) ? Block{} : *found;
}
Block starting_at(const void* address) {
    return find([&](const Block& block) { return block.address == address; });
}
uint64_t offset_in(const Block& block, const void* address) {
    return reinterpret_cast<uint64_t>(address) - reinterpret_cast<uint64_t>(block.address);
}
Block around(const void* address) {
    return find([&](const Block& block) { return block.holds(offset_in(block, address)); });
}

// Gives the entry at an address, or with null a free one, new contents. False: there is none.
bool replace(const void* address, const Block& block) {
    const std::lock_guard lock(table_mutex);
    Block* const entry = std::ranges::find(table, address, &Block::address);
    if (entry != std::end(table)) *entry = block;
    return entry != std::end(table);
}

void give_back(const Block& block) {
    if (ion_client) tarn_ion_free(ion_client, int32_t(block.size), block.handle, block.address);
    else if (fastrpc().rpcmem_free) fastrpc().rpcmem_free(block.address);
}

void* allocate(uint32_t size, Kind kind, const char* caller) {
    const std::lock_guard lock(allocation_mutex);
    // Both allocators are given a signed size.
    if (size > INT32_MAX) return nullptr;
    void* address = nullptr;
    uint32_t handle = 0;
    if (ion_client) {
        tarn_ion_alloc(ion_client, int32_t(size), 64, 1, &handle, &address);
    } else if (fastrpc().rpcmem_alloc) {
        if (!size) std::printf("[NorTarn]\t%s size = 0\n", caller);
        address = fastrpc().rpcmem_alloc(rpcmem_heap, rpcmem_flags, int(size));
        // The handle is the low half of the address: 0x7a12345000 gives 0x12345000.
        handle = uint32_t(reinterpret_cast<uintptr_t>(address));
    }
    if (!address) return nullptr;
    const Block block = {static_cast<std::byte*>(address), size, handle, kind};
    // A block goes straight back if ION gave no handle or the table is full. With rpcmem a handle
    // of 0 is accepted, as the low half of an address can be zero.
    if ((handle || !ion_client) && replace(nullptr, block)) return address;
    give_back(block);
    return nullptr;
}

bool sync(const void* address, int (*operation)(int, uint32_t, void*, uint32_t)) {
    const std::lock_guard lock(allocation_mutex);
    // Without an ION client, or for an address where no block starts, there is nothing to do and
    // the answer is true. The lock keeps the block from being freed during the operation.
    const Block block = ion_client ? starting_at(address) : Block{};
    return !block.address || operation(ion_client, block.handle, block.address, block.size);
}

const struct WhileLoaded {
    WhileLoaded() {
        tarn_accel_init();
        std::atexit([] {                       // static objects aren't destroyed on a phone
            tarn_accel_teardown();
            tarn_accel_fini();
        });
    }
} while_loaded;
}

void* dsp_malloc(uint32_t size) { return allocate(size, callers, "dsp_malloc"); }
void* tarn_shm_alloc_request(uint32_t size) { return allocate(size, requests, "tarn_shm_alloc_request"); }

void tarn_shm_free(void* address) {
    const std::lock_guard lock(allocation_mutex);
    const Block block = starting_at(address);
    if (!block.address) return;
    // Both steps stay under the allocation lock; otherwise the allocator could hand out the same
    // address again while the old entry is still listed.
    give_back(block);
    replace(address, {});
}

bool tarn_shm_flush(const void* block, uint32_t) { return sync(block, tarn_ion_cache_flush); }
bool tarn_shm_invalidate(const void* block, uint32_t) { return sync(block, tarn_ion_cache_invalidate); }
void tarn_shm_barrier() { const std::lock_guard lock(allocation_mutex); }

uint32_t tarn_shm_is_block(const void* block) { return starting_at(block).address != nullptr; }
uint32_t tarn_shm_block_size(const void* block) { return starting_at(block).size; }
uint32_t tarn_shm_block_handle(const void* block) { return starting_at(block).handle; }
uint32_t tarn_shm_block_kind(const void* address) { return around(address).kind; }

uint64_t tarn_shm_device_address(const void* address) {
    const Block block = around(address);
    return block.address ? block.handle + offset_in(block, address) : 0;
}

void* tarn_shm_host_address(uint64_t device_address) {
    // A device address below the handle wraps round and fails, as in holds. Handle 0x12345000 and
    // device address 0x12345010 give an offset of 16.
    const Block block = find([&](const Block& each) { return each.holds(device_address - each.handle); });
    return block.address ? block.address + (device_address - block.handle) : nullptr;
}

void tarn_accel_init() {
    // A DSP loader that answers 0 ends it here: the pool then uses rpcmem, and the VPU's libraries
    // aren't opened.
    if (ion_client || tarn_fastrpc_load() == 0 || tarn_vpu_library_load(0) != 0) return;
    ion_client = std::max(vpu_library().mt_ion_open("nor_mtk"), 0);
}

void tarn_accel_teardown() {
    const std::scoped_lock lock(allocation_mutex, table_mutex);
    // The entries are dropped, so a later tarn_shm_free finds no block and does nothing. The
    // client closes next, while its library is still loaded.
    std::ranges::fill(table, Block{});
    if (ion_client) tarn_ion_close(std::exchange(ion_client, 0));
    tarn_vpu_library_unload();
    tarn_fastrpc_unload();
}

void tarn_accel_fini() { tarn_fastrpc_unload(); }
