// Copies planes with a border around them.
//
//     TarnPadArgs args = {.src = x, .channels = 3, ...};
//     int status = deconv_pad_input_f32(&args);
#pragma once
#include <cstdint>

namespace ops {
// Rows of both sides are dense.
struct TarnPadArgs {
    const float* src;
    uint32_t channels;
    int32_t height, width, src_plane;
    uint32_t mode;                            // 0: the border value, 1: the nearest sample
    int32_t pad_top, pad_left, pad_bottom, pad_right;
    float border_value;
    int32_t dst_plane;
    float* dst;
};

// 0: done, also when there are no pads and nothing is copied; 100: no source or destination; 2: a pad below 0, or
// another mode.
int deconv_pad_input_f32(const TarnPadArgs* args);
}
