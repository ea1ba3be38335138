// A camera's image as up to three components, each with a place for every pixel. Whoever has one knows no format.
//
//     Picture picture;
//     if (const int status = picture_at_inputs(net, layer, Storage::i420, picture)) return status;
//     const Component& v = picture.components[2];
//     const uint8_t sample = v.row(n, y >> v.shift_y)[v.column(x >> v.shift_x)];
#pragma once
#include <algorithm>

#include "ops/frame/image.h"

namespace ops {
// How an operator takes its image to be stored. Planes with chroma of their own may also come one to a tensor.
enum class Storage {
    semi_planar,          // the layout gives the order of U and V
    semi_planar_stacked,  // the same; or in one channel, with the chroma in the last third of its rows
    nv21,                 // V first, whatever the layout says, as with the next ones
    i420,
    yv12,
    yv12_by_layout,       // a single tensor has to say so
    i422,
    yuyv,
    uyvy,
    yuyv_luma,
    first_plane,
    first_three_planes,
    three_planes,         // and no more
    one_or_three_planes,
};

struct Component {
    ImagePlane plane;                 // from its first sample on
    int columns = 0;
    int step = 1;                     // bytes from sample to sample
    int shift_x = 0, shift_y = 0;     // from a pixel's place to its sample's

    // Both take the component's own places. One beyond the plane stands for its edge.
    uint8_t* row(int n, int64_t y) const { return plane.row(n, int(std::clamp<int64_t>(y, 0, plane.rows - 1))); }
    int32_t column(int64_t x) const { return int32_t(std::clamp<int64_t>(x, 0, columns - 1)) * step; }
};

constexpr int most_components = 3;
using ComponentRows = std::array<uint8_t*, most_components>;       // one of each component

struct Picture {
    int items = 0, height = 0, width = 0;                 // in pixels
    int count = 0;
    Component components[most_components];                // Y, U, V; or the planes, as they lie
};

// 2 for tensors that don't belong together or are too small, and for an image without any chroma; 101 for a layout that
// doesn't tell what it has to.
int picture_at_inputs(TarnNet* net, uint32_t layer, Storage storage, Picture& picture);
int picture_at_output(TarnNet* net, uint32_t layer, Storage storage, Picture& picture);
}
