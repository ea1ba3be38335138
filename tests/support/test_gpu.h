// The Vulkan device as a test sees it. While one of these lives, nets run in its mode; at its end, the test fails if
// the validation layer has complained, or if anything is left on the device.
//
//     NEEDS_VULKAN();
//     for (const uint32_t vendor : both_modes) {
//         const TestGpu gpu({.vendor = vendor});
#pragma once
#include <gtest/gtest.h>

#include "engine/vulkan/context.h"
#include "stand_ins/vulkan.h"

// The emulated phone has no driver: that for its processor doesn't run in the emulator.
#ifdef __x86_64__
constexpr bool has_vulkan = true;
#else
constexpr bool has_vulkan = false;
#endif
#define NEEDS_VULKAN() \
    if (!has_vulkan) GTEST_SKIP() << "no Vulkan driver for this processor"

constexpr uint32_t with_images = 0, with_buffers = 0x13B5;            // vendors
constexpr uint32_t both_modes[] = {with_images, with_buffers};
inline std::string mode_name(const testing::TestParamInfo<uint32_t>& vendor) {
    return vendor.param == with_buffers ? "buffers" : "images";
}

// What Vulkan promises and no more, as on an Arm GPU.
constexpr VulkanStandIn::Settings humble_phone = {.vendor = with_buffers,
                                                  .max_invocations = 128,
                                                  .max_group_size = {128, 128, 64},
                                                  .max_storage_buffers = 4,
                                                  .lacks_timestamps = true,
                                                  .has_stale_cache = true};

class TestGpu {
public:
    explicit TestGpu(const VulkanStandIn::Settings& settings = {})
        : trace(__FILE__, __LINE__, settings.vendor == with_buffers ? "with buffers" : "with images") {
        vulkan_stand_in.settings = settings;
    }
    ~TestGpu() {
        EXPECT_EQ(vulkan_stand_in.errors.exchange(0), 0) << "errors of the validation layer";
        EXPECT_EQ(vulkan_stand_in.objects.exchange(0), 0) << "objects left on the device";
        vulkan_stand_in.settings = {};
        vulkan_stand_in.failing_call = 0;
    }

private:
    testing::ScopedTrace trace;
};

// For many small nets in a row: opening the device takes longer than they do.
class OpenTestGpu : TestGpu {
public:
    explicit OpenTestGpu(const VulkanStandIn::Settings& settings) : TestGpu(settings) { tarn_vk_net_attach(&holder); }
    explicit OpenTestGpu(uint32_t vendor, bool is_dry = false)
        : OpenTestGpu(VulkanStandIn::Settings{.vendor = vendor, .is_dry = is_dry}) {}
    ~OpenTestGpu() { tarn_vk_net_detach(&holder); }

private:
    TarnNet holder = {};
};

// A suite whose tests run once in each mode.
class InBothModes : public testing::TestWithParam<uint32_t> {
    void SetUp() override { NEEDS_VULKAN(); }
    OpenTestGpu gpu{GetParam()};
};
#define SUITE_IN_BOTH_MODES(name) \
    struct name : InBothModes {}; \
    INSTANTIATE_TEST_SUITE_P(, name, testing::ValuesIn(both_modes), mode_name)
