/*
 * Hands out pieces of one block of memory by offset, with 0 for none. The block starts with its
 * TarnNet and ends with a list of free extents that grows downwards; the last extent reaches up to
 * that list and pays for its growth. Index lists and vectors live in such pieces, while the
 * tarn_freelist functions keep lists of their own in the block, for ranges they do not touch. No
 * piece records its size, so whoever frees one has to pass it.
 */
#include "engine/arena.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace {
// Free extent i of the block, by ascending offset.
TarnExtent& extent(TarnNet* net, uint32_t i) { return *at<TarnExtent>(net, net->size - 8 * (i + 1)); }

// Must not be given the last extent unless its size has been added to the one before: whatever
// ends up last has to reach the list.
void remove_extent(TarnNet* net, uint32_t i) {
    for (; i + 1 < net->free_count; ++i) extent(net, i) = extent(net, i + 1);
    --net->free_count;
    extent(net, net->free_count - 1).size += 8;   // the last one reaches up to the list, which is now shorter
}

std::span<TarnExtent> extents(TarnNet* net, const TarnFreeList& list) {
    return {at<TarnExtent>(net, list.storage), list.count};
}

// Moves the contents, `used` bytes, to new storage. 0: the block is full, and nothing has changed.
uint32_t move_storage(TarnNet* net, uint32_t from, uint32_t used, uint32_t old_size, uint32_t new_size) {
    // Old and new exist side by side for a moment, so even a move to smaller storage needs room
    // for both. from is 0 at a first allocation.
    const uint32_t to = tarn_arena_alloc(net, new_size);
    if (!to) return 0;
    if (from) std::memcpy(at<std::byte>(net, to), at<std::byte>(net, from), used);
    tarn_arena_free(net, from, old_size);
    return to;
}

// From 0 this gives 1, 2, 4, 7, 11; without the 1 an empty one would not grow.
constexpr uint32_t grown(uint32_t capacity) { return capacity + capacity / 2 + 1; }
}

TarnNet* tarn_arena_init(void* block, uint32_t size) {
    if (!block || size < 17) return nullptr;
    TarnNet* const net = static_cast<TarnNet*>(block);
    net->size = size / 8 * 8;
    net->free_count = 1;
    // 8 bytes go to the header and 8 to this first list entry: a block of 100 becomes 96, with 80
    // bytes free from offset 8.
    extent(net, 0) = {8, net->size - 16};
    return net;
}

uint32_t tarn_arena_alloc(TarnNet* net, uint32_t size) {
    if (size > UINT32_MAX - 7) return 0;
    const uint32_t need = round_up(size, 8);
    for (uint32_t i = 0; i < net->free_count; ++i) {
        TarnExtent& free = extent(net, i);
        if (free.size < need) continue;
        const uint32_t offset = free.offset;
        if (free.size > need) {
            free = {offset + need, free.size - need};
            return offset;
        }
        if (i + 1 == net->free_count) return 0;   // the list needs a last extent to grow into
        remove_extent(net, i);
        return offset;
    }
    return 0;
}

// Keeps the extents sorted and joins neighbours. In a block of 96 with pieces of 16 bytes at 8 and
// 24, freeing the first turns the extent {40, 48} into {8, 16} and {40, 40}: the new entry costs
// the last extent 8 bytes.
void tarn_arena_free(TarnNet* net, uint32_t offset, uint32_t size) {
    if (!offset || !size) return;
    size = round_up(size, 8);
    for (uint32_t i = 0; i < net->free_count; ++i) {
        TarnExtent& here = extent(net, i);
        if (here.offset < offset) {
            if (here.offset + here.size != offset) continue;
            here.size += size;
            // The piece closed the gap between two extents, so the next one is absorbed and its
            // entry given up.
            if (i + 1 < net->free_count && extent(net, i + 1).offset == offset + size) {
                here.size += extent(net, i + 1).size;
                remove_extent(net, i + 1);
            }
            return;
        }
        if (offset + size == here.offset) {
            here = {offset, here.size + size};
            return;
        }
        TarnExtent& last = extent(net, net->free_count - 1);
        if (last.size <= 8) return;               // no room for another entry: the block stays lost
        last.size -= 8;
        // Entries move from the far end first, so that none is overwritten before it is copied.
        for (uint32_t j = net->free_count++; j > i; --j) extent(net, j) = extent(net, j - 1);
        extent(net, i) = {offset, size};
        return;
    }
}

void tarn_arena_dump(TarnNet* net) {
    std::printf("\tMemory Size = %d Free Count = %d\n", int(net->size), int(net->free_count));
    int total = 0;
    for (uint32_t i = 0; i < net->free_count; ++i) {
        const TarnExtent free = extent(net, i);
        std::printf("\tBase = %d Size = %d\n", int(free.offset), int(free.size));
        total += int(free.size);
    }
    std::printf("\tTotal free count = %d Bytes\n", total);
}

int tarn_list_alloc(TarnNet* net, TarnIndexList* list, uint32_t count) {
    *list = {0, 0};
    if (count >= 2) {
        // Storage is taken from two entries on, and value is its offset then. The limit keeps 4 ·
        // count from overflowing.
        const uint32_t offset = count <= UINT32_MAX / 4 ? tarn_arena_alloc(net, 4 * count) : 0;
        if (!offset) return 1;
        std::memset(at<std::byte>(net, offset), 0, 4 * size_t{count});
        list->value = offset;
    }
    list->count = count;
    return 0;
}

void tarn_list_free(TarnNet* net, TarnIndexList* list) {
    if (list->count < 2) return;
    tarn_arena_free(net, list->value, 4 * list->count);
    *list = {0, 0};
}

void tarn_vec_init(TarnNet* net, TarnArenaVector* vector, uint32_t capacity) {
    // A failed allocation leaves a vector of capacity 0, and the first insertion tries again.
    const uint32_t offset = capacity ? tarn_arena_alloc(net, 4 * capacity) : 0;
    *vector = {offset ? capacity : 0, 0, offset};
}

void tarn_vec_free(TarnNet* net, TarnArenaVector* vector) {
    tarn_arena_free(net, vector->offset, 4 * vector->capacity);
    *vector = {0, 0, 0};
}

void tarn_vec_insert(TarnNet* net, TarnArenaVector* vector, uint32_t position, uint32_t value) {
    if (position > vector->size) return;
    // Room is made before the value is looked at, so inserting 0 can enlarge the storage yet adds
    // no entry. If there is no room, the vector stays as it was.
    if (vector->size >= vector->capacity) {
        const uint32_t capacity = grown(vector->capacity);
        const uint32_t offset = move_storage(net, vector->offset, 4 * vector->size, 4 * vector->capacity, 4 * capacity);
        if (!offset) return;
        vector->capacity = capacity;
        vector->offset = offset;
    }
    if (!value) return;
    ++vector->size;
    const std::span<Word> all = entries(net, *vector);
    std::copy_backward(all.begin() + position, all.end() - 1, all.end());
    all[position] = value;
}

void tarn_vec_erase(TarnNet* net, TarnArenaVector* vector, uint32_t position) {
    if (position >= vector->size) return;
    const std::span<Word> all = entries(net, *vector);
    std::copy(all.begin() + position + 1, all.end(), all.begin() + position);
    --vector->size;
}

void tarn_vec_shrink(TarnNet* net, TarnArenaVector* vector) {
    if (vector->size >= vector->capacity) return;
    if (!vector->size) return tarn_vec_free(net, vector);
    // When no free extent can take the smaller copy, the vector keeps its old storage.
    const uint32_t offset = move_storage(net, vector->offset, 4 * vector->size, 4 * vector->capacity, 4 * vector->size);
    if (!offset) return;
    vector->capacity = vector->size;
    vector->offset = offset;
}

int tarn_vec_contains(TarnNet* net, const TarnArenaVector* vector, uint32_t value) {
    const std::span<Word> all = entries(net, *vector);
    return std::find(all.begin(), all.end(), value) != all.end();
}

void tarn_freelist_init(TarnNet* net, uint32_t list, uint32_t base, uint32_t size) {
    // list is the offset of a TarnFreeList in the block. Without storage it starts empty, and
    // requests return 0 until a range is freed into it. base has to be above 0, which would read
    // as a failure.
    const uint32_t storage = tarn_arena_alloc(net, 2 * sizeof(TarnExtent));
    *at<TarnFreeList>(net, list) = {storage ? 2u : 0u, storage ? 1u : 0u, storage};
    if (storage) *at<TarnExtent>(net, storage) = {base, size};
}

uint32_t tarn_freelist_alloc(TarnNet* net, uint32_t list, uint32_t size) {
    if (size > UINT32_MAX - 3) return 0;
    size = round_up(size, 4);
    TarnFreeList& free = *at<TarnFreeList>(net, list);
    const std::span<TarnExtent> all = extents(net, free);
    const auto found = std::find_if(all.begin(), all.end(), [&](const TarnExtent& e) { return e.size >= size; });
    if (found == all.end()) return 0;
    const uint32_t offset = found->offset;
    *found = {offset + size, found->size - size};
    // Unlike in the arena, an exact fit may take the last extent and leave the list empty.
    if (!found->size) {
        std::copy(found + 1, all.end(), found);
        --free.count;
    }
    return offset;
}

void tarn_freelist_free(TarnNet* net, uint32_t list, uint32_t offset, uint32_t size) {
    if (!offset || !size) return;
    size = round_up(size, 4);
    TarnFreeList& free = *at<TarnFreeList>(net, list);
    std::span<TarnExtent> all = extents(net, free);
    const size_t i = size_t(
        std::find_if(all.begin(), all.end(), [&](const TarnExtent& e) { return e.offset >= offset; }) - all.begin());
    const bool meets_next = i < all.size() && all[i].offset == offset + size;
    if (i > 0 && all[i - 1].offset + all[i - 1].size == offset) {
        all[i - 1].size += size;
        // The range fills the gap between two extents: with {4, 8} and {20, 8}, freeing 8 at 12
        // leaves {4, 24}.
        if (meets_next) {
            all[i - 1].size += all[i].size;
            std::copy(all.begin() + ptrdiff_t(i) + 1, all.end(), all.begin() + ptrdiff_t(i));
            --free.count;
        }
        return;
    }
    if (meets_next) {
        all[i] = {offset, all[i].size + size};
        return;
    }
    if (free.count == free.capacity) {
        const uint32_t capacity = grown(free.capacity);
        const uint32_t storage = move_storage(net, free.storage, 8 * free.count, 8 * free.capacity, 8 * capacity);
        // The list is unchanged then, and the range does not come back to it.
        if (!storage) return;
        free = {capacity, free.count, storage};
    }
    ++free.count;
    // The view has to be taken again: the storage may have moved, and count is one higher.
    all = extents(net, free);
    std::copy_backward(all.begin() + ptrdiff_t(i), all.end() - 1, all.end());
    all[i] = {offset, size};
}

void tarn_freelist_destroy(TarnNet* net, uint32_t list) {
    if (!list) return;
    TarnFreeList& free = *at<TarnFreeList>(net, list);
    // Gives back the storage of the extents; the TarnFreeList itself remains, empty.
    tarn_arena_free(net, free.storage, 8 * free.capacity);
    free = {0, 0, 0};
}

void tarn_freelist_dump(TarnNet* net, uint32_t list) {
    const TarnFreeList& free = *at<TarnFreeList>(net, list);
    std::printf("\tFree Count = %d\n", int(free.count));
    uint32_t total = 0;
    for (const TarnExtent& e : extents(net, free)) {
        std::printf("\tBase = %u Size = %u\n", e.offset, e.size);
        total += e.size;
    }
    std::printf("\tTotal free count = %u Bytes\n", total);
}
