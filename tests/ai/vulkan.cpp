// The library's own networks on Vulkan, against the CPU.
#include <cmath>

#include "ai/denoise_network.h"
#include "ai/portrait/network.h"
#include "ops/open_net.h"
#include "support/test_gpu.h"

namespace {
// Planes of level(c, y, x).
template <class Level> std::vector<float> planes(int channels, int side, Level level) {
    // Planes lie one after another, row by row, so the index splits into c, y and x. With side
    // 320, i = 102721 gives c = 1, y = 1 and x = 1.
    std::vector<float> all;
    for (int i = 0; i < channels * side * side; ++i) all.push_back(level(i / side / side, i / side % side, i % side));
    return all;
}
}

TEST(NetworksOnVulkan, ThePortraitScoresAgree) {
    NEEDS_VULKAN();
    constexpr int side = 320;
    // The cast wraps at 256, so x = 300 gives 44 and each plane has sharp edges as well as ramps.
    const std::vector<float> picture =
        planes(3, side, [](int c, int y, int x) { return uint8_t(c == 0 ? x : c == 1 ? y : x * y >> 6) / 255.0f; });
    const std::vector<float> wanted = OpenNet(portrait_model({side}, Backend::cpu)).run({picture});
    for (const uint32_t vendor : both_modes) {
        const TestGpu gpu({.vendor = vendor});
        const std::vector<float> scores = OpenNet(portrait_model({side}, Backend::vulkan)).run({picture});
        ASSERT_EQ(scores.size(), 2u * side * side);
        for (size_t i = 0; i < scores.size(); ++i) ASSERT_NEAR(scores[i], wanted[i], 0.05) << i;
    }
}

TEST(NetworksOnVulkan, ADenoisedTileAgrees) {
    NEEDS_VULKAN();
    constexpr int side = 272;
    constexpr double white = 16383;
    // The networks' values are compared as linear codes up to 16383. Without the clamp a level
    // slightly below 0 would give NaN.
    const auto code = [](float level) { return white * std::pow(std::max(level, 0.0f), 2.2); };      // linear again
    // The unsigned factor makes the sum wrap instead of overflowing an int: at x = 271, x * x *
    // 104729 is beyond 32 bits. The remainder adds between 0 and 0.1 of noise.
    const std::vector<float> tile = planes(4, side, [](int c, int y, int x) {
        const float scene = 0.1f + 0.5f * x / side + (x / 20 + y / 30) % 2 * 0.3f;
        return scene + float((c * 31 + y * 7919 + x * x * 104729u) % 101) / 1000;
    });
    const std::vector<float> wanted = OpenNet(denoise_model(DataType::f32, Backend::cpu, side, side)).run({tile});
    for (const uint32_t vendor : both_modes) {
        const TestGpu gpu({.vendor = vendor});
        // The reference runs in f32 and this one in f16, so the limits below also have to cover
        // the rounding of half floats.
        OpenNet halves(denoise_model(DataType::f16, Backend::vulkan, side, side));
        const std::vector<float> result = halves.run({tile});
        ASSERT_EQ(result.size(), tile.size());
        double squares = 0, worst = 0;
        for (size_t i = 0; i < result.size(); ++i) {
            const double error = code(result[i]) - code(wanted[i]);
            squares += error * error;
            worst = std::max(worst, std::abs(error));
        }
        // 68 dB below white is an RMS error of about 6.5 codes.
        EXPECT_GE(10 * std::log10(white * white * double(result.size()) / squares), 68);     // dB
        EXPECT_LE(worst, 80);
    }
}
