/*
 * Turns a picture by walking the source row by row and putting each pixel at an address that moves
 * by fixed byte steps. An angle is thus a starting corner and two signed steps, which
 * rotate_pixels works out for scatter.
 */
#include "ai/image/rotate.h"

#include <cstring>

namespace {
// The source's first pixel goes to `corner`; a step to the right there is `across` bytes here, one down is `down`.
template <int channels> void scatter(In8 source, uint8_t* corner, ptrdiff_t across, ptrdiff_t down) {
    const int width = source.cols / channels;
    for (int y = 0; y < source.rows; ++y) {
        const uint8_t* const row = &source(y, 0);
        for (int x = 0; x < width; ++x) std::memcpy(corner + y * down + x * across, row + x * channels, channels);
    }
}
constexpr decltype(&scatter<1>) scatter_pixels_of[] = {nullptr, scatter<1>, scatter<2>, scatter<3>, scatter<4>};
}

void rotate_pixels(int angle, In8 source, Out8 destination, int channels) {
    INVARIANT(channels >= 1 && channels <= 4);
    const cv::Size size = turned_size(size_in_pixels(source, channels), angle);
    if (!source.data || !destination.data || size.empty()) return;
    const int last_row = size.height - 1, last_pixel = (size.width - 1) * channels;
    const auto move = scatter_pixels_of[channels];
    // Turning 4 x 2 BGR gives 2 x 4: the first pixel lands at byte 3 of row 0, a step right goes
    // one row down, a step down goes 3 bytes back.
    if (angle == 90) move(source, &destination(0, last_pixel), destination.pitch, -channels);
    if (angle == 180) move(source, &destination(last_row, last_pixel), -channels, -destination.pitch);
    if (angle == 270) move(source, &destination(last_row, 0), -destination.pitch, channels);
}
