/*
 * Checks the allocator on a caller's buffer and on the default heap, which a null handle selects.
 * On a buffer it is filled, emptied in two passes and asked for one large block, then shared by
 * four threads. The count of blocks held shows whether every block came back. The last test makes
 * a chosen allocation fail, as other tests may need.
 */
#include "platform/memory.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <cstring>
#include <thread>
#include <vector>

TEST(Memory, ManagerGivesAlignedBlocksAndJoinsWhatComesBack) {
    std::vector<char> buffer(64 * 1024);
    // The odd start makes the manager find the alignment itself.
    const MemMgrHandle manager = MMemMgrCreate(buffer.data() + 1, buffer.size() - 1);
    ASSERT_TRUE(manager);
    std::vector<void*> blocks;
    while (void* const block = MMemAlloc(manager, 1000)) {
        EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 16, 0u);
        std::memset(block, 0xEE, 1000);
        blocks.push_back(block);
    }
    // The buffer has room for 65 blocks of 1000 at most, so this bounds what the manager spends on
    // its own records.
    EXPECT_GT(blocks.size(), 60u);
    EXPECT_EQ(host::blocks_held(manager), int(blocks.size()));
    for (size_t i = 0; i < blocks.size(); i += 2) MMemFree(manager, blocks[i]);
    EXPECT_FALSE(MMemAlloc(manager, 2000));   // only gaps of 1000 are left
    for (size_t i = 1; i < blocks.size(); i += 2) MMemFree(manager, blocks[i]);
    // Fits only if all the neighbouring gaps have been joined.
    EXPECT_TRUE(MMemAlloc(manager, 60 * 1000));
    // Adding a header or rounding up would wrap such a size round to a small one.
    EXPECT_FALSE(MMemAlloc(manager, SIZE_MAX - 8));
    MMemMgrDestroy(manager);
    EXPECT_FALSE(MMemMgrCreate(buffer.data(), 16));
}

TEST(Memory, ManagerServesSeveralThreads) {
    std::vector<char> buffer(1 << 20);
    const MemMgrHandle manager = MMemMgrCreate(buffer.data(), buffer.size());
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([&, t] {
            for (int i = 0; i < 2000; ++i) {
                // Sizes run from 16 to 515, so the 16 bytes written below always fit.
                auto* const block = static_cast<unsigned char*>(MMemAlloc(manager, size_t(16 + i % 500)));
                ASSERT_TRUE(block);
                std::memset(block, t, 16);
                ASSERT_EQ(block[15], t);
                MMemFree(manager, block);
            }
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(host::blocks_held(manager), 0);
    MMemMgrDestroy(manager);
}

TEST(Memory, AnAllocationFailsOnRequest) {
    const int held = host::blocks_held();
    host::fail_allocation(2);
    void* const first = MMemAlloc(nullptr, 8);
    EXPECT_TRUE(first);
    EXPECT_FALSE(MMemAlloc(nullptr, 8));
    void* const third = MMemAlloc(nullptr, 8);
    EXPECT_EQ(host::blocks_held(), held + 2);
    // Three allocations were asked for since the request, the failed one included.
    EXPECT_EQ(host::fail_allocation(0), 3);
    MMemFree(nullptr, first);
    MMemFree(nullptr, third);
    EXPECT_EQ(host::blocks_held(), held);
}
