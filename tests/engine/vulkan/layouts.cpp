// What the Vulkan back end works out without a device.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>

#include "engine/vulkan/device.h"
#include "engine/vulkan/halves.h"
#include "engine/vulkan/repack.h"

namespace {
std::vector<float> counting(size_t count) {
    std::vector<float> values(count);
    std::iota(values.begin(), values.end(), 1.0f);
    return values;
}

TarnVkGroupLimits limits(uint32_t invocations, uint32_t subgroup) {
    return {invocations, {1024, 1024, 64}, {65535, 65535, 65535}, subgroup};
}
}

TEST(VulkanLocalSize, KeepsTheDepthAndFillsASubgroup) {
    // The depth is kept as far as the limits allow, cut to 64 by the group size or to 32 by the
    // invocations, and x and y share what is left: in the fifth case 1 * 2 * 64 uses up all 128.
    // {8, 4, 1} fits as it is and stays.
    const struct {
        TarnVkGroupLimits limits;
        TarnVkSize wanted, local;
    } cases[] = {
        {limits(1024, 64), {32, 32, 32}, {2, 2, 32}},
        {limits(512, 16), {32, 32, 32}, {1, 1, 32}},
        {limits(256, 64), {8, 4, 1}, {8, 4, 1}},
        {limits(512, 128), {32, 32, 32}, {1, 4, 32}},
        {limits(128, 256), {32, 32, 100}, {1, 2, 64}},    // neither loop can reach its goal
        {limits(32, 8), {32, 32, 64}, {1, 1, 32}},
    };
    // c must stay a reference: its address gives the number of the case.
    for (const auto& c : cases) EXPECT_EQ(tarn_vk_local_size(c.limits, c.wanted), c.local) << &c - cases;
}

TEST(VulkanLocalSize, FitsAShapeAndRoundsItUp) {
    TarnVkGroupLimits few_groups = limits(1024, 1);
    // With 100 groups at most, 4000 needs a local x of 64: 32 would make 125 groups, 64 makes 63,
    // and 63 * 64 is 4032.
    few_groups.max_count.x = 100;
    const struct {
        TarnVkGroupLimits limits;
        TarnVkSize global, local, rounded;
    } cases[] = {
        {limits(1024, 64), {100, 50, 3}, {8, 4, 2}, {104, 52, 4}},
        {limits(1024, 1), {16, 17, 2}, {1, 2, 1}, {16, 18, 2}},
        {limits(1024, 8), {1, 1, 1}, {1, 8, 1}, {1, 8, 1}},
        {limits(256, 8), {300, 300, 5}, {4, 16, 4}, {300, 304, 8}},
        {few_groups, {4000, 1, 1}, {64, 1, 1}, {4032, 1, 1}},
    };
    // A copy, because the call rounds c.global up to whole groups in place.
    for (auto c : cases) {
        EXPECT_EQ(tarn_vk_local_size_for_shape(c.limits, c.global), c.local) << c.rounded.x;
        EXPECT_EQ(c.global, c.rounded) << c.rounded.x;
    }
}

TEST(VulkanHalves, AreExactOneWayAndRoundTheOther) {
    // 65504 is the largest half and 65520 lies midway to 65536, where rounding turns to infinity.
    // 2⁻²⁵ is midway between 0 and the smallest half, and goes to the even one, 0.
    EXPECT_EQ(tarn_vk_f32_to_f16(65519), 0x7bff);
    EXPECT_EQ(tarn_vk_f32_to_f16(65520), 0x7c00);
    EXPECT_EQ(tarn_vk_f32_to_f16(0x1p-25f), 0);
    EXPECT_EQ(tarn_vk_f16_to_f32(1), 0x1p-24f);
    EXPECT_EQ(std::bit_cast<uint32_t>(tarn_vk_f16_to_f32(0xfe00)), 0x7fffffffu);
    std::vector<uint16_t> halves(65536), again(65536);
    std::vector<float> floats(65536);
    std::iota(halves.begin(), halves.end(), 0);
    tarn_f16_to_f32_array(floats.data(), halves.data(), 65536);
    tarn_f32_to_f16_array(again.data(), floats.data(), 65536);
    // Each half is its own index, so again[half] is its round trip. A float holds a half exactly;
    // only NaNs change, all to 0x7fff with the sign dropped.
    for (const uint16_t half : halves) ASSERT_EQ(again[half], std::isnan(floats[half]) ? 0x7fff : half);
}

TEST(VulkanRepack, WeightsLandInTheirCells) {
    const TarnVkWeightShape shape = {3, 3, 3, 5};
    const std::vector<float> weights = counting(5 * 3 * 9);
    const auto weight = [&](int o, int i, int tap) { return weights[size_t((o * 3 + i) * 9 + tap)]; };
    // 9 taps × 2 blocks of outputs × 16 lanes: the 5 outputs are padded to 8 and the 3 inputs to
    // 4.
    ASSERT_EQ(shape.dense_size(), 9u * 2 * 16);
    std::vector<float> floats(shape.dense_size(), -1);
    std::vector<uint16_t> halves(shape.dense_size());

    tarn_vk_pack_tap_major(floats.data(), weights.data(), shape);
    tarn_vk_pack_tap_major(halves.data(), weights.data(), shape);
    EXPECT_EQ(floats[24], weight(4, 2, 0));
    EXPECT_EQ(floats[7 * 32 + 4 + 3], weight(3, 1, 7));
    EXPECT_EQ(tarn_vk_f16_to_f32(halves[24]), weight(4, 2, 0));
    // The -1s left are the padding, which the packer doesn't touch: 288 - 135 = 153.
    EXPECT_EQ(std::ranges::count(floats, -1), std::ssize(floats) - std::ssize(weights));

    tarn_vk_pack_block_major(floats.data(), weights.data(), shape);
    tarn_vk_pack_block_major(halves.data(), weights.data(), shape);
    EXPECT_EQ(floats[(9 + 5) * 16 + 2 * 4], weight(4, 2, 5));
    // In halves the cell is turned: input 2 is lane 2 here, but lane 2 * 4 among the floats.
    EXPECT_EQ(tarn_vk_f16_to_f32(halves[(9 + 5) * 16 + 2]), weight(4, 2, 5));

    tarn_vk_pack_grouped(floats.data(), weights.data(), shape);
    EXPECT_EQ(floats[((5 * 2 + 1) * 3 + 2) * 4], weight(4, 2, 5));
    // A negative count must end the call before it touches the null pointers.
    tarn_vk_pack_tap_major<float>(nullptr, nullptr, {3, 3, -1, 5});
}

TEST(VulkanRepack, SlicesComeBackAsPlanes) {
    const std::vector<float> planes = counting(6 * 2 * 3);
    const TarnVkStrides planar = {3, 6}, sliced = {16, 40}, wide = {5, 11};
    std::vector<float> floats(80), back(planes.size()), spread(66);
    std::vector<uint16_t> halves(80);
    tarn_vk_pack_slices(floats.data(), planes.data(), {3, 2, 6, sliced, planar});
    // Plane 5 is lane 1 of slice 1: 40 lanes for slice 0, 16 for row 0, then 2 texels of 4.
    EXPECT_EQ(floats[40 + 16 + 2 * 4 + 1], planes[5 * 6 + 3 + 2]);
    tarn_vk_unpack_slices(spread.data(), floats.data(), {3, 2, 6, wide, sliced});
    EXPECT_EQ(tarn_vk_copy_planes(back.data(), spread.data(), {3, 2, 6, planar, wide}), back.data());
    EXPECT_EQ(back, planes);
    back.assign(back.size(), 0);
    tarn_vk_pack_slices(halves.data(), planes.data(), {3, 2, 6, sliced, planar});
    tarn_vk_unpack_slices(back.data(), halves.data(), {3, 2, 6, planar, sliced});
    EXPECT_EQ(back, planes);
}

TEST(VulkanRepack, WinogradKernels) {
    const float kernels[] = {0, 0, 0, 0, 1, 0, 0, 0, 0, /* the top right tap: */ 0, 0, 1, 0, 0, 0, 0, 0, 0};
    const float centre[16] = {0, 0, 0, 0, 0, .25, -.25, 0, 0, -.25, .25, 0, 0, 0, 0, 0};
    // The centre looks the same with rows and columns swapped, but the corner doesn't: its 1
    // stands at 3, and would then stand at 12.
    const float corner[16] = {0, .5, .5, 1, 0, .25, .25, .5, 0, .25, .25, .5, 0, 0, 0, 0};
    std::vector<float> planes(16 * 4, -1);
    tarn_vk_winograd_kernel(planes.data(), kernels, 2, 1);
    for (int t = 0; t < 16; ++t)
        EXPECT_EQ(std::vector(&planes[4 * t], &planes[4 * t] + 4), (std::vector{centre[t], corner[t], 0.f, 0.f})) << t;
}

TEST(VulkanNames, OfResultsAndLayers) {
    EXPECT_STREQ(tarn_vk_result_name(VkResult(-1000069000)), "VK_ERROR_OUT_OF_POOL_MEMORY");
    EXPECT_STREQ(tarn_vk_result_name(VK_ERROR_OUT_OF_HOST_MEMORY), "unknown error code");
    const VkLayerProperties layers[] = {{"one", 0, 0, ""}, {"two", 0, 0, ""}};
    // Order doesn't count, but each name must match in full: tw is only the start of two.
    const char *const present[] = {"two", "one"}, *const absent[] = {"one", "tw"};
    EXPECT_EQ(tarn_vk_layers_supported(present, layers), VK_SUCCESS);
    EXPECT_EQ(tarn_vk_layers_supported({}, {}), VK_SUCCESS);
    EXPECT_EQ(tarn_vk_layers_supported(absent, layers), VK_ERROR_UNKNOWN);
}
