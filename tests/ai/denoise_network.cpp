#include "ai/denoise_network.h"

#include "ops/open_net.h"
#include "support/opencl.h"

namespace {
void expect_the_numbers_of_the_training(DataType type, Backend backend, float scale, double tolerance) {
    constexpr int rows = 8, columns = 12;
    constexpr double expected[4 * rows * columns] = {
#include "ai/denoise_network_expected.inc"
    };
    std::vector<float> planes(std::size(expected));
    for (size_t i = 0; i < planes.size(); ++i) planes[i] = 0.2f + float(i % columns) / 40 + float(i * 7919 % 101) / 500;

    OpenNet net(denoise_model(type, backend, rows, columns, scale));
    const std::vector<float> result = net.run({planes});
    ASSERT_EQ(result.size(), planes.size());
    for (size_t i = 0; i < result.size(); ++i) ASSERT_NEAR(result[i], scale * expected[i], tolerance) << i;
}
}

TEST(DenoiseNetwork, TheEngineGivesTheNumbersOfTheTraining) {
    for (const float scale : {1.0f, 0.5f}) expect_the_numbers_of_the_training(DataType::f32, Backend::cpu, scale, 1e-4);
}

TEST(DenoiseNetwork, SoItDoesOnOpenClInHalves) {
    NEEDS_OPENCL();
    expect_the_numbers_of_the_training(DataType::f16, Backend::opencl, 1, 2e-3);
}
