// A part of a Bayer frame that may reach beyond the frame: there the outermost pairs of samples repeat, so that every
// place keeps its colour.
//
//     fetch_window(frame, {x - 32, y - 32}, window, BitConversion(14, 12));
#pragma once
#include "common/view.h"

// The nearest row or column of the same colour. The frame has at least two.
inline int same_colour_inside(int i, int size) { return i < 0 ? i & 1 : i < size ? i : size - 2 + ((i - size) & 1); }

// Each sample goes through `convert` on its way.
template <class Convert> void fetch_window(In16 frame, cv::Point corner, Out16 window, Convert&& convert) {
    const int left = std::clamp(-corner.x, 0, window.cols);
    const int right = std::clamp(frame.cols - corner.x, left, window.cols);
    for (int y = 0; y < window.rows; ++y) {
        const uint16_t* const from = &frame(same_colour_inside(corner.y + y, frame.rows), 0);
        uint16_t* const to = &window(y, 0);
        for (int x = 0; x < left; ++x) to[x] = convert(from[same_colour_inside(corner.x + x, frame.cols)]);
        for (int x = left; x < right; ++x) to[x] = convert(from[corner.x + x]);
        for (int x = right; x < window.cols; ++x) to[x] = convert(from[same_colour_inside(corner.x + x, frame.cols)]);
    }
}
