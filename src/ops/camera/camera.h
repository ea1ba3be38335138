// Describes the operators that take a camera's frame as it comes, or give a result back as one.
//
//     const CameraImage frame = camera_input(b, TarnLayout::nv21, {1080, 1920});
//     Tensor x = crop_resize(b, frame, {.left = 420, .top = 0, .height = 1080, .width = 1080}, {320, 320});
//     x = b.fix(x, {.range = Range{-1, 1}});                // what the bytes 0 … 255 stand for, behind here
//
// Each call picks its operator by the image's format and by what is wanted, and throws 101 where there is none.
#pragma once
#include "ops/camera/layers.h"
#include "ops/frame/options.h"
#include "ops/net_builder.h"

namespace ops {
// The format is that of the whole image, also where each plane has a tensor; nchw: one tensor of ordinary planes.
struct CameraImage {
    TarnLayout format;
    std::vector<Tensor> tensors;
};

struct CameraInputOptions {
    int items = 1;
    bool plane_by_plane = false;              // an input of the net for each, in the order in which they lie
    DataType type = DataType::u8;             // OpenCL holds the same numbers in the net's own type
};
// The size counts pixels.
CameraImage camera_input(NetBuilder& b, TarnLayout format, Extent size, const CameraInputOptions& options = {});

// At the same size, from any YUV format but UYVY. The CPU gives floats only from NV21 and NV12.
Tensor to_colours(NetBuilder& b, const CameraImage& image, ChannelOrder order = ChannelOrder::rgb,
                  DataType type = DataType::u8);

enum class Wanted {
    colours,
    planes,                                   // Y, U and V at full size; or those of an ordinary tensor
    grey,                                     // an image's luma, or that of three colour planes
};

// Colours from any YUV format but UYVY. Planes from three ordinary ones; to the nearest also from NV21, NV12, UYVY.
struct CropOptions {
    Wanted wanted = Wanted::colours;
    Sampling sampling = Sampling::bilinear;
    ChannelOrder order = ChannelOrder::rgb;
};
Tensor crop_resize(NetBuilder& b, const CameraImage& image, ImageWindow window, Extent size,
                   const CropOptions& options = {});

struct TurnedWindow {
    Extent size;                              // source pixels, before the zoom; a negative side mirrors
    int source_x, source_y;                   // this place of the source
    int centre_x, centre_y;                   // lands here in the output
    int degrees = 0;                          // the picture turns clockwise
    float zoom = 1;                           // above 1: the window grows
};
// Colours or grey from any YUV format but UYVY. From ordinary planes: grey, or one or three of them as they are.
Tensor warp(NetBuilder& b, const CameraImage& image, const TurnedWindow& window, Extent size,
            Wanted wanted = Wanted::colours, ChannelOrder order = ChannelOrder::rgb);

// To NV21, I420, YV12, planar 4:2:2 or YUYV; from floats only to NV21. At an output, the caller sets that layout.
// The CPU gives bytes, OpenCL the type of the colours.
CameraImage to_yuv(NetBuilder& b, Tensor colours, TarnLayout format, ChannelOrder order = ChannelOrder::rgb,
                   DataType type = DataType::u8);
}
