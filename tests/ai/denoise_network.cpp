#include "ai/denoise_network.h"

#include <cmath>

#include "ai/npu_client.h"
#include "ops/convolution/convolution.h"
#include "ops/open_net.h"

TEST(DenoiseNetwork, TheEngineAgreesWithTheNeuralUnit) {
    constexpr int height = 30, width = 43, cells = height * width;
    const Network network = denoise_network(height, width);

    NetBuilder b;
    Tensor x = b.input({1, network.layers[0].in, height, width});
    int pad = int(network.layers.size());
    for (const ::Convolution& layer : network.layers) {
        x = conv(b, x, {.kernel = 3, .pad = pad, .border = BorderMode::replicate,
                       .act = layer.relu ? Act::relu : Act::none}, layer.weights, layer.bias);
        pad = 0;
    }
    b.output(x);
    OpenNet engine(b.finish(Backend::cpu));

    const std::string bytes = to_bytes(network);
    const NpuModelArray model = {int32_t(bytes.size()), bytes.data()};
    NPU_handle* const unit = mcMorlinetMTK_NPUCreateFromArray(1, &model);
    ASSERT_TRUE(unit);
    std::vector<int16_t> in(4 * cells), out(in.size());
    std::vector<float> planes(in.size());
    for (int i = 0; i < cells; ++i)
        for (int c = 0; c < 4; ++c) {
            const double noise = ((i * 4 + c) * 7919 % 1000 - 500) / 20000.0;
            in[size_t(4 * i + c)] = int16_t(32767 * (0.5 + 0.4 * std::sin(i % width / 5.0 + c) + noise));
            planes[size_t(c * cells + i)] = float(in[size_t(4 * i + c)]) / 32767;
        }
    NpuRunParam run = {.inputNum = 1, .outputNum = 1, .inputs = {}, .outputs = {}};
    run.inputs[0] = {npu_16_bit, {4, height, width}, in.data()};
    run.outputs[0] = {npu_16_bit, {4, height, width}, out.data()};
    ASSERT_EQ(mcMorlinetMTK_NPURun(unit, 1, &run), 0);
    mcMorlinetMTK_NPURelease(1, unit);

    const std::vector<float> result = engine.run({planes});
    ASSERT_EQ(result.size(), out.size());
    for (int i = 0; i < cells; ++i)
        for (int c = 0; c < 4; ++c) ASSERT_NEAR(out[size_t(4 * i + c)], 32767 * result[size_t(c * cells + i)], 0.6) << i << ' ' << c;
}
