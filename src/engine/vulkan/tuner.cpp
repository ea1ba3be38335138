/*
 * Times candidate shaders with the work groups that the device allows, in powers of two, and
 * returns the fastest pairing. The cache is asked first: a known answer is just run again for a
 * fresh time, while an unknown one starts the full search. Both ways go through the same measuring
 * step, which keeps the best so far. Programs made during a search stay apart from the context's
 * shared ones until the winner's are merged in.
 */
#include "engine/vulkan/tuner.h"

#include <cstdio>

#include "engine/vulkan/context.h"
#include "engine/vulkan/timing.h"

namespace {
constexpr uint32_t first_record = 1, turns_of_a_known_one = 3;

struct Tuned {
    std::vector<uint32_t> constants;
    TarnVkSize outputs, local, global;
};

std::map<std::string, std::vector<Tuned>>& tarn_vk_tune_cache() {
    static std::map<std::string, std::vector<Tuned>> cache;
    return cache;
}
double tuning_total_us;

// Divides the outputs by what one invocation computes. For "convolution_w4h1_push", 100 × 50 × 8
// outputs become 25 × 50 × 8, as "h1" is no marker and counts as 1. A marker is found anywhere in
// the name, so a new shader's name mustn't contain one by chance.
TarnVkSize invocations(std::string_view name, TarnVkSize size) {
    const auto share = [&](std::string_view marker) {
        return name.find(marker) == name.npos ? 1 : uint32_t(marker[1] - '0');
    };
    size = tarn_vk_group_count(size, {share("w2"), share("h2"), share("c2")});
    size = tarn_vk_group_count(size, {share("w4"), share("h4"), share("c4")});
    return tarn_vk_group_count(size, {share("w8"), 1, 1});
}

// The place of the shader is that in this call's list: another call may have had another.
TarnVkTuning recall(std::span<const char* const> candidates, const std::vector<uint32_t>& constants,
                    TarnVkSize outputs) {
    for (size_t i = 0; i < candidates.size(); ++i)
        for (const Tuned& known : tarn_vk_tune_cache()[candidates[i]])
            if (known.constants == constants && known.outputs == outputs)
                return {int32_t(i), known.local, known.global};
    // The default has −1 as its choice, which makes the caller search.
    return {};
}

template <class Visit> void each_local_size(Visit visit) {
    const TarnVkGroupLimits& limits = tarn_vk_context().device.groups;
    // Each loop tests its extent with the inner ones at 1, so it ends where no inner size could
    // fit. Were four invocations in all the only limit, ten sizes would be visited, from 1, 1, 1
    // to 4, 1, 1.
    for (uint32_t x = 1; limits.allow({x, 1, 1}); x *= 2)
        for (uint32_t y = 1; limits.allow({x, y, 1}); y *= 2)
            for (uint32_t z = 1; limits.allow({x, y, z}); z *= 2) visit(TarnVkSize{x, y, z});
}
}

TarnVkTuning tarn_vk_tune_local_size(std::span<const char* const> candidates, TarnVkPipelinePlan plan,
                                     std::span<const uint32_t> words, TarnVkSize outputs, TarnDataType type) {
    TarnVkContext& context = tarn_vk_context();
    const TarnVkTuning known = recall(candidates, plan.constants, outputs);
    const bool need_tune = known.chosen < 0;
    TarnVkTuning best;
    TarnVkPrograms fastest;
    const auto measure = [&](int32_t candidate, TarnVkSize local, TarnVkSize global) {
        plan.shader = candidates[size_t(candidate)];
        plan.local = local;
        plan.push_words = uint32_t(words.size());
        TarnVkPrograms tried;
        // In a search the new programs are collected in `tried`, to be kept or dropped below. For
        // a known answer nothing is collected, and `tried` stays empty.
        TarnVkPipeline* const pipeline =
            tarn_vk_pipeline_create(plan, global, type, first_record, need_tune ? &tried : nullptr);
        const double time = tarn_vk_dispatch_timed(pipeline, words);
        tarn_vk_pipeline_destroy(pipeline);
        if (time >= 0 && time < best.time_us) {
            best = {candidate, local, global, time};
            // After the swap `tried` holds the programs of the former best, so the line below the
            // branch destroys the loser's either way.
            tried.swap(fastest);
        }
        tarn_vk_programs_destroy(tried, context.device.handle);
    };

    const TarnVkSize told = need_tune ? outputs : known.global;
    std::printf("need_tune %d, group_count_xyz %d, %d, %d\n", need_tune, told.x, told.y, told.z);
    if (need_tune) {
        for (size_t i = 0; i < candidates.size(); ++i)
            each_local_size([&](TarnVkSize local) { measure(int32_t(i), local, invocations(candidates[i], outputs)); });
    } else {
        // The shortest of the three turns counts, which evens out a slow first run.
        for (uint32_t turn = 0; turn < turns_of_a_known_one; ++turn) measure(known.chosen, known.local, known.global);
    }
    {
        // Other nets use the same programs, so the merge needs the lock. It moves those that the
        // context lacks and leaves duplicates in `fastest`.
        const std::lock_guard lock(context.programs_mutex);
        context.programs.merge(fastest);
    }
    tarn_vk_programs_destroy(fastest, context.device.handle);         // where another net has made the same meanwhile
    // A failure isn't cached, so the next call searches again.
    if (best.chosen < 0) return best;

    const char* const name = candidates[size_t(best.chosen)];
    if (need_tune) tarn_vk_tune_cache()[name].push_back({plan.constants, outputs, best.local, best.global});
    tuning_total_us += best.time_us;
    std::printf("%-32.32s: global work size : %4d, %4d, %4d; local work size : %3d, %3d, %3d, min_duration_us %8.2f, "
                "tune_total_time %8.2f\n",
                name, best.global.x, best.global.y, best.global.z, best.local.x, best.local.y, best.local.z,
                best.time_us, tuning_total_us);
    return best;
}
