// What the AI denoise needs for the frames of one burst.
#include <algorithm>
#include <random>

#include "ai/denoise_handle.h"
#include "platform/log.h"

namespace {
// A tile of fine grain. Sums of four bytes lie like normal noise; integers make it the same everywhere.
const std::vector<float>& noise_table() {
    // Built once, when a burst first wants grain; the fixed seed gives the same tile in every run
    // of the program.
    static const std::vector<float> table = [] {
        constexpr float deviation = 0.003f, deviation_of_sum = 147.8f;
        std::vector<float> noise(tile_cells);
        std::mt19937 random(544);
        for (float& n : noise) {
            const uint32_t bytes = uint32_t(random());
            const int sum = int((bytes & 255) + (bytes >> 8 & 255) + (bytes >> 16 & 255) + (bytes >> 24));
            // Four bytes average 4 * 127.5 = 510, and their sum deviates by sqrt(4 * (256² − 1) /
            // 12) = 147.8. So the largest sum, 1020, becomes 510 * 0.003 / 147.8, about 0.0104.
            n = float(sum - 510) * (deviation / deviation_of_sum);
        }
        return noise;
    }();
    return table;
}

void make_noise(MemMgrHandle manager, AIDenoiseHandle& handle) {
    Buffer<float>& noise = handle.burst->noise = {manager, tile_cells};
    // Without grain the tile is still there, full of zeros, so Ocl_Init gets a buffer either way.
    if (handle.add_noise) std::ranges::copy(noise_table(), noise.begin());
    else std::ranges::fill(noise, 0.0f);
}

int prepare_gpu(MemMgrHandle manager, AIDenoiseHandle& handle) {
    AIDenoiseHandle::Burst& burst = *handle.burst;
    make_noise(manager, handle);
    // Put into the burst before Ocl_Init runs, so that after a failure AIDenoise_GPUPrePostUninit
    // finds it and calls Ocl_Release.
    burst.ocl = OclParam{.height = burst.grid.height(), .width = burst.grid.width(), .tile_count = burst.grid.count(),
                         .add_noise = handle.add_noise};
    const int status = Ocl_Init(*burst.ocl, handle.gpu_net.net(), burst.noise.data());
    if (status) log_as(ai_denoise_tag, "GPUPre&PostProcess = %d, Init failed!\n", status);
    return status;
}

int prepare_npu(MemMgrHandle manager, AIDenoiseHandle& handle) {
    AIDenoiseHandle::Burst& burst = *handle.burst;
    constexpr int gpu_share = 8, of_all = 15;
    // Rounds down: of 12 tiles the GPU gets 96 / 15 = 6, and of a single tile none, in which case
    // the split buffers aren't made.
    if (handle.work_mode == handle.split) burst.gpu_tiles = gpu_share * burst.grid.count() / of_all;
    if (burst.gpu_tiles > 0) {
        burst.split_input = {manager, 2 * tile_samples};
        burst.split_output = {manager, 2 * tile_samples};
    }
    // Two tiles for each instance, in the input and in the output alike, let its pool work on one
    // while the network has the other. With 4 instances each buffer holds 8 tiles.
    burst.slots.emplace(2 * handle.instance_count * tile_samples);
    burst.image = {manager, burst.grid.samples()};
    make_noise(nullptr, handle);
    return ok;
}
}

AIDenoiseHandle::Burst::Burst(int32_t height, int32_t width)
    : height(height), width(width),
      grid{TileAxis(std::max(height, 2 * tile_side)), TileAxis(std::max(width, 2 * tile_side))} {}

int AIDenoise_InitTiles(MemMgrHandle manager, AIDenoiseHandle& handle, int32_t height, int32_t width) {
    return guarded([&] {
        AIDenoiseHandle::Burst& burst = handle.burst.emplace(height, width);
        // Stays empty for other models, and denoise_on_gpu then leaves out fill_strength.
        if (takes_strength_map(handle.model)) burst.strength = {manager, tile_samples};
        return ok;
    });
}

int AIDenoise_GPUPrePostInit(MemMgrHandle manager, AIDenoiseHandle* handle, const AIDenoiseParam* param) {
    if (!handle) return ok;
    // Lets go of an earlier burst first, so a second call without a release between is fine; the
    // status of that release doesn't count.
    AIDenoise_GPUPrePostUninit(manager, handle, param);
    const int status = guarded([&] {
        // Sides must be even because a cell covers 2 x 2 samples; 65536 is still allowed.
        const auto possible = [](int32_t side) { return side > 0 && side % 2 == 0 && side <= 1 << 16; };
        require(possible(param->height) && possible(param->width), bad_argument);
        const bool on_gpu = handle->work_mode == handle->on_gpu;
        require(on_gpu ? bool(handle->gpu_net.net()) : bool(handle->pool), not_set_up);
        if (const int failure = AIDenoise_InitTiles(manager, *handle, param->height, param->width)) {
            log_as(ai_denoise_tag, "cpu Init fail!\n");
            return failure;
        }
        return on_gpu ? prepare_gpu(manager, *handle) : prepare_npu(manager, *handle);
    });
    if (status) AIDenoise_GPUPrePostUninit(manager, handle, param);
    return status;
}

int AIDenoise_GPUPrePostUninit(MemMgrHandle, AIDenoiseHandle* handle, const AIDenoiseParam*) {
    if (!handle || !handle->burst) return ok;
    // Has to come before the reset, which destroys the OclParam; the reset follows even when the
    // release fails.
    const int status = handle->burst->ocl ? Ocl_Release(*handle->burst->ocl) : ok;
    if (status) log_as(ai_denoise_tag, "GPUPre&PostProcess = %d, UnInit failed!\n", status);
    handle->burst.reset();
    if (handle->instances[0].network) NPU_Rest(*handle->instances[0].network);
    return status;
}
