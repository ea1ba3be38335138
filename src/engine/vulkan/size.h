// Three extents: of an image, a work group, or a dispatch.
#pragma once
#include <cstdint>

#pragma pack(push, 1)                 // kernel states store them
struct TarnVkSize {
    uint32_t x = 1, y = 1, z = 1;
    bool operator==(const TarnVkSize&) const = default;

    // Stops at the largest number, so that it can be held against a limit whatever a model says.
    constexpr uint64_t volume() const {
        uint64_t product = 0;
        return __builtin_mul_overflow(uint64_t{x} * y, z, &product) ? UINT64_MAX : product;
    }
    constexpr bool fits(const TarnVkSize& room) const { return x <= room.x && y <= room.y && z <= room.z; }
};
#pragma pack(pop)

// How many groups of `size` hold n things.
constexpr uint32_t groups_of(uint32_t size, uint32_t n) { return n / size + (n % size != 0); }
// Channels lie on the device in blocks of four lanes.
constexpr uint32_t vk_lanes = 4;
constexpr uint32_t vk_blocks(uint32_t channels) { return groups_of(vk_lanes, channels); }

// The product of some extents; likewise stops at the largest number.
template <class... Extents> constexpr uint32_t capped_product(Extents... extents) {
    uint32_t product = 1;
    const bool overflows = (__builtin_mul_overflow(product, uint32_t(extents), &product) || ...);
    return overflows ? UINT32_MAX : product;
}
