#include "ai/npu_client.h"

#include <gtest/gtest.h>

#include <cstring>
#include <fstream>
#include <random>

#include "ai/denoise_network.h"
#include "platform/memory.h"
#include "support/property.h"

namespace {
constexpr int height = 20, width = 36;
constexpr size_t words = 4 * height * width;

std::string small_network(uint32_t mark = own_mark) {
    const std::vector<std::byte> bytes = denoise_network(height, width, 1, mark);
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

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

// Releases the handle.
std::vector<int16_t> result_of(NPU_handle* handle) {
    Tensors tensors;
    EXPECT_EQ(mcMorlinetMTK_NPURun(handle, 1, &tensors.param), 0);
    EXPECT_EQ(mcMorlinetMTK_NPURelease(1, handle), 0);
    EXPECT_NE(tensors.out, tensors.in);
    return tensors.out;
}
}

TEST(NpuClient, TakesANetworkBareInItsContainerOrFromAFile) {
    const Property no_orders("neuron_orders", "");
    const std::string network = small_network();
    const std::vector<int16_t> expected = result_of(create(network));
    EXPECT_EQ(result_of(create(wrapped(network, 216, uint32_t(network.size())))), expected);

    const std::string file = testing::TempDir() + "npu_network";
    std::ofstream(file, std::ios::binary) << network;
    NPU_handle* from_file;
    EXPECT_EQ(NPU_Init(&from_file, file.c_str(), nullptr, 0), 0);
    EXPECT_EQ(result_of(from_file), expected);
    EXPECT_EQ(NPU_Init(&from_file, "/nowhere/network", nullptr, 0), 1);
    EXPECT_EQ(from_file, nullptr);
}

// alone.cmake runs this one once more.
TEST(NpuClient, TheMarkChoosesTheRuntime) {
    const Property no_orders("neuron_orders", "");
    NPU_handle* const own = create(small_network());
    ASSERT_TRUE(own);
    EXPECT_FALSE(bool(own->library));
    const std::vector<int16_t> expected = result_of(own);

    NPU_handle* const loaded = create(small_network(stand_in_mark));
    if (std::getenv("without_loaded_runtime")) {
        EXPECT_FALSE(loaded);
        return;
    }
    ASSERT_TRUE(loaded);
    EXPECT_TRUE(bool(loaded->library));
    EXPECT_EQ(result_of(loaded), expected);
}

TEST(NpuClient, RefusesDamagedNetworks) {
    const std::string network = small_network();
    const auto size = uint32_t(network.size());
    const auto spoilt = [&](size_t at) { return std::string(network).replace(at, 4, "\x7f\x7f\x7f\x7f"); };
    constexpr size_t graph_size = 12, graph = 16;   // where they lie
    const std::string damaged[] = {
        wrapped(network, 216, size + 1), wrapped(network, 217, size), wrapped(network, 0xffffffff, 2),
        wrapped(network, 216, size - 4), wrapped(network, 0, size), "NorNPU", "",
        network.substr(1), network.substr(0, size - 1), network.substr(0, 6), spoilt(0), spoilt(graph_size),
        spoilt(graph + offsetof(TarnNet, model_id)), spoilt(graph + offsetof(TarnNet, backend)),
        spoilt(graph + offsetof(TarnNet, layers))};
    const int held = host::blocks_held();
    for (const auto& bytes : damaged) EXPECT_EQ(create(bytes), nullptr) << &bytes - damaged;
    EXPECT_EQ(host::blocks_held(), held);
}

TEST(NpuClient, ChecksWhatTheRuntimeIsToReadAndWrite) {
    NPU_handle* const handle = create(small_network());
    Tensors tensors;
    const auto run = [&](auto&& change) {
        NpuRunParam param = tensors.param;
        change(param);
        return mcMorlinetMTK_NPURun(handle, 1, &param);
    };
    EXPECT_EQ(run([](auto&) {}), 0);
    EXPECT_EQ(run([](auto& p) { p.inputs[0].dimensions[1] -= 1; }), -1);
    EXPECT_EQ(run([](auto& p) { p.outputs[0].dimensions[2] -= 1; }), -1);
    EXPECT_EQ(run([](auto& p) { p.inputs[0].dimensions[2] += 1; }), -1);
    EXPECT_EQ(run([](auto& p) { p.outputs[0].dimensions[1] += 1; }), -1);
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
            handle = create(small_network());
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
    NPU_handle* const copying = create(small_network());
    Tensors tensors;
    std::vector<float> out(words * 2);   // the runtime's bytes, one element each
    tensors.param.outputs[0] = {npu_float_from_8_bit, {8, height, width}, out.data()};
    copying->dequantisation[0] = {1, 100, 0.5f};
    ASSERT_EQ(mcMorlinetMTK_NPURun(copying, 1, &tensors.param), 0);
    const auto* const bytes = reinterpret_cast<const uint8_t*>(tensors.in.data());
    for (size_t i = 0; i < out.size(); ++i) ASSERT_EQ(out[i], 0.5f * float(bytes[i] - 100)) << i;
    mcMorlinetMTK_NPURelease(1, copying);
}
