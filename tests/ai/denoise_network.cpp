#include "ai/denoise_network.h"

#include "ops/open_net.h"

TEST(DenoiseNetwork, TheEngineGivesTheNumbersOfTheTraining) {
    constexpr int rows = 8, columns = 12;
    constexpr double expected[4 * rows * columns] = {
#include "ai/denoise_network_expected.inc"
    };
    std::vector<float> planes(std::size(expected));
    for (size_t i = 0; i < planes.size(); ++i) planes[i] = 0.2f + float(i % columns) / 40 + float(i * 7919 % 101) / 500;

    for (const float scale : {1.0f, 0.5f}) {
        OpenNet net(denoise_model(ops::DataType::f32, ops::Backend::cpu, rows, columns, scale));
        const std::vector<float> result = net.run({planes});
        ASSERT_EQ(result.size(), planes.size());
        for (size_t i = 0; i < result.size(); ++i) ASSERT_NEAR(result[i], scale * expected[i], 1e-4) << i;
    }
}
