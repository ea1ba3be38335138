// The Vulkan runtime by itself, with the shader of twice.comp.
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <numeric>
#include <utility>

#include "engine/engine.h"
#include "engine/vulkan/context.h"
#include "engine/vulkan/dump.h"
#include "engine/vulkan/pipeline_cache.h"
#include "engine/vulkan/staging.h"
#include "engine/vulkan/timing.h"
#include "engine/vulkan/transfer.h"
#include "engine/vulkan/tuner.h"
#include "engine/vulkan/upload.h"
#include "support/test_gpu.h"

namespace {
using enum TarnDataType;

// A net that is attached for as long as this lives. The members are initialised in the order
// written, so the index is asked for after the attach. The net is known by its address, so an
// Attached has to stay where it is.
struct Attached {
    TarnNet net = {};
    int status = tarn_vk_net_attach(&net);
    uint32_t record = tarn_vk_net_index(&net);
    ~Attached() { tarn_vk_net_detach(&net); }
};

template <class T> std::vector<T> counting(size_t count) {
    std::vector<T> values(count);
    std::iota(values.begin(), values.end(), T{1});
    return values;
}
// Only a view: the vector has to outlive the span.
template <class T> std::span<const std::byte> bytes_of(const std::vector<T>& values) {
    return std::as_bytes(std::span(values));
}

// All of an object, in the device's order.
template <class T> std::vector<T> contents(TarnVkMemory* memory, size_t count) {
    // Goes through record 1, so a net must hold that record. A buffer is copied by its own size,
    // not by count, so count must cover all of it.
    const OwnedVkMemory staging(tarn_vk_buffer_create(uint32_t(count * sizeof(T)), u8));
    tarn_vk_net_transfer_begin(1);
    if (memory->is_image()) tarn_vk_cmd_copy_image_to_buffer(staging.get(), memory, memory->extent, 1);
    else tarn_vk_cmd_copy_buffer(staging.get(), memory, memory->size, 1);
    // The wait comes before the mapping, or the copy might not have landed. The values are then
    // copied out, as the staging buffer ends with this call.
    EXPECT_EQ(tarn_vk_net_transfer_submit_wait(1), VK_SUCCESS);
    const T* const values = static_cast<const T*>(tarn_vk_memory_map(staging.get()));
    return {values, values + count};
}

// 2 × 5 × 2 × 3 counting floats, and room for their doubles.
struct Twice {
    const std::vector<float> values = counting<float>(60);
    // Declared after values, whose bytes it uploads. The 16 is two batches of 5 channels, each
    // padded to 8, and makes the 4 slices that words ends with.
    const OwnedVkMemory in{tarn_vk_upload_tensor({bytes_of(values), 3, 2, 1, 5, 2}, 1)},
        out{tarn_vk_tensor_memory_create(3, {3, 2, 16}, f32)};
    const std::vector<uint32_t> words = {3, 2, 4};
    // The shader's constant is passed as bits: 0.5f is what it adds to each doubled value.
    const TarnVkPipelinePlan plan = {
        "twice_w1h1", {std::bit_cast<uint32_t>(0.5f)}, {in.get(), out.get()}, 3, {2, 2, 1}};
    Twice() {
        tarn_vk_memory_set_usage(in.get(), TarnVkUsage(5));
        tarn_vk_memory_set_usage(out.get(), TarnVkUsage::written);
    }
};

// The numbers in the one file that `dump` writes.
template <class Dump> std::vector<float> dumped(const std::string& name, Dump dump) {
    namespace fs = std::filesystem;
    // The process id keeps test runs side by side out of each other's folder.
    const fs::path before = fs::current_path(), folder = testing::TempDir() + "dumps" + std::to_string(getpid());
    fs::create_directories(folder / "vulkan_dump");
    // The dump writes below the current directory, which belongs to the whole process, so it's set
    // back as soon as the dump is done.
    fs::current_path(folder);
    dump();
    fs::current_path(before);
    std::vector<float> values;
    for (const fs::directory_entry& entry : fs::directory_iterator(folder / "vulkan_dump")) {
        EXPECT_TRUE(entry.path().string().ends_with("_" + name + ".txt")) << entry.path();
        std::ifstream file(entry.path());
        values.assign(std::istream_iterator<float>(file), {});
    }
    // Leaves nothing for the next call, which would otherwise find a file with another name.
    fs::remove_all(folder);
    return values;
}
}

TEST(VulkanContext, LivesFromTheFirstAttachToTheLastDetach) {
    const TestGpu gpu;
    const TarnNet stranger = {};
    if (!has_vulkan) {
        EXPECT_EQ(tarn_vk_net_attach(&stranger), -1);
        return;
    }
    const Attached first;
    ASSERT_EQ(first.status, 0);
    EXPECT_TRUE(tarn_vk_uses_images());
    EXPECT_EQ(first.record, 1u);
    for (int turn = 0; turn < 2; ++turn) {                // the second time, in the records of the first
        const Attached more[20];
        // Record 1 is taken, so twenty more get 2 to 21. Records that weren't given back would
        // make it 41 in the second turn.
        EXPECT_EQ(more[19].record, 21u);
    }
    EXPECT_EQ(tarn_vk_net_index(&stranger), vk_not_attached);
    tarn_vk_net_detach(&stranger);
    // Attaching again gives the same record and is counted: after one detach the net still has it.
    ASSERT_EQ(tarn_vk_net_attach(&first.net), 0);
    EXPECT_EQ(tarn_vk_net_index(&first.net), 1u);
    tarn_vk_net_detach(&first.net);
    EXPECT_EQ(tarn_vk_net_index(&first.net), 1u);
    EXPECT_GT(vulkan_stand_in.objects, 0);
}

TEST(VulkanContext, ChoosesTheDeviceByItsType) {
    NEEDS_VULKAN();
    const TestGpu gpu({.vendor = with_buffers});
    for (const auto& [type, status] : {std::pair{-1, 0}, {0, 0}, {VK_PHYSICAL_DEVICE_TYPE_CPU, 0}, {3, 2}}) {
        TarnNetConfig config = {};
        config.device_type = type;
        TarnNet net = {};
        net.flags = has_extension;
        net.options = &config;
        ASSERT_EQ(tarn_vk_net_attach(&net), status) << type;
        // After a failed attach there's no context to ask, so only the successful rows are
        // checked.
        EXPECT_TRUE(status || !tarn_vk_uses_images());
        tarn_vk_net_detach(&net);
    }
}

TEST(VulkanMemory, StagingHasRoomForWholeBlocksAndWords) {
    NEEDS_VULKAN();
    const TestGpu gpu;
    const Attached net;
    const std::vector<float> values = counting<float>(24);
    const OwnedVkMemory staging(tarn_vk_buffer_create(32, f32));
    ASSERT_TRUE(tarn_vk_memory_write(staging.get(), values.data(), {2, 2, 3, 2}, f32));
    // Each batch is padded from 3 channels to 4, so the second starts at 2 * 2 * 4 = 16, with
    // value 13.
    EXPECT_EQ(contents<float>(staging.get(), 32)[16], 13);
    // Only 12 values, but three batches of one channel take 3 * 2 * 2 * 4 = 48 floats, and the
    // staging has 32.
    EXPECT_FALSE(tarn_vk_memory_write(staging.get(), values.data(), {2, 2, 1, 3}, f32));

    std::vector<float> read(4);
    ASSERT_TRUE(tarn_vk_memory_read(staging.get(), read.data(), {2, 2, 1}, f32));
    EXPECT_EQ(read, (std::vector<float>{1, 2, 5, 6}));

    const OwnedVkMemory image(tarn_vk_tensor_memory_create(3, {2, 1, 5}, f32));
    for (TarnVkMemory* memory : {staging.get(), image.get()}) {
        read.assign(10, 0);
        ASSERT_TRUE(tarn_vk_memory_pack_c4(memory, values.data(), {2, 1, 5}, 1));
        // Value 10 is channel 4 at x = 1: 8 lanes for the first slice, then 4 for x = 0.
        EXPECT_EQ(contents<float>(memory, 32)[12], 10);
        ASSERT_TRUE(tarn_vk_memory_unpack_c4(read.data(), memory, {2, 1, 5}, 1));
        EXPECT_EQ(read, counting<float>(10));
    }
}

TEST(VulkanMemory, ConstantsArriveInTheDevicesOrder) {
    NEEDS_VULKAN();
    const std::vector<uint16_t> values = counting<uint16_t>(2048);
    const auto constant = [&](uint32_t n, uint32_t c, uint32_t h, uint32_t w, uint32_t layout, uint32_t d = 1) {
        return TarnVkConstant{bytes_of(values), w, h, d, c, n, i16, TarnLayout(layout)};
    };
    // In the first case the lanes of a texel run along n: 1, 3, 5, 7 at x = 0 and 2, 4, 6, 8 at x
    // = 1, and the fifth n needs a second slice, filled up with 0. In the second case they run
    // along c, with one slice for each pair of n and d.
    const struct {
        TarnVkConstant constant;
        int group;
        TarnVkSize texels;
        std::vector<uint16_t> lanes = {};                 // none: as they came
    } cases[] = {
        {constant(5, 1, 1, 2, 0), 1, {2, 1, 2}, {1, 3, 5, 7, 2, 4, 6, 8, 9, 0, 0, 0, 10, 0, 0, 0}},
        {constant(2, 3, 1, 1, 0, 2), 1, {1, 1, 4}, {1, 3, 5, 0, 2, 4, 6, 0, 7, 9, 11, 0, 8, 10, 12, 0}},
        {constant(5, 1, 1, 1, 2), 1, {1, 1, 2}, {1, 2, 3, 4, 5, 0, 0, 0}},
        {constant(5, 3, 2, 3, 1), 1, {4, 2, 6}},
        {constant(5, 3, 2, 3, 15), 2, {3, 2, 6}},
        {constant(5, 3, 2, 3, 20, 2), 1, {4, 2, 12}},
        {constant(5, 17, 2, 3, 3), 1, {20, 12, 1}},       // too wide for three dimensions
    };
    for (const uint32_t vendor : both_modes) {
        const TestGpu gpu({.vendor = vendor, .max_image_dim3d = 16});
        const Attached net;
        for (auto c : cases) {
            const OwnedVkMemory memory(tarn_vk_tensor_upload(c.constant, c.group, 1));
            ASSERT_TRUE(memory);
            const size_t lanes = 4 * c.texels.volume();
            ASSERT_TRUE(memory->is_image() ? memory->extent == c.texels : memory->size == 2 * lanes) << lanes;
            EXPECT_EQ(contents<uint16_t>(memory.get(), lanes), c.lanes.empty() ? counting<uint16_t>(lanes) : c.lanes);
            // One byte less than the upload needs, and it must be refused.
            c.constant.data = c.constant.data.first(tarn_vk_upload_size(c.constant, c.group) - 1);
            EXPECT_FALSE(tarn_vk_tensor_upload(c.constant, c.group, 1));
        }
        EXPECT_FALSE(tarn_vk_tensor_upload(constant(1, 1, 1, 1, 4), 1, 1));
        // 17 is over the limit of 16 for a 3D image, which doesn't apply to a buffer.
        EXPECT_EQ(!OwnedVkMemory(tarn_vk_tensor_memory_create(3, {17, 1, 1}, f32)), vendor == with_images);

        // 3 taps × 8 × 8 bytes, with both fives padded to 8, are 192 bytes, or 96 of these
        // numbers.
        const OwnedVkMemory cells(tarn_vk_tensor_upload({bytes_of(values), 3, 1, 1, 5, 5, u8, vk_tap_major}, 1, 1));
        EXPECT_EQ(contents<uint16_t>(cells.get(), 96), counting<uint16_t>(96));
    }
}

TEST(VulkanMemory, TransformedWeightsArrive) {
    NEEDS_VULKAN();
    // 5 and 6 are both padded to 8, and 1024 values are 16 for each of the 8 × 8 lanes. They're in
    // the device's order already and must arrive unchanged.
    const std::vector<float> values = counting<float>(4 * 128 * 2);
    for (const uint32_t vendor : both_modes) {
        const TestGpu gpu({.vendor = vendor});
        const Attached net;
        const OwnedVkMemory memory(tarn_vk_tensor_create_from_host({.data = bytes_of(values), .c = 5, .n = 6}, 1));
        EXPECT_EQ(contents<float>(memory.get(), values.size()), values);
    }
}

TEST(VulkanDispatch, IsTimedAndItsResultDumped) {
    NEEDS_VULKAN();
    for (const uint32_t vendor : both_modes) {
        const TestGpu gpu({.vendor = vendor});
        const Attached net;
        const Twice twice;
        EXPECT_FALSE(tarn_vk_pipeline_create(twice.plan, {3, 2, 4}, u8, 1));
        TarnVkPipeline* const pipeline = tarn_vk_pipeline_create(twice.plan, {3, 2, 4}, f32, 1);
        ASSERT_TRUE(pipeline);
        // The name comes before the recording, and the report files the times under it. The wait
        // in between lets the GPU finish writing them.
        tarn_vk_pipeline_time_as(pipeline, "twice");
        tarn_vk_net_cmd_begin(1);
        for (int turn = 0; turn < 2; ++turn) tarn_vk_dispatch(pipeline, twice.words);     // one write after another
        tarn_vk_net_cmd_end(1);
        ASSERT_EQ(tarn_vk_net_submit_wait(1), VK_SUCCESS);
        tarn_vk_kernel_time_report(pipeline, false);
        EXPECT_TRUE(tarn_vk_kernel_times().by_name.contains("twice"));
        // A null pipeline with true ends the round and empties the table, so the next mode starts
        // anew.
        tarn_vk_kernel_time_report(nullptr, true);
        EXPECT_TRUE(tarn_vk_kernel_times().by_name.empty());

        std::vector<float> doubles = twice.values;
        for (float& value : doubles) value = 2 * value + 0.5f;
        EXPECT_EQ(dumped("out", [&] { tarn_vk_dump_memory(twice.out.get(), {3, 2, 1, 5, 2}, f32, "out"); }), doubles);
        tarn_vk_cmd_record_reset_queries(&tarn_vk_net_record(1).commands, tarn_vk_context().device.handle);
        EXPECT_LT(tarn_vk_dispatch_timed(pipeline, twice.words), 0);
        tarn_vk_pipeline_destroy(pipeline);

        // Comes out as (step - 100) * 0.5: 1000 gives 450 and 7 gives -46.5.
        const std::vector<uint16_t> steps = {300, 1000, 0, 7};
        const OwnedVkMemory whole(tarn_vk_upload_tensor({bytes_of(steps), 1, 1, 2, 2, 1, i16}, 1));
        EXPECT_EQ(dumped("q", [&] { tarn_vk_dump_memory_quant(whole.get(), {1, 1, 2, 2}, i16, 0.5, 100, "q"); }),
                  (std::vector<float>{100, 450, -50, -46.5}));
    }
}

TEST(VulkanDispatch, IsNotTimedWhereTheDeviceHasNoTimestamps) {
    NEEDS_VULKAN();
    const TestGpu gpu({.lacks_timestamps = true});
    const Attached net;
    // Having no timestamps mustn't stop the attach or the work: the first value still becomes 2 *
    // 1 + 0.5.
    ASSERT_EQ(net.status, 0);
    const Twice twice;
    TarnVkPipeline* const pipeline = tarn_vk_pipeline_create(twice.plan, {3, 2, 4}, f32, 1);
    tarn_vk_pipeline_time_as(pipeline, "twice");
    tarn_vk_net_cmd_begin(1);
    tarn_vk_dispatch(pipeline, twice.words);
    tarn_vk_net_cmd_end(1);
    EXPECT_EQ(tarn_vk_net_submit_wait(1), VK_SUCCESS);
    tarn_vk_kernel_time_report(pipeline, false);
    EXPECT_TRUE(tarn_vk_kernel_times().by_name.empty());
    EXPECT_LT(tarn_vk_dispatch_timed(pipeline, twice.words), 0);
    EXPECT_EQ(contents<float>(twice.out.get(), 96)[0], 2.5f);
    tarn_vk_pipeline_destroy(pipeline);
}

TEST(VulkanTuner, TriesEveryLocalSizeOnceAndRemembers) {
    NEEDS_VULKAN();
    // Static because the callback below has no captures and can reach it only so.
    static std::vector<TarnVkSize> tried;
    const TestGpu gpu({.max_invocations = 8, .max_group_size = {4, 4, 1},
                       .on_pipeline = [](const uint32_t* local) { tried.push_back({local[0], local[1], local[2]}); }});
    const Attached net;
    const Twice twice;
    const char *const names[] = {"missing", "twice_w2w4"}, *const missing[] = {"missing"};
    const int objects = vulkan_stand_in.objects;
    testing::internal::CaptureStdout();
    const TarnVkTuning best = tarn_vk_tune_local_size(names, twice.plan, twice.words, {100, 2, 4}, f32);
    // Powers of two up to 4 in x and y make nine pairs, and 4 × 4 is over the 8 invocations. The
    // exchange empties the list, so that the next check sees only later pipelines.
    EXPECT_EQ(std::exchange(tried, {}), (std::vector<TarnVkSize>{{1, 1, 1}, {1, 2, 1}, {1, 4, 1}, {2, 1, 1},
                                                                 {2, 2, 1}, {2, 4, 1}, {4, 1, 1}, {4, 2, 1}}));
    EXPECT_EQ(vulkan_stand_in.objects, objects + 4);      // the shader, and the pipeline of the best with two layouts
    // The first name has no shader and is passed over.
    EXPECT_EQ(best.chosen, 1);
    // 13 is 100 / 8 rounded up; y and z stay. The local size isn't compared, since it depends on
    // the times measured.
    EXPECT_EQ(best.global, (TarnVkSize{13, 2, 4}));
    EXPECT_EQ(tarn_vk_tune_local_size(names, twice.plan, twice.words, {100, 2, 4}, f32).global, best.global);
    EXPECT_TRUE(tried.empty());                           // timed again, not compiled again
    EXPECT_EQ(tarn_vk_tune_local_size(missing, twice.plan, twice.words, {1, 1, 1}, f32).chosen, -1);
    const std::string told = testing::internal::GetCapturedStdout();
    EXPECT_TRUE(told.starts_with("need_tune 1, group_count_xyz 100, 2, 4\ntwice_w2w4 ")) << told;
    EXPECT_NE(told.find("need_tune 0, group_count_xyz 13, 2, 4\n"), told.npos) << told;
}

TEST(VulkanPipelineCache, ServesPipelinesAndComesBackAsBytes) {
    NEEDS_VULKAN();
    const TestGpu gpu;
    const Attached net;
    const VkDevice device = tarn_vk_context().device.handle;
    VkPipelineCache cache = tarn_vk_context().pipeline_cache, copy;
    const Twice twice;
    TarnVkPipeline* const pipeline = tarn_vk_pipeline_create(twice.plan, {3, 2, 4}, f32, 1);
    EXPECT_TRUE(pipeline && pipeline->cache == cache);
    tarn_vk_pipeline_destroy(pipeline);
    std::vector<std::byte> data;
    ASSERT_EQ(tarn_vk_pipeline_cache_data(device, cache, data), VK_SUCCESS);
    ASSERT_GE(data.size(), sizeof(VkPipelineCacheHeaderVersionOne));
    EXPECT_EQ(std::memcmp(&data[offsetof(VkPipelineCacheHeaderVersionOne, pipelineCacheUUID)],
                          tarn_vk_context().device.pipeline_cache_uuid, VK_UUID_SIZE), 0);
    ASSERT_EQ(tarn_vk_pipeline_cache_create(device, &copy, data), VK_SUCCESS);
    EXPECT_EQ(tarn_vk_pipeline_cache_merge(device, {&copy, 1}, cache), VK_SUCCESS);
    // Only the copy is destroyed here; cache belongs to the context.
    tarn_vk_pipeline_cache_destroy(device, copy);
}

TEST(VulkanPipelineCache, ServesTheNextContextToo) {
    NEEDS_VULKAN();
    const TestGpu gpu;
    // Each turn ends its net and with it the context, so the second context can have data only
    // from the first one's cache.
    for (int turn = 0; turn < 2; ++turn) const Attached net;
    EXPECT_GE(vulkan_stand_in.cache_size, sizeof(VkPipelineCacheHeaderVersionOne));
}
