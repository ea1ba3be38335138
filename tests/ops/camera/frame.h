// A camera's frame for tests: three planes at full size, which it packs into a format by itself.
//
//     const Frame frame = noise_frame(TarnLayout::nv21, {2, 3, 38, 70});
//     const Tensor y = to_colours(n.b, frame.feed(n));          // should hold plain_colours(frame.seen())
#pragma once
#include "../cases/case.h"
#include "ops/camera/camera.h"

enum class Form {
    one_tensor,
    plane_by_plane,
    stacked,              // semi-planar, in one channel of 3/2 of the rows
    two_rows_to_a_pitch,  // 4:2:2 plane by plane, with chroma tensors of H/2 x W
};

struct Frame {
    struct Part {
        Plain values;
        TarnLayout layout;
    };

    // A format with less chroma keeps that of the odd columns and rows, and of an odd last column where it has room.
    std::vector<Part> packed(Form form = Form::one_tensor) const;
    // The planes of what was packed: each pixel with the chroma of its block, or of the last whole one.
    Plain seen() const;
    CameraImage feed(Net& net, Form form = Form::one_tensor) const;

    TarnLayout format;                // nchw: ordinary planes, of any number
    Plain planes;
    DataType type = DataType::u8;
};

Frame noise_frame(TarnLayout format, Shape shape, DataType type = DataType::u8);
