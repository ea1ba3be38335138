// Finds corners that are easy to follow: spread over the image, in each cell of a grid the strongest first.
#pragma once
#include <algorithm>
#include <vector>

#include "common/view.h"
#include "platform/memory.h"

struct CornerGrid {
    cv::Rect area;
    int columns, rows;
    int pointsPerCell, maxPoints;
    int distance;            // px that two corners keep from each other
};

// From the steps of an image along x and y, an eighth of Sobel's.
std::vector<cv::Point> detectHarrisFeatures(MemMgrHandle memory, View<const int8_t> gradient_x,
                                            View<const int8_t> gradient_y, const CornerGrid& grid);

// Twice the smaller eigenvalue of the matrix [xx xy; xy yy], at most about 2 % off: how strong a corner is along its
// weaker direction.
constexpr int weaker_direction(int xx, int xy, int yy) {
    const int apart = xx > yy ? xx - yy : yy - xx, mixed = xy < 0 ? -2 * xy : 2 * xy;
    const int a = std::max(apart, mixed), b = std::min(apart, mixed);
    const int root = 53 * a < 128 * b ? (217 * a + 145 * b + 255) >> 8 : a + ((51 * b + 255) >> 8);   // of a² + b²
    return xx + yy - std::min(root, xx + yy);
}
