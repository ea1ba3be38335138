/*
 * Exercises an allocator that hands out offsets, in multiples of 8, inside one buffer, together
 * with the containers built on it. An offset of 0 means that there was no room, and a release has
 * to name the size again, so the tests keep both. Vectors, index lists and the free list take
 * their memory from the arena, whereas sets and stacks work on storage that the caller provides.
 */
#include "engine/arena.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <vector>

#include "engine/partial_run.h"

namespace {
struct Block {
    explicit Block(uint32_t size) : memory(size) { net = tarn_arena_init(memory.data(), size); }
    std::vector<std::byte> memory;
    TarnNet* net;
};
}

TEST(Arena, ServesAnyOrderOfAllocationsAndReleases) {
    Block block(1 << 20);
    // Taken once the arena is set up: its first and last 8 bytes have to be the same when all
    // blocks are back.
    const std::vector<std::byte> untouched = block.memory;
    std::vector<bool> taken(block.memory.size());
    std::vector<std::pair<uint32_t, uint32_t>> held;
    std::mt19937 random(3);
    for (int i = 0; i < 10000; ++i) {
        // 60 steps in 100 allocate during the first half, which fills the arena, and 40 in 100
        // during the second, which drains it. With nothing held there is nothing to release.
        if (held.empty() || random() % 100 < (i < 5000 ? 60u : 40u)) {
            const uint32_t size = 1 + random() % 300, offset = tarn_arena_alloc(block.net, size);
            ASSERT_NE(offset, 0u);
            ASSERT_EQ(offset % 8, 0u);
            for (uint32_t at = offset; at < offset + size; ++at) {
                ASSERT_FALSE(taken[at]);
                taken[at] = true;
            }
            // Overwriting the entire block would ruin any bookkeeping that the arena kept in
            // memory it has handed out.
            std::memset(&block.memory[offset], 0xee, size);
            held.push_back({offset, size});
        } else {
            std::swap(held[random() % held.size()], held.back());
            const auto [offset, size] = held.back();
            held.pop_back();
            for (uint32_t at = offset; at < offset + size; ++at) taken[at] = false;
            tarn_arena_free(block.net, offset, size);
        }
    }
    for (const auto& [offset, size] : held) tarn_arena_free(block.net, offset, size);
    EXPECT_TRUE(std::equal(untouched.begin(), untouched.begin() + 8, block.memory.begin()));
    EXPECT_TRUE(std::equal(untouched.end() - 8, untouched.end(), block.memory.end() - 8));
}

TEST(Arena, EndsWhereItsListBegins) {
    std::byte small[24];
    EXPECT_EQ(tarn_arena_init(small, 16), nullptr);
    ASSERT_NE(tarn_arena_init(small, 17), nullptr);
    EXPECT_EQ(tarn_arena_alloc(tarn_arena_init(small, 17), 1), 0u);

    Block block(128);                                          // 112 bytes to give
    EXPECT_EQ(tarn_arena_alloc(block.net, 0), 8u);             // takes nothing
    EXPECT_EQ(tarn_arena_alloc(block.net, 1), 8u);
    // 90 is rounded up to 96, so with the 8 before it 104 of the 112 bytes are gone.
    EXPECT_EQ(tarn_arena_alloc(block.net, 90), 16u);
    EXPECT_EQ(tarn_arena_alloc(block.net, 8), 0u);             // the last 8 bytes stay with the list
    const std::vector<std::byte> full = block.memory;
    tarn_arena_free(block.net, 8, 1);                          // no room to note it: lost, and nothing is overwritten
    EXPECT_EQ(block.memory, full);
    tarn_arena_free(block.net, 16, 90);
    EXPECT_EQ(tarn_arena_alloc(block.net, 90), 16u);
}

TEST(Arena, ContainersGrowAndKeepTheirContents) {
    Block block(4096);
    TarnArenaVector vector;
    tarn_vec_init(block.net, &vector, 2);
    // Inserting at 0 leaves 5, 4, 3, 2, 1. The two inserts after the loop change nothing, the
    // second because index 9 is past the end, and erasing index 1 removes the 4.
    for (uint32_t value = 1; value <= 5; ++value) tarn_vec_insert(block.net, &vector, 0, value);
    EXPECT_EQ(vector.capacity, 7u);                            // 2, 4, 7
    tarn_vec_insert(block.net, &vector, 0, 0);                 // zeros are never stored
    tarn_vec_insert(block.net, &vector, 9, 1);
    tarn_vec_erase(block.net, &vector, 1);
    tarn_vec_shrink(block.net, &vector);
    const std::span<Word> all = entries(block.net, vector);
    EXPECT_EQ(std::vector<uint32_t>(all.begin(), all.end()), (std::vector<uint32_t>{5, 3, 2, 1}));
    EXPECT_EQ(vector.capacity, 4u);

    Block full(64);
    tarn_vec_init(full.net, &vector, 8);                       // 40 bytes are free: 32 are taken
    for (uint32_t value = 1; value <= 9; ++value) tarn_vec_insert(full.net, &vector, 0, value);
    EXPECT_EQ(vector.size, 8u);                                // the ninth found no room
    TarnIndexList list;
    EXPECT_EQ(tarn_list_alloc(full.net, &list, 100), 1);
    EXPECT_EQ(list.count, 0u);
    // 100 entries don't fit, and the vector is left with no capacity rather than a stale one.
    tarn_vec_init(full.net, &vector, 100);
    EXPECT_EQ(vector.capacity, 0u);
}

TEST(Arena, FreeListMergesNeighbours) {
    Block block(4096);
    const uint32_t list = tarn_arena_alloc(block.net, sizeof(TarnFreeList));
    tarn_freelist_init(block.net, list, 8, 1000);
    uint32_t place[10];
    for (uint32_t& p : place) p = tarn_freelist_alloc(block.net, list, 98);   // 100, in steps of 4
    // 8 + 9 * 100, so the ten blocks use up all 1000.
    EXPECT_EQ(place[9], 908u);
    EXPECT_EQ(tarn_freelist_alloc(block.net, list, 4), 0u);
    // The even ones leave separate gaps. Then 1, 3, 7 and 5 each join the ranges on both sides and
    // 9 extends 8, until a single range of 1000 is left.
    for (const int i : {0, 2, 4, 6, 8, 1, 3, 9, 7, 5}) tarn_freelist_free(block.net, list, place[i], 98);
    EXPECT_EQ(at<TarnFreeList>(block.net, list)->count, 1u);
    EXPECT_EQ(tarn_freelist_alloc(block.net, list, 1000), 8u);
}

TEST(IdSets, AndStacksTellHowFullTheyAre) {
    uint32_t storage[2];
    IdSet set;
    tarn_idset_init(nullptr, &set, storage, 2);
    EXPECT_EQ(tarn_idset_remove_last(nullptr, &set), tarn_bad_argument);
    for (const uint32_t id : {5u, 6u}) tarn_idset_add(nullptr, &set, id);
    EXPECT_TRUE(tarn_idset_full(nullptr, &set) && !tarn_idset_empty(nullptr, &set));
    EXPECT_EQ(tarn_idset_remove_last(nullptr, &set), 0);
    // Removing the last id also clears its slot in the caller's storage.
    EXPECT_TRUE(tarn_idset_size(nullptr, &set) == 1 && storage[1] == 0 && tarn_idset_contains(nullptr, &set, 5));

    IdStack stack;
    tarn_idstack_init(nullptr, &stack, storage, 2);
    // A stack takes the same id twice. The third push finds both places taken and answers 2.
    for (const int status : {0, 0, 2}) EXPECT_EQ(tarn_idstack_push(nullptr, &stack, 9), status);
    EXPECT_TRUE(tarn_idstack_full(nullptr, &stack) && tarn_idstack_size(nullptr, &stack) == 2);
}
