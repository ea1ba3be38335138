/*
 * Tidies, merges and grows rectangles whose last column and row belong to them. Merging and
 * growing rest on two small operations, the box around two rectangles and the part they share; an
 * empty shared part is how the merging tells that two lie apart. Nothing here keeps state.
 */
#include "ai/portrait/rect.h"

#include <algorithm>

#include "common/check.h"
#include "common/fixed_point.h"

namespace {
// Moves first down to an even pixel and last down to an odd one, so that both ends fall on block
// borders: 3 … 6 becomes 2 … 5.
void normalize_axis(int size, int32_t& first, int32_t& last) {
    if (first > last) std::swap(first, last);
    // For a size of 7 this is 4, the start of the block 4 … 5.
    const int last_block = (size & ~1) - 2;      // an odd size leaves a pixel that belongs to no block
    first = std::min(std::max(first, 0) & ~1, last_block);
    last = std::clamp(last, 0, size - 1);
    // After the clamp last isn't negative, so % 2 tells odd from even. first + 1 keeps one block:
    // with a size of 7, 6 … 6 becomes 4 … 5.
    last = std::max(last % 2 ? last : last - 1, first + 1);
}
}

QSegRect around_both(const QSegRect& a, const QSegRect& b) {
    return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right), std::max(a.bottom, b.bottom)};
}

QSegRect shared_part(const QSegRect& a, const QSegRect& b) {
    return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right), std::min(a.bottom, b.bottom)};
}

int QSEG_NormalizeRect(int height, int width, QSegRect& rect) {
    // Below 2 the last block would start before 0. The rectangle is left as it was.
    if (height < 2 || width < 2) return bad_argument;
    normalize_axis(width, rect.left, rect.right);
    normalize_axis(height, rect.top, rect.bottom);
    return ok;
}

void QSEG_NormalizeRects(int height, int width, std::vector<QSegRect>& rects) {
    for (QSegRect& rect : rects) QSEG_NormalizeRect(height, width, rect);
}

std::vector<QSegRect> QSEG_MergeRects(const std::vector<QSegRect>& rects) {
    std::vector<QSegRect> merged;
    for (QSegRect candidate : rects) {
        const auto overlaps = [&](const QSegRect& other) { return !shared_part(candidate, other).empty(); };
        // Searches from the start after each merge, since the grown candidate may reach one that
        // it missed before. Those in merged never overlap one another, and each turn removes one,
        // so the loop ends.
        for (auto other = merged.end(); (other = std::ranges::find_if(merged, overlaps)) != merged.end();) {
            candidate = around_both(candidate, *other);
            merged.erase(other);
        }
        merged.push_back(candidate);
    }
    return merged;
}

std::vector<QSegRect> QSEG_ExpandRects(std::vector<QSegRect> rects, const QSegRect& bounds, const SideShares& shares) {
    for (QSegRect& rect : rects) {
        const auto width = float(rect.width()), height = float(rect.height());
        // Both sides move by shares of the old size: 10 … 19 is 10 wide, and shares of 0.5 make it
        // 5 … 24.
        const QSegRect grown = {
            to_int(float(rect.left) - width * shares.left), to_int(float(rect.top) - height * shares.top),
            to_int(float(rect.right) + width * shares.right), to_int(float(rect.bottom) + height * shares.bottom)};
        rect = shared_part(grown, bounds);
    }
    return rects;
}
