/*
 * Turns pairs of device timestamps into microseconds, either for one dispatch that is run by
 * itself or for the named kernels of nets, whose times are summed for the whole process. A timing
 * slot stands for two neighbouring queries. Slot 0 belongs to the lone dispatch, so named
 * pipelines count from 1, and 0 in a pipeline means that it has none.
 */
#include "engine/vulkan/timing.h"

#include <mutex>

#include "engine/vulkan/context.h"
#include "engine/vulkan/transfer.h"

namespace {
constexpr float failed = -1, ns_per_us = 1000;

std::mutex times_mutex;                                   // nets on several threads report
TarnVkKernelTimes& times() {
    static TarnVkKernelTimes sums;
    return sums;
}

float time_in_slot(uint32_t record, uint32_t slot) {
    const TarnVkDevice& device = tarn_vk_context().device;
    std::array<uint64_t, 2> ticks;
    // Slot 3 has queries 6 and 7, for the start and the end.
    if (tarn_vk_query_pool_results(device.handle, tarn_vk_net_record(record).commands.queries, 2 * slot, ticks))
        return failed;
    // At 40 ns a tick, 5000 ticks are 200 µs.
    return device.timestamp_period * float(ticks[1] - ticks[0]) / ns_per_us;
}
}

double tarn_vk_dispatch_timed(const TarnVkPipeline* pipeline, std::span<const uint32_t> words) {
    if (!pipeline) return failed;
    const uint32_t record = pipeline->record;
    const VkCommandBuffer commands = tarn_vk_net_record(record).commands.transfer;
    // Changes of layout run first, so that they aren't timed.
    if (tarn_vk_net_transfer_begin(record)) return failed;
    tarn_vk_cmd_prepare_bindings(commands, pipeline);
    if (tarn_vk_net_transfer_submit_wait(record) || tarn_vk_net_transfer_begin(record)) return failed;
    tarn_vk_cmd_timed_dispatch(commands, pipeline, words, 0);
    return tarn_vk_net_transfer_submit_wait(record) ? failed : time_in_slot(record, 0);
}

void tarn_vk_pipeline_time_as(TarnVkPipeline* pipeline, const char* kernel_name) {
    TarnVkCmdRecord& commands = tarn_vk_net_record(pipeline->record).commands;
    if (!pipeline->timing_slot) {
        // Eight queries make four slots, so three pipelines can have one, 1 to 3. One that comes
        // later stays without a name from here, and reports skip it.
        if (commands.timing_slots + 1 >= commands.query_count / 2) return;
        pipeline->timing_slot = ++commands.timing_slots;
    }
    pipeline->kernel_name = kernel_name;
}

void tarn_vk_kernel_time_report(const TarnVkPipeline* pipeline, bool report) {
    const bool named = pipeline && pipeline->kernel_name;
    const float time = named ? time_in_slot(pipeline->record, pipeline->timing_slot) : failed;
    const std::lock_guard lock(times_mutex);
    if (time >= 0) {
        times().by_name[pipeline->kernel_name] += time;
        times().total += time;
    }
    // The sums are cleared after the addition, so the time just added goes too.
    if (report) times() = {};
}

TarnVkKernelTimes tarn_vk_kernel_times() {
    const std::lock_guard lock(times_mutex);
    return times();
}
