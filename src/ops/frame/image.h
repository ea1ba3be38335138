// The planes of a camera's image, in a tensor of bytes or in a caller's buffer.
//
//     const Image image = image_in(view(tensor), ImageFormat::planar_420);
//     const uint8_t* luma = image.planes[0].row(n, y);
//
// Whoever asks names the format: mostly, a tensor's own layout isn't examined. An image with chroma takes two channels.
#pragma once
#include <optional>

#include "ops/frame/view.h"

namespace ops {
// Rows of planar chroma lie two to a pitch.
enum class ImageFormat {
    one_plane,
    semi_planar,          // luma, then half as many rows of chroma pairs
    planar_420,           // luma, then two planes of half its width and height
    planar_422,           // luma, then two planes of half its width
};
std::optional<ImageFormat> image_format(TarnLayout layout);       // none: isn't a camera's

struct ImagePlane {
    uint8_t* data = nullptr;
    int rows = 0, bytes = 0;              // of a row
    // Bytes to the next item, from an even row to the odd one behind it, and to the next even one.
    ptrdiff_t item = 0, to_odd = 0, to_even = 0;

    uint8_t* row(int n, int y) const { return data + n * item + (y >> 1) * to_even + (y & 1) * to_odd; }
};

struct Image {
    int count = 0;                        // of planes; chroma in the order in which it lies
    ImagePlane planes[3];
};

// The view's rows are those of the luma.
Image image_in(const TensorView& tensor, ImageFormat format);

uint64_t used_bytes(const Image& image, int items);               // up to the end of the last sample

// Both have the same format and size. `swap_pairs` exchanges the two bytes of each semi-planar chroma sample.
void copy(const Image& from, const Image& to, int items, bool swap_pairs = false);
}
