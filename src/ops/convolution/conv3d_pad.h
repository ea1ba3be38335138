// Copies the volumes of an item with a border around them.
//
//     const TarnConv3dView<float> padded = tarn_conv3d_pad_fp32({.data = x, .channels = 3, ..., .buffer = room});
#pragma once
#include <cstdint>

namespace ops {
template <class T> struct TarnConv3dView {
    const T* data;
    int32_t channels, depth, height, width, row_pitch;
    uint32_t pad_mode;                        // 0 constant, 1 replicate, 2 reflect, 3 symmetric; others write nothing
    int32_t pad_d_begin, pad_d_end, pad_w_begin, pad_h_begin, pad_w_end, pad_h_end;
    int32_t extra_d, extra_w, extra_h;        // of bytes: behind the pads, and not written
    T pad_value;
    T* buffer;                                // for the copy, whose rows are rounded up to 4 floats or 8 bytes
};

// The view of the copy; without any pads, the one given.
TarnConv3dView<float> tarn_conv3d_pad_fp32(TarnConv3dView<float> view);
TarnConv3dView<uint8_t> tarn_conv3d_pad_int8(TarnConv3dView<uint8_t> view);
}
