// The parameters of the camera operators. Each operator's layer is one of these, padded to a size of its own.
#pragma once
#include "engine/net_block.h"

namespace ops {
enum class ChannelOrder : uint32_t { rgb, bgr };              // of three colour planes
enum class Sampling : uint32_t { bilinear, nearest };

constexpr bool is_known(ChannelOrder order) { return order == ChannelOrder::rgb || order == ChannelOrder::bgr; }
constexpr uint8_t red_plane(ChannelOrder order) { return order == ChannelOrder::rgb ? 0 : 2; }
constexpr uint8_t blue_plane(ChannelOrder order) { return 2 - red_plane(order); }

#pragma pack(push, 1)
// Converts at the same size.
struct ColourLayer {
    TarnLayer head;
    ChannelOrder order = ChannelOrder::rgb;
};

// A part of the source, in pixels of its luma.
struct ImageWindow {
    int32_t left = 0, top = 0, height = 0, width = 0;
};

// Cuts a window out.
struct WindowLayer {
    TarnLayer head;
    ImageWindow window;
};

// Scales a window into colour planes.
struct ColourResizeLayer {
    TarnLayer head;
    ImageWindow window;
    ChannelOrder order = ChannelOrder::rgb;
    Sampling sampling = Sampling::bilinear;
    int32_t out_w = 0, out_h = 0;
};

// Scales a window, and keeps what its planes mean.
struct PlaneResizeLayer {
    TarnLayer head;
    ImageWindow window;
    Sampling sampling = Sampling::bilinear;
    int32_t out_w = 0, out_h = 0;
};

// Turns a window about its centre, and scales it.
struct WarpLayer {
    TarnLayer head;
    uint32_t reserved[2] = {};
    int32_t window_h = 0, window_w = 0;       // source pixels, before the zoom
    int32_t degrees = 0;
    int32_t source_x = 0, source_y = 0;       // this place of the source
    int32_t centre_x = 0, centre_y = 0;       // lands here in the output
    uint32_t reserved2 = 0;
    float zoom = 0;                           // above 1: the window grows
    int32_t out_h = 0, out_w = 0;
    ChannelOrder order = ChannelOrder::rgb;
};

// Of op type 84 only the size of the result is known.
struct SizedImageLayer {
    TarnLayer head;
    uint32_t reserved[7] = {};
    int32_t out_h = 0, out_w = 0;
};
#pragma pack(pop)
static_assert(offsetof(ColourResizeLayer, out_w) == 56 && offsetof(PlaneResizeLayer, out_w) == 52);
static_assert(offsetof(WarpLayer, zoom) == 72 && offsetof(WarpLayer, order) == 84);
}
