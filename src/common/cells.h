// Cells: the blocks of 16 x 16 samples, one every 8, in which frames are merged. A cell's place is its top left sample.
//
//     const cv::Point place = cell_place(row, column);
//     const uint32_t d = cell_distance(reference, place, frame, place + shift);
#pragma once
#include <cmath>
#include <numbers>
#include <optional>

#include "common/block_distance.h"
#include "common/view.h"

constexpr int cell_side = 16, cell_step = 8, cell_area = cell_side * cell_side;

inline cv::Point cell_place(int row, int column) { return {cell_step * column, cell_step * row}; }

// How a cell fades towards its edges, along one axis: where two overlap, their windows add up to 1.
inline double cell_window(int offset) {
    const double sine = std::sin(std::numbers::pi * (offset + 0.5) / cell_side);
    return sine * sine;
}

inline float cell_mean(InS16 image, cv::Point place) {
    const InS16 cell = image.part({place, cv::Size(cell_side, cell_side)});
    int sum = 0;
    for (int y = 0; y < cell_side; ++y)
        for (int x = 0; x < cell_side; ++x) sum += cell(y, x);
    return float(sum) / cell_area;
}

// The sum of the squared differences.
inline uint32_t cell_distance(InS16 reference, cv::Point place, InS16 frame, cv::Point there) {
    return squared_difference<cell_side>(&reference(place.y, place.x), reference.pitch, &frame(there.y, there.x),
                                         frame.pitch);
}

// Where a cell goes when its centre follows a homography, to the nearest sample. None, if it leaves the frame.
inline std::optional<cv::Point> predicted_place(const cv::Matx33d& h, cv::Point place, cv::Size frame) {
    const double x = place.x + cell_side / 2, y = place.y + cell_side / 2;
    const double q = 1 / (h(2, 2) + h(2, 0) * x + h(2, 1) * y);
    const double left = place.x + std::rint(q * (h(0, 2) + h(0, 0) * x + h(0, 1) * y) - x);
    const double top = place.y + std::rint(q * (h(1, 2) + h(1, 0) * x + h(1, 1) * y) - y);
    const bool inside = left >= 0 && left <= frame.width - cell_side && top >= 0 && top <= frame.height - cell_side;
    return inside ? std::optional(cv::Point(int(left), int(top))) : std::nullopt;
}
