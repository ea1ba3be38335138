/*
 * Splits probabilities by two thresholds and widens the gap between the two parts: the strong one
 * shrinks, the weak one grows, and what is only weak becomes the band. The bounding box is a
 * separate pass that works on any plane of bytes. Its sides are the outermost pixels themselves,
 * not one beyond.
 */
#include "ai/portrait/trimap.h"

#include <algorithm>

#include "ai/image/filters.h"
#include "common/buffer.h"

void QSEG_Trimap(MemMgrHandle mem, In8 source, Out8 trimap, const TrimapNumbers& numbers) {
    const auto pixels = size_t(source.size().area());
    const Buffer<uint8_t> strong_bytes(mem, pixels), weak_bytes(mem, pixels), scratch(mem, pixels);
    const Out8 strong = packed_rows(strong_bytes.data(), source.size());
    const Out8 weak = packed_rows(weak_bytes.data(), source.size());
    for (int y = 0; y < source.rows; ++y)
        for (int x = 0; x < source.cols; ++x) {
            strong(y, x) = source(y, x) > numbers.strong;
            // The lower of the two thresholds counts, so a strong pixel is weak too even if
            // numbers.weak is the larger.
            weak(y, x) = source(y, x) > std::min(numbers.weak, numbers.strong);
        }
    for (int i = 0; i < numbers.dilations; ++i) require_ok(max3x3_u8(weak, weak, scratch.data()));
    for (int i = 0; i < numbers.erosions; ++i) require_ok(min3x3_u8(strong, strong, scratch.data()));
    for (int y = 0; y < source.rows; ++y)
        for (int x = 0; x < source.cols; ++x)
            trimap(y, x) = strong(y, x) ? trimap_person : weak(y, x) ? trimap_unsure : trimap_background;
}

bool QSEG_MaskBoundingBox(In8 plane, QSegRect& box) {
    constexpr int faintest = 31;
    // Starts inside out, so that the first pixel found sets all four sides.
    box = {plane.cols - 1, plane.rows - 1, 0, 0};
    bool found = false;
    for (int y = 0; y < plane.rows; ++y)
        for (int x = 0; x < plane.cols; ++x)
            if (plane(y, x) >= faintest) {
                box = around_both(box, {x, y, x, y});
                found = true;
            }
    return found;
}
