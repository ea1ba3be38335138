/*
 * Checks that a scratch block comes from the caller's region if that has room, and from the host
 * if there is no region at all. The same region has to be given when the block is freed, since it
 * decides whether the host gets anything back.
 */
#include "ops/frame/scratch.h"

#include <gtest/gtest.h>

#include <cstring>

#include "platform/memory.h"

using namespace ops;

TEST(Scratch, ARegionServesOneBlockAndItsAlignment) {
    alignas(16) std::byte memory[64];
    const uint64_t begin = reinterpret_cast<uint64_t>(memory);
    struct Request {
        size_t size;
        int32_t available;
        uint64_t region;
        std::byte* block;
    };
    // A block needs 16 bytes beyond its size: 24 + 16 just fills the 40, 25 + 16 doesn't fit.
    // SIZE_MAX + 16 would wrap around to 15 and seem to fit.
    const Request requests[] = {
        {24, 40, begin + 8, memory + 16},
        {25, 40, begin + 8, nullptr},
        {SIZE_MAX, 40, begin, nullptr},
        {0, -1, begin, nullptr},
        {8, 40, 0, nullptr},                  // room, but nowhere
    };
    for (const Request& request : requests) {
        int32_t available = request.available;
        uint64_t region = request.region;
        EXPECT_EQ(tarn_scratch_alloc(request.size, &available, &region), request.block) << &request - requests;
        // One block uses up the whole region, and a refusal leaves it untouched.
        EXPECT_EQ(available, request.block ? 0 : request.available);
    }

    const int held = host::blocks_held();
    int32_t none = 0;
    uint64_t nowhere = 0;
    for (const size_t size : {0, 1, 1000}) {
        void* const block = tarn_scratch_alloc(size, &none, &nowhere);
        ASSERT_NE(block, nullptr);
        EXPECT_EQ(reinterpret_cast<uint64_t>(block) % 16, 0u);
        std::memset(block, 1, size);          // doesn't touch the way back
        tarn_scratch_free(block, begin);      // belongs to somebody else
        EXPECT_EQ(host::blocks_held(), held + 1);
        tarn_scratch_free(block, nowhere);
        EXPECT_EQ(host::blocks_held(), held);
    }
    // With the host's next allocation failing, the caller must get null.
    host::fail_allocation(1);
    EXPECT_EQ(tarn_scratch_alloc(8, &none, &nowhere), nullptr);
    EXPECT_EQ(tarn_scratch_alloc(SIZE_MAX, &none, &nowhere), nullptr);
}
