#include "ai/npu_client.h"

#include <gtest/gtest.h>

#include <cstring>
#include <fstream>
#include <random>

#include "ai/denoise_network.h"
#include "support/property.h"

namespace {
constexpr int height = 20, width = 37;
constexpr size_t words = 4 * height * width;

std::string wrapped(const std::string& network, uint32_t offset, uint32_t size) {
    std::string head(216, '\0');
    std::memcpy(head.data(), "NorNPU", 6);
    std::memcpy(head.data() + 8, &offset, 4);
    std::memcpy(head.data() + 12, &size, 4);
    return head + network;
}

NPU_handle* create(const std::string& bytes) {
    const NpuModelArray model = {int32_t(bytes.size()), bytes.data()};
    return mcMorlinetMTK_NPUCreateFromArray(1, &model);
}

struct Tensors {
    std::vector<int16_t> in = std::vector<int16_t>(words), out = std::vector<int16_t>(words);
    NpuRunParam param = {.inputNum = 1, .outputNum = 1, .inputs = {}, .outputs = {}};
    Tensors() {
        std::mt19937 random(3);
        for (int16_t& v : in) v = int16_t(random() % 32768);
        param.inputs[0] = {npu_16_bit, {4, height, width}, in.data()};
        param.outputs[0] = {npu_16_bit, {4, height, width}, out.data()};
    }
};
}

TEST(NpuClient, WithoutAThresholdTheNetworkReturnsItsInput) {
    const std::string network = to_bytes(denoise_network(height, width, 0));
    const std::string file = testing::TempDir() + "npu_network";
    std::ofstream(file, std::ios::binary) << network;
    NPU_handle* from_file;
    EXPECT_EQ(NPU_Init(&from_file, file.c_str(), nullptr, 0), 0);
    for (NPU_handle* const handle : {create(network), create(wrapped(network, 216, uint32_t(network.size()))), from_file}) {
        ASSERT_TRUE(handle);
        Tensors tensors;
        ASSERT_EQ(mcMorlinetMTK_NPURun(handle, 1, &tensors.param), 0);
        for (size_t i = 0; i < words; ++i) ASSERT_NEAR(tensors.out[i], tensors.in[i], 1) << i;
        EXPECT_EQ(mcMorlinetMTK_NPURelease(1, handle), 0);
    }
    EXPECT_EQ(NPU_Init(&from_file, "/nowhere/network", nullptr, 0), 1);
    EXPECT_EQ(from_file, nullptr);
}

TEST(NpuClient, RefusesDamagedNetworks) {
    const std::string network = to_bytes(denoise_network(height, width));
    const auto size = uint32_t(network.size());
    const std::string damaged[] = {
        wrapped(network, 216, size + 1), wrapped(network, 217, size), wrapped(network, 0xffffffff, 2), wrapped(network, 216, size - 4),
        wrapped(network, 0, size),       network.substr(1), network.substr(0, size - 1), "NorNPU", ""};
    for (const auto& bytes : damaged) EXPECT_EQ(create(bytes), nullptr) << bytes.size();
}

TEST(NpuClient, ChecksWhatTheRuntimeIsToReadAndWrite) {
    NPU_handle* const handle = create(to_bytes(denoise_network(height, width)));
    Tensors tensors;
    const auto run = [&](auto&& change) {
        NpuRunParam param = tensors.param;
        change(param);
        return mcMorlinetMTK_NPURun(handle, 1, &param);
    };
    EXPECT_EQ(run([](auto&) {}), 0);
    EXPECT_EQ(run([](auto& p) { p.inputs[0].dimensions[1] -= 1; }), -1);
    EXPECT_EQ(run([](auto& p) { p.outputs[0].dimensions[2] -= 1; }), -1);
    EXPECT_EQ(run([](auto& p) { p.outputs[0].type = 0; }), -1);        // one byte for each element
    EXPECT_EQ(run([](auto& p) { p.inputs[0].buffer = nullptr; }), -1);
    EXPECT_EQ(run([](auto& p) { p.outputs[0].buffer = nullptr; }), -1);
    EXPECT_EQ(run([](auto& p) { p.inputNum = 7; }), -1);
    EXPECT_EQ(run([](auto& p) { p.outputNum = 7; }), -1);
    EXPECT_EQ(mcMorlinetMTK_NPURun(nullptr, 1, &tensors.param), -1);
    EXPECT_EQ(mcMorlinetMTK_NPURelease(1, nullptr), -1);
    mcMorlinetMTK_NPURelease(1, handle);
}

TEST(NpuClient, BypassFillsTheOutputsThoughThePropertyChanges) {
    for (const char* const mode : {"A", "C"}) {
        NPU_handle* handle;
        {
            const Property bypass("vendor.camera.norvale.apu.bypass", mode);
            handle = create(to_bytes(denoise_network(height, width)));
        }
        ASSERT_TRUE(handle);
        Tensors tensors;
        EXPECT_EQ(mcMorlinetMTK_NPURun(handle, 1, &tensors.param), 0);
        const auto* const bytes = reinterpret_cast<const uint8_t*>(tensors.out.data());
        for (size_t i = 0; i < 2 * words; ++i) ASSERT_EQ(bytes[i], i % 127);
        EXPECT_EQ(mcMorlinetMTK_NPURelease(1, handle), 0);
    }
}

TEST(NpuClient, TurnsQuantisedOutputsIntoFloats) {
    const Property identity("neuron_orders", "identity");
    NPU_handle* const copying = create(to_bytes(denoise_network(height, width)));
    Tensors tensors;
    std::vector<float> out(words * 2);   // the runtime's bytes, one element each
    tensors.param.outputs[0] = {npu_float_from_8_bit, {8, height, width}, out.data()};
    copying->dequantisation[0] = {1, 100, 0.5f};
    ASSERT_EQ(mcMorlinetMTK_NPURun(copying, 1, &tensors.param), 0);
    const auto* const bytes = reinterpret_cast<const uint8_t*>(tensors.in.data());
    for (size_t i = 0; i < out.size(); ++i) ASSERT_EQ(out[i], 0.5f * float(bytes[i] - 100)) << i;
    mcMorlinetMTK_NPURelease(1, copying);
}
