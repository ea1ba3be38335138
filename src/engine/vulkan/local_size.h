// The size of a work group, within what a device allows.
//
//     TarnVkSize local = tarn_vk_local_size(limits, {32, 32, 32});
#pragma once
#include "engine/vulkan/size.h"

struct TarnVkGroupLimits {
    uint32_t max_invocations;         // of one group
    TarnVkSize max_size, max_count;
    uint32_t subgroup_size;

    bool allow(const TarnVkSize& local) const {
        return local.volume() > 0 && local.volume() <= max_invocations && local.fits(max_size);
    }
};

// What was wanted if it fits; else narrower, with its depth kept.
TarnVkSize tarn_vk_local_size(const TarnVkGroupLimits& limits, TarnVkSize wanted);
// Powers of two that suit a dispatch. Rounds `global` up to whole groups.
TarnVkSize tarn_vk_local_size_for_shape(const TarnVkGroupLimits& limits, TarnVkSize& global);
