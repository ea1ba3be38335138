/*
 * Chooses work group sizes in two ways: by shrinking a wanted size until the device allows it, or
 * by deriving one from the shape of a dispatch. Both end by doubling the height while the group is
 * smaller than a subgroup and the limits permit.
 */
#include "engine/vulkan/local_size.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace {
constexpr uint32_t most_invocations = 1024, widest = 16, deepest = 4;      // of a group that is fitted to a shape

void fill_a_subgroup(const TarnVkGroupLimits& limits, TarnVkSize& local) {
    while (local.volume() < limits.subgroup_size && limits.allow({local.x, 2 * local.y, local.z})) local.y *= 2;
}

// 1 up to `groups` invocations, then twice as much for twice as many, up to `most`.
uint32_t share(uint32_t extent, uint32_t groups, uint32_t most) {
    // For 16 groups and at most 16, an extent of 100 becomes 128 and gives 8; one of 300 is cut to
    // 256 and gives 16.
    return groups_of(groups, std::bit_ceil(std::min(extent, groups * most)));
}
}

TarnVkSize tarn_vk_local_size(const TarnVkGroupLimits& limits, TarnVkSize wanted) {
    const auto within = [](uint32_t extent, uint32_t most) { return std::clamp(extent, 1u, most); };
    TarnVkSize local = {within(wanted.x, limits.max_size.x), within(wanted.y, limits.max_size.y),
                        within(wanted.z, std::min(+limits.max_size.z, limits.max_invocations))};
    if (local.volume() <= limits.max_invocations) return local;
    const uint32_t bound = uint32_t(std::sqrt(limits.max_invocations / local.z));
    // The floor of 2 ends the loop, as 1 × 1 can't shrink further. With 128 invocations allowed,
    // 32 × 32 × 32 has a bound of 2 and falls to 1 × 1 × 32; a subgroup of 64 then makes it 1 × 2
    // × 32.
    while (local.x * local.y >= std::max(bound, 2u))
        local = {std::max(local.x / 2, 1u), std::max(local.y / 2, 1u), local.z};
    fill_a_subgroup(limits, local);
    return local;
}

TarnVkSize tarn_vk_local_size_for_shape(const TarnVkGroupLimits& limits, TarnVkSize& global) {
    TarnVkSize local;
    local.z = std::min(share(global.z, 2, deepest), +limits.max_size.z);
    local.y = std::min(share(global.y, widest, widest), +limits.max_size.y);
    const uint32_t room = std::min(limits.max_invocations, most_invocations) / local.z / local.y;
    local.x = std::max(1u, std::min({share(global.x, widest, widest), room, +limits.max_size.x}));
    fill_a_subgroup(limits, local);
    // Wider groups bring the count within the limit: 1048576 across in groups of 16 is 65536, one
    // too many for a limit of 65535, so 32 is tried. In 64 bits, since rounding up may reach 2^32.
    while (std::bit_ceil(uint64_t{global.x}) / local.x > limits.max_count.x &&
           limits.allow({2 * local.x, local.y, local.z}))
        local.x *= 2;
    global = {groups_of(local.x, global.x) * local.x, groups_of(local.y, global.y) * local.y,
              groups_of(local.z, global.z) * local.z};
    return local;
}
