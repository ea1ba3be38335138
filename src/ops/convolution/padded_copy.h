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

// Planes of both sides follow one another without gaps.
struct TarnPadArgsU8 {
    const uint8_t* src;
    int32_t channels, height, width, src_row;
    uint8_t* dst;
    int32_t dst_channels, dst_height, dst_width, dst_row;
    int32_t pad_top, pad_left;
    uint8_t border_value;
    uint32_t mode;                            // as above; any other writes nothing
};

// 0: done, also when both have the same size and nothing is copied; −1: their channels differ.
int deconv_pad_input_u8(const TarnPadArgsU8* args);
}
