/*
 * Runs the denoise network through the engine by itself, without frames or tiles. In floats and
 * halves a small made-up input must give the numbers stored from the training; in bytes the
 * network is judged by how much of a known noise it removes.
 */
#include "ai/denoise_network.h"

#include <cmath>
#include <random>

#include "ops/open_net.h"
#include "support/opencl.h"

namespace {
void expect_the_numbers_of_the_training(DataType type, Backend backend, float scale, double tolerance) {
    constexpr int rows = 8, columns = 12;
    constexpr double expected[4 * rows * columns] = {
#include "ai/denoise_network_expected.inc"
    };
    std::vector<float> planes(std::size(expected));
    // A ramp along the rows plus a repeatable scatter, with values from 0.2 to 0.2 + 11/40 +
    // 100/500 = 0.675.
    for (size_t i = 0; i < planes.size(); ++i) planes[i] = 0.2f + float(i % columns) / 40 + float(i * 7919 % 101) / 500;

    OpenNet net(denoise_model(type, backend, rows, columns, scale));
    const std::vector<float> result = net.run({planes});
    ASSERT_EQ(result.size(), planes.size());
    // The input is the same at either scale and the output shrinks with it: 0.6 in the table is
    // 0.3 at scale 0.5.
    for (size_t i = 0; i < result.size(); ++i) ASSERT_NEAR(result[i], scale * expected[i], tolerance) << i;
}
}

TEST(DenoiseNetwork, TheEngineGivesTheNumbersOfTheTraining) {
    for (const float scale : {1.0f, 0.5f}) expect_the_numbers_of_the_training(DataType::f32, Backend::cpu, scale, 1e-4);
}

TEST(DenoiseNetwork, InBytesItStillTakesTheNoiseOut) {
    constexpr int side = 48;
    constexpr float deviation = 12;            // of 255
    std::vector<uint8_t> clean(4 * side * side), noisy(clean.size()), result(clean.size());
    std::mt19937 random(1);
    std::normal_distribution<float> noise(0, deviation);
    for (size_t i = 0; i < clean.size(); ++i) {
        // Both levels are more than six deviations away from 0 and 255, so the cast below has no
        // overflow to fear.
        clean[i] = i % side < side / 2 ? 80 : 140;
        noisy[i] = uint8_t(std::lround(clean[i] + noise(random)));
    }
    const OpenNet opened(denoise_model(DataType::u8, Backend::cpu, side, side));
    Tarn_Net_SetInputData(opened.net, 0, noisy.data());
    Tarn_Net_SetOutputData(opened.net, 0, result.data());
    ASSERT_EQ(Tarn_Net_Forward(opened.net, nullptr), 0);
    double squares = 0;
    for (size_t i = 0; i < clean.size(); ++i) squares += std::pow(result[i] - clean[i], 2);
    // The noise had a mean square of 144; a gain of 8 dB leaves 144 / 6.3, about 23.
    const double gained_db = 10 * std::log10(deviation * deviation * double(clean.size()) / squares);
    RecordProperty("gained_dB", std::to_string(gained_db));
    EXPECT_GT(gained_db, 8);
}

TEST(DenoiseNetwork, SoItDoesOnOpenClInHalves) {
    NEEDS_OPENCL();
    expect_the_numbers_of_the_training(DataType::f16, Backend::opencl, 1, 2e-3);
}
