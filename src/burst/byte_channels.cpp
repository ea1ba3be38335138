/*
 * Looks a pixel format up in one table and turns the row it finds into the pointer, steps and
 * sizes by which one channel is walked. Both public functions go through that lookup, so they
 * agree on which formats exist. No pixel is copied: a channel points into the caller's image and
 * is good only as long as its planes are.
 */
#include "burst/byte_channels.h"

namespace {
struct Place { int plane, first, step; };   // first and step count bytes

struct Layout {
    uint32_t first_format, last_format;
    bool yuv_frame;
    int channels;
    Place places[3];
    int across, down;                       // of channels 1 and 2
};

constexpr Layout layouts[] = {
    {0, 1279, false, 3, {{0, 0, 3}, {0, 1, 3}, {0, 2, 3}}, 0, 0},   // packed pixels, such as B, G, R
    {layout_yuyv, layout_yuyv, true, 3, {{0, 0, 2}, {0, 1, 4}, {0, 3, 4}}, 1, 0},
    {layout_planar_420, layout_planar_420, true, 3, {{0, 0, 1}, {1, 0, 1}, {2, 0, 1}}, 1, 1},
    {layout_planar_422, layout_planar_422, true, 3, {{0, 0, 1}, {1, 0, 1}, {2, 0, 1}}, 1, 0},
    {layout_planar_444, layout_planar_444, false, 3, {{0, 0, 1}, {1, 0, 1}, {2, 0, 1}}, 0, 0},
    {layout_gray, layout_gray, false, 1, {{0, 0, 1}}, 0, 0},
    {layout_nv12, layout_nv12, true, 3, {{0, 0, 1}, {1, 0, 2}, {1, 1, 2}}, 1, 1},
    {layout_nv21, layout_nv21, true, 3, {{0, 0, 1}, {1, 1, 2}, {1, 0, 2}}, 1, 1},
    {layout_nv16, layout_nv16, true, 3, {{0, 0, 1}, {1, 0, 2}, {1, 1, 2}}, 1, 0},
};

const Layout* layout_of(uint32_t format) {
    for (const Layout& layout : layouts)
        if (format >= layout.first_format && format <= layout.last_format) return &layout;
    return nullptr;
}
}

bool is_yuv_frame(uint32_t format) {
    const Layout* const layout = layout_of(format);
    return layout && layout->yuv_frame;
}

ByteChannel channel_of(const KVIMOFFSCREEN& image, int channel) {
    const Layout* const layout = layout_of(image.u32PixelArrayFormat);
    require(layout && channel < layout->channels, unsupported_format);
    const auto [plane, first, step] = layout->places[channel];
    const int across = channel ? layout->across : 0, down = channel ? layout->down : 0;
    // Odd sides round down: 5 pixels across have 2 chroma samples, and a single pixel has none,
    // which the check below answers with 2.
    const int rows = image.i32Height >> down, cols = image.i32Width >> across;

    // Channels of plane 0 share its rows, so YUYV chroma takes their length from the step of Y: 5
    // pixels fill 10 bytes, where 2 samples 4 bytes apart would give only 8.
    const ptrdiff_t row_bytes = plane ? ptrdiff_t{cols} * step : ptrdiff_t{image.i32Width} * layout->places[0].step;
    const ptrdiff_t pitch = image.i32Pitch[plane] ? image.i32Pitch[plane] : row_bytes;
    require(image.pu8Plane[plane] && rows > 0 && cols > 0 && pitch >= row_bytes, bad_argument);
    return {image.pu8Plane[plane] + first, rows, cols, pitch, step, across, down};
}
