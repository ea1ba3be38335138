// Turns a picture clockwise by 90, 180 or 270 degrees.
//
//     rotate_pixels(90, packed_rows(from, {4, 2}, 3), packed_rows(to, {2, 4}, 3), 3);
//
// The destination has the turned size and lies elsewhere. Any other angle, or a null plane, leaves it as it is.
#pragma once
#include "ai/image/planes.h"

// Pixels have 1 to 4 bytes, which keep their order.
void rotate_pixels(int angle, In8 source, Out8 destination, int channels);

inline void rotate_plane_u8(int angle, In8 source, Out8 destination) { rotate_pixels(angle, source, destination, 1); }
inline void rotate_plane_u8x2(int angle, In8 source, Out8 destination) {
    rotate_pixels(angle, source, destination, pair_bytes);
}

inline bool is_a_turn(int angle) { return angle == 90 || angle == 180 || angle == 270; }
inline cv::Size turned_size(cv::Size size, int angle) {
    return angle == 90 || angle == 270 ? cv::Size(size.height, size.width) : size;
}
