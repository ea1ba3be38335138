// Rectangles of the segmentation. Unlike the pipeline's, they include their last column and row.
//
//     QSegRect crop = {5, 7, 2, 2};
//     QSEG_NormalizeRect(100, 100, crop);        // {2, 2, 5, 7}
#pragma once
#include <cstdint>
#include <vector>

struct QSegRect {
    int32_t left, top, right, bottom;

    int width() const { return right - left + 1; }
    int height() const { return bottom - top + 1; }
    bool empty() const { return right < left || bottom < top; }
    bool operator==(const QSegRect&) const = default;
};

// Puts the corners in order and inside the image, on whole blocks of 2 x 2 pixels, one at least. 2: the image has none.
int QSEG_NormalizeRect(int height, int width, QSegRect& rect);
void QSEG_NormalizeRects(int height, int width, std::vector<QSegRect>& rects);

// Those that share a pixel become the one around them, until none do.
std::vector<QSegRect> QSEG_MergeRects(const std::vector<QSegRect>& rects);

// Each side moves out by its share of the width or height, but stays within the bounds. A rectangle that lies far
// outside them comes back empty.
struct SideShares { float left, top, right, bottom; };
std::vector<QSegRect> QSEG_ExpandRects(std::vector<QSegRect> rects, const QSegRect& bounds, const SideShares& shares);

QSegRect around_both(const QSegRect& a, const QSegRect& b);
QSegRect shared_part(const QSegRect& a, const QSegRect& b);
