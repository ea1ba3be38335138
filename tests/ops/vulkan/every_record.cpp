// What holds for every Vulkan record, tried with the nets of the table of operators on a device that runs nothing.
#include <set>

#include "../open_net.h"
#include "support/test_gpu.h"
#include "table_nets.h"

namespace {
struct Sample {
    std::string name;
    Blobs model;
};

// For each record, the first net whose last inner layer has it.
const std::vector<Sample>& samples() {
    static const std::vector<Sample> all = [] {
        std::vector<Sample> found;
        std::set<uint32_t> records;
        each_net_of_the_table([&](const Net& net, const std::string& name) {
            Blobs model = net.b.finish(Backend::vulkan);
            TarnNet* const graph = reinterpret_cast<TarnNet*>(model.graph.data());
            if (!graph->layers.size) return;
            const uint32_t state = at<TarnLayer>(graph, entries(graph, graph->layers).back())->state;
            if (records.insert(*at<Word>(graph, state)).second) found.push_back({name, std::move(model)});
        });
        return found;
    }();
    return all;
}

// Of the creation, or else of a forward without a caller's buffers.
int status_of(const Blobs& model) {
    const OpenNet opened(model);
    return opened.net ? Tarn_Net_Forward(opened.net, nullptr) : opened.status;
}

// The last inner layer's parameters, its state, and the records of what it writes and of its constants.
std::vector<uint32_t> words_of_last_layer(TarnNet* net) {
    constexpr uint32_t longest_state = 200;               // bytes: only zeros lie further on
    std::vector<uint32_t> places;
    const auto add = [&](uint32_t record, uint32_t from, uint32_t to) {
        for (uint32_t place = from; place + sizeof(Word) <= to; place += sizeof(Word)) places.push_back(record + place);
    };
    const uint32_t offset = entries(net, net->layers).back();
    TarnLayer& layer = *at<TarnLayer>(net, offset);
    add(offset, sizeof(TarnLayer), tarn_op_type(net, offset)->record.size);
    add(layer.state, sizeof(Word), std::min(tarn_kernel_record(net, layer.state)->record.size, longest_state));
    for (TarnIndexList* list : {&layer.outputs, &layer.constants})
        for (const uint32_t tensor : entries(net, *list)) add(tensor, 0, sizeof(TarnTensor));
    return places;
}

class VulkanEveryRecord : public testing::TestWithParam<uint32_t> {
    void SetUp() override { NEEDS_VULKAN(); }
    OpenTestGpu gpu{GetParam(), true};
};
INSTANTIATE_TEST_SUITE_P(, VulkanEveryRecord, testing::ValuesIn(both_modes), mode_name);
}

TEST_P(VulkanEveryRecord, HasNoShaderThatNoTestRuns) {
    const std::string_view elsewhere[] = {                // how their names begin
        "buffer_to_image_i32", "buffer_to_buffer_i32",                    // edges.cpp
        "nv21_to_rgb", "I420_to_rgb", "rgb_to_", "normalize_from_u8",     // moves.cpp
        "convolution_w8h1",                                               // records.cpp
        "conv3d", "pad3d", "innerproduct_2d"};                            // sums.cpp
    each_net_of_the_table([](const Net& net, const std::string& name) {
        EXPECT_EQ(status_of(net.b.finish(Backend::vulkan)), tarn_ok) << name;
    });
    const TarnVkShaderModules& table = tarn_vk_context().modules;
    for (size_t i = 0; i < table.shaders.size(); ++i) {
        const std::string_view name = table.shaders[i].name;
        const bool of_images = name.rfind("_image") + 1 > name.rfind("_buffer") + 1;      // by the later of the two
        if (of_images != tarn_vk_uses_images() || !table.modules[i].empty()) continue;
        EXPECT_TRUE(std::ranges::any_of(elsewhere, [&](auto start) { return name.starts_with(start); })) << name;
    }
}

TEST_P(VulkanEveryRecord, ReportsEveryCallThatFails) {
    for (const auto& [name, model] : samples()) {
        ASSERT_EQ(status_of(model), tarn_ok) << name;     // the context keeps its shaders and stand-ins
        const int objects = vulkan_stand_in.objects;
        for (int good_calls = 0, status = -1; status; ++good_calls) {
            vulkan_stand_in.fail_after(good_calls);
            status = status_of(model);
            ASSERT_EQ(status != tarn_ok, vulkan_stand_in.has_failed()) << name << ", call " << good_calls;
            ASSERT_EQ(vulkan_stand_in.objects, objects) << name << ", call " << good_calls;
        }
        vulkan_stand_in.failing_call = 0;
    }
}

// Any status will do: what counts is that nothing crashes or stays behind, and that the sanitizers see nothing.
TEST_P(VulkanEveryRecord, SurvivesDamageToAnyWord) {
    for (auto [name, model] : samples()) {
        TarnNet* const graph = reinterpret_cast<TarnNet*>(model.graph.data());
        for (const uint32_t place : words_of_last_layer(graph)) {
            Word& word = *at<Word>(graph, place);
            const uint32_t sound = word;
            for (const uint32_t damaged : {sound ? 0 : 1u, sound + 2, uint32_t{INT32_MAX}, 1u << 31}) {
                word = damaged;
                status_of(model);
            }
            word = sound;
        }
        EXPECT_EQ(status_of(model), tarn_ok) << name;
    }
}
