/*
 * Describes the planes of camera images and copies them row by row. image_format groups layouts by
 * how their planes lie, image_in places those planes in a tensor's memory, and copy and used_bytes
 * then find each row through ImagePlane::row. Steps to odd and to even rows are kept apart,
 * because two chroma rows can share one pitch.
 */
#include "ops/frame/image.h"

#include <algorithm>
#include <cstring>
#include <span>

namespace ops {
std::optional<ImageFormat> image_format(TarnLayout layout) {
    using enum TarnLayout;
    switch (layout) {
    case nv21: case nv12: return ImageFormat::semi_planar;
    case yv12: case i420: return ImageFormat::planar_420;
    case i422: return ImageFormat::planar_422;
    case yuyv: case uyvy: case y_plane: case u_plane: case v_plane: case uv_plane: case vu_plane:
        return ImageFormat::one_plane;
    default: return {};
    }
}

Image image_in(const TensorView& tensor, ImageFormat format) {
    const int rows = tensor.shape.h, width = tensor.shape.w;
    const ptrdiff_t pitch = tensor.step[dim_h], luma_bytes = pitch * rows;
    const auto plane = [&](ptrdiff_t start, int count, int bytes, ptrdiff_t to_odd, ptrdiff_t to_even) {
        uint8_t* const data = tensor.data ? static_cast<uint8_t*>(tensor.data) + start : nullptr;
        return ImagePlane{data, count, bytes, tensor.step[dim_n], to_odd, to_even};
    };
    const ImagePlane luma = plane(0, rows, width, pitch, 2 * pitch);
    // Rows of planar chroma lie two to a pitch, within the tensor's columns: whoever copies these copies the colours.
    const auto chroma = [&](ptrdiff_t first, int count) {
        // With 6 rows of luma each planar_420 chroma plane has 3. The second starts at chroma row
        // 3, so one pitch down and in the right half; its next row is then pitch - half further
        // on, at the left of the following pitch.
        const ptrdiff_t half = width / 2, odd = first % 2;
        return plane(luma_bytes + first / 2 * pitch + odd * half, count, width / 2, odd ? pitch - half : half, pitch);
    };
    const auto planar = [&](int count) { return Image{3, {luma, chroma(0, count), chroma(count, count)}}; };
    switch (format) {
    case ImageFormat::semi_planar: return {2, {luma, plane(luma_bytes, rows / 2, width, pitch, 2 * pitch)}};
    case ImageFormat::planar_420: return planar(rows / 2);
    case ImageFormat::planar_422: return planar(rows);
    default: return {1, {luma}};
    }
}

uint64_t used_bytes(const Image& image, int items) {
    // An image without rows uses 0 bytes.
    ptrdiff_t end = 0;
    for (const ImagePlane& plane : std::span(image.planes, size_t(image.count)))
        if (plane.rows > 0)
            end = std::max(end, plane.row(items - 1, plane.rows - 1) + plane.bytes - image.planes[0].data);
    return uint64_t(end);
}

void copy(const Image& from, const Image& to, int items, bool swap_pairs) {
    if (is_outline(from.planes[0].data) || is_outline(to.planes[0].data)) return;
    for (int n = 0; n < items; ++n)
        for (int i = 0; i < to.count; ++i)
            for (int y = 0; y < to.planes[i].rows; ++y) {
                // The target decides on planes, rows and bytes, so the source needs at least as
                // many.
                const uint8_t* const source = from.planes[i].row(n, y);
                uint8_t* const target = to.planes[i].row(n, y);
                // Only the second plane has pairs to swap. Of 7 bytes 6 are swapped, and the last
                // is copied as it is.
                const int bytes = to.planes[i].bytes, swapped = swap_pairs && i == 1 ? bytes / 2 * 2 : 0;
                for (int x = 0; x < swapped; x += 2) target[x] = source[x + 1], target[x + 1] = source[x];
                std::memmove(target + swapped, source + swapped, size_t(bytes - swapped));
            }
}
}
