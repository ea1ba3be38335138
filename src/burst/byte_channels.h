// Where the channels of an 8-bit image lie, whatever its layout: Y, U and V, the three bytes of a packed pixel, or
// gray alone.
//
//     const ByteChannel u = channel_of(frame, 1);
//     const int level = u.of_pixel(y, x);
#pragma once
#include <algorithm>

#include "common/view.h"
#include "norvale_vrl.h"

enum ByteLayout : uint32_t {
    layout_yuyv = 1281,
    layout_planar_420 = 1537,
    layout_planar_422 = 1539,
    layout_planar_444 = 1540,
    layout_gray = 1793,
    layout_nv12 = 2049,
    layout_nv21 = 2050,
    layout_nv16 = 2051,
};

// The layouts in which a camera hands over YUV frames.
bool is_yuv_frame(uint32_t format);

struct ByteChannel {
    uint8_t* data;
    int rows, cols;      // of samples
    ptrdiff_t pitch;     // bytes from row to row,
    int step;            // and from sample to sample
    int across, down;    // 1 where two pixels share a sample, else 0

    uint8_t& operator()(int row, int col) const { return data[row * pitch + col * step]; }

    // An odd last row or column has no chroma of its own, and takes that before it.
    int row_at(int y) const { return std::min(y >> down, rows - 1); }
    int col_at(int x) const { return std::min(x >> across, cols - 1); }
    uint8_t& of_pixel(int y, int x) const { return (*this)(row_at(y), col_at(x)); }
};

// Throws 3 where the format has no such channel, and 2 where its plane is missing, empty, or wider than its pitch.
ByteChannel channel_of(const KVIMOFFSCREEN& image, int channel);

// Describes a plane of bytes, signed or not, without copying them.
template <class Byte> requires (sizeof(Byte) == 1)
KVIMOFFSCREEN gray_image(View<Byte> plane) {
    uint8_t* const bytes = static_cast<uint8_t*>(const_cast<void*>(static_cast<const void*>(plane.data)));
    return {layout_gray, plane.cols, plane.rows, {bytes}, {int32_t(plane.pitch)}};
}
