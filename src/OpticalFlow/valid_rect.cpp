/*
 * Finds the rectangle of a warped frame in which the pixels are valid. calcWarpValidRect starts
 * with the full destination and visits it in square blocks: clipWarpBlock maps a block's corners
 * through the homography, and valid_along solves for the first and last pixel inside along its
 * edges. The blocks share one rectangle and can only pull its sides inwards, so their order
 * doesn't matter. QHDRP_WarpValidRect first checks whether the destination's corners all shift by
 * the same whole pixels, and visits blocks only when they don't.
 */
#include "OpticalFlow/valid_rect.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "common/fixed_point.h"

namespace {
// Side of the blocks between whose corners the transform counts as linear, as a power of two.
int block_shift(cv::Size size) {
    const int longer = std::max(size.width, size.height);
    if (longer < 20) return 10;
    // A longer side of 4000 reaches 22 << 7 = 2816 but not 22 << 8 = 5632, so the blocks are 256
    // wide and 16 of them cover it.
    int shift = 1;
    while (shift < 10 && longer >= 22 << shift) ++shift;
    return shift;
}

// Behind the horizon a pixel stays where it is.
cv::Point2d mapped(const Homography& homography, int x, int y) {
    const cv::Point2d at(x, y);
    return 1 - homography.p[0] * x - homography.p[1] * y > 0 ? homography(at) : at;
}

constexpr int64_t floor_divide(int64_t a, int64_t b) { return a / b - (a % b < 0); }   // b > 0
static_assert(floor_divide(-7, 2) == -4 && floor_divide(-8, 2) == -4 && floor_divide(7, 2) == 3);

struct Range {
    int first, last;
    Range operator&(Range other) const { return {std::max(first, other.first), std::min(last, other.last)}; }
};

// The pixels of an edge of a block whose places lie in 0 … limit − 1, when its ends lie at `from` and `to` (1/16 px).
Range valid_along(int64_t from, int64_t to, int64_t limit, int side, int extent) {
    // Pixel i lies at from + length * i / side, and length must be positive. With from = −40, to =
    // 216 and side = 16 the first is (255 + 640) / 256 = 3, which lies at 8; pixel 2 would lie at
    // −8.
    const int64_t length = to - from;
    return {from < 0 ? int(std::min<int64_t>((length - 1 - from * side) / length, extent)) : 0,
            to >= limit ? int(std::max<int64_t>(floor_divide((limit - from) * side - 1, length), -1)) : extent - 1};
}

// Takes from the rectangle what a block at (x0, y0) shows to be invalid.
void clipWarpBlock(const Homography& homography, int x0, int y0, int side, cv::Size size, __tag_rect& rect) {
    const auto corner = [&](int x, int y) {      // 1/16 px
        const cv::Point2d there = mapped(homography, x, y);
        return cv::Point(to_int(16 * there.x), to_int(16 * there.y));
    };
    const cv::Point top_left = corner(x0, y0), top_right = corner(x0 + side, y0);
    const cv::Point bottom_left = corner(x0, y0 + side), bottom_right = corner(x0 + side, y0 + side);
    // Keeps the lengths that valid_along divides by positive; a folded block leaves the rectangle
    // as it is.
    const bool folded = top_right.x <= top_left.x || bottom_right.x <= bottom_left.x ||
                        bottom_left.y <= top_left.y || bottom_right.y <= top_right.y;
    if (folded) return;

    // Blocks at the right and bottom are cropped to the pixels that exist, but their corners stay
    // a full side apart, as valid_along counts on.
    const int width = std::min(side, size.width - x0), height = std::min(side, size.height - y0);
    const int64_t limit_x = 16 * (size.width - 1), limit_y = 16 * (size.height - 1);
    const Range rows = valid_along(top_left.y, bottom_left.y, limit_y, side, height) &
                       valid_along(top_right.y, bottom_right.y, limit_y, side, height) & Range{0, height - 1};
    const Range columns = valid_along(top_left.x, top_right.x, limit_x, side, width) &
                          valid_along(bottom_left.x, bottom_right.x, limit_x, side, width) & Range{0, width - 1};
    // Where a right corner reaches the limit, a column count divisible by 4 loses one: last = 7
    // gives end = 7, while last = 5 gives 6.
    const bool at_edge = top_right.x >= limit_x || bottom_right.x >= limit_x;
    const int end = at_edge && (columns.last + 1) % 4 == 0 ? columns.last : columns.last + 1;   // one column less there

    if (rows.first >= height) rect.top = std::max(rect.top, y0 + height);
    if (rows.last < 0) rect.bottom = std::min(rect.bottom, y0);
    if (columns.first >= width) rect.left = std::max(rect.left, x0 + width);
    if (end <= 0) rect.right = std::min(rect.right, x0);
    // Without this, a block with no valid rows could still cut away columns that are valid in the
    // rows above or below it.
    if (rows.first > rows.last || columns.first >= end) return;   // nothing of it is valid

    if (columns.first > 0) rect.left = std::max(rect.left, x0 + columns.first);
    if (rows.first > 0) rect.top = std::max(rect.top, y0 + rows.first);
    if (end < width) rect.right = std::min(rect.right, x0 + end);
    if (rows.last + 1 < height) rect.bottom = std::min(rect.bottom, y0 + rows.last + 1);
}

// The whole pixels by which all four corners move, if they do so alike.
std::optional<cv::Point> QHDRP_IsPureTranslation(const Homography& homography, cv::Size size) {
    // Rounding lets the corners differ by fractions: moves of 1.6 and 2.4 both count as 2, but 2.4
    // and 2.6 give 2 and 3, which is no pure shift.
    const auto shift = [&](int x, int y) {
        const cv::Point2d there = mapped(homography, x, y);
        return cv::Point(to_int(std::round(there.x)) - x, to_int(std::round(there.y)) - y);
    };
    const cv::Point first = shift(0, 0);
    for (const cv::Point other : {shift(size.width, 0), shift(0, size.height), shift(size.width, size.height)})
        if (other != first) return std::nullopt;
    return first;
}
}

__tag_rect calcWarpValidRect(cv::Size source, cv::Size destination, const Homography& homography,
                             const __tag_rect* region) {
    __tag_rect rect = {0, 0, destination.width, destination.height};
    const __tag_rect looked_at = region ? *region : rect;
    if (looked_at.bottom <= looked_at.top) return rect;
    const int shift = block_shift(source);
    // Subtracting 1 keeps to the last row looked at: a bottom of 512 with blocks of 256 ends at
    // block 1. Blocks are clipped whole, even where the region covers only a part.
    for (int row = looked_at.top >> shift; row <= (looked_at.bottom - 1) >> shift; ++row)
        for (int column = looked_at.left >> shift; column <= (looked_at.right - 1) >> shift; ++column)
            clipWarpBlock(homography, column << shift, row << shift, 1 << shift, destination, rect);
    return rect;
}

__tag_rect QHDRP_WarpValidRect(cv::Size source, cv::Size destination, const Homography& homography,
                               const __tag_rect* region) {
    const std::optional<cv::Point> shift = QHDRP_IsPureTranslation(homography, destination);
    if (!shift) return calcWarpValidRect(source, destination, homography, region);
    if (!region) return {0, 0, destination.width, destination.height};
    return {std::max(0, region->left + shift->x), std::max(0, region->top + shift->y),
            std::min(destination.width, region->right + shift->x),
            std::min(destination.height, region->bottom + shift->y)};
}
