/*
 * Steadies one plane of a mask against the one kept in the handle, then keeps the result for the
 * next call. After the pixelwise step come a median, a blur and a cut of faint levels, with mask
 * and between taking turns as source and target. The kept mask is written last, so a failure on
 * the way leaves it alone.
 */
#include "ai/portrait/temporal_smooth.h"

#include <algorithm>
#include <cstdlib>

#include "ai/image/filters.h"

namespace {
// What is unsure in both masks stays as it was; other changes go half the way, unless they are tiny or plain motion.
uint8_t steadied(uint8_t now, uint8_t before) {
    constexpr int least_flicker = 10, most_flicker = 100;
    const auto is_unsure = [](int level) { return level >= 49 && level <= 239; };
    const int change = std::abs(now - before);
    // Tiny changes pass first, even among unsure levels: 120 to 125 gives 125, but 120 to 150
    // gives 120. From 20 to 90 gives 55, and 0 to 255 passes whole.
    if (change < least_flicker) return now;
    if (is_unsure(now) && is_unsure(before)) return before;
    return change <= most_flicker ? uint8_t((now + before) >> 1) : now;
}

void smooth(const QSegHandle& handle, uint8_t* mask) {
    constexpr int faintest = 64;
    const cv::Size size = handle.out_size();
    require(size.width % 2 == 0 && size.height % 2 == 0, unsupported_format);
    const Buffer<uint8_t> between(handle.mem, handle.out_pixels()), scratch(handle.mem, handle.out_pixels());
    std::transform(mask, mask + between.size(), handle.prev_mask.data(), between.data(), steadied);
    require_ok(median3x3_u8(packed_rows(between.data(), size), packed_rows(mask, size)));
    require_ok(gauss5x5_u8(packed_rows(mask, size), packed_rows(between.data(), size), scratch.data()));
    std::ranges::transform(between, mask, [](uint8_t level) { return level < faintest ? uint8_t(0) : level; });
}
}

int QSEG_TemporalSmooth(QSegHandle& handle, uint8_t* mask) {
    return guarded([&] {
        require(handle.temporal_enable && handle.prev_mask, not_set_up);
        require(handle.out_size() == handle.work_size(), bad_argument);
        // The flag falls only after both checks, so a refused call doesn't use up the first frame.
        if (!std::exchange(handle.first_frame, false)) smooth(handle, mask);
        std::copy_n(mask, handle.out_pixels(), handle.prev_mask.data());
        return ok;
    });
}
