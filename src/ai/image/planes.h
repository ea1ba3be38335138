// How the 8-bit image kernels see a picture: as views whose columns count bytes, whatever a pixel holds.
//
//     const Out8 picture = packed_rows(bytes, {320, 240}, bgr_bytes);        // 240 rows of 960 columns
//     const Out8 luma = first_plane(nv12), chroma = chroma_plane(nv12);
#pragma once
#include <cstdint>

#include "common/view.h"
#include "norvale_vrl.h"

// What a kernel answers in place of 0. It has written nothing then.
constexpr int null_pointer = -1, out_of_range = -2;
inline void require_ok(int status, std::source_location place = std::source_location::current()) {
    require(status == ok, status, "", place);
}

// NV12 and NV21 have a plane of luma, and one of chroma with a pair for each 2 x 2 pixels: U, V in NV12, V, U in NV21.
enum PixelFormat : uint32_t { format_bgr = 513, format_gray = 1793, format_nv12 = 2049, format_nv21 = 2050 };
constexpr int bgr_bytes = 3, pair_bytes = 2;

template <class Byte> View<Byte> packed_rows(Byte* data, cv::Size size, int channels = 1) {
    return {data, size.height, size.width * channels};
}

inline cv::Size size_in_pixels(In8 plane, int channels) { return {plane.cols / channels, plane.rows}; }
inline cv::Size size_in_pixels(const KVIMOFFSCREEN& image) { return {image.i32Width, image.i32Height}; }

inline int bytes_in_first_plane(uint32_t format) { return format == format_bgr ? bgr_bytes : 1; }

inline Out8 first_plane(const KVIMOFFSCREEN& image) {
    const int bytes = image.i32Width * bytes_in_first_plane(image.u32PixelArrayFormat);
    return {image.pu8Plane[0], image.i32Height, bytes, image.i32Pitch[0] ? image.i32Pitch[0] : bytes};
}

// An odd last column or row of the image has no pairs of its own.
inline Out8 chroma_plane(const KVIMOFFSCREEN& image) {
    const int bytes = image.i32Width & ~1;
    return {image.pu8Plane[1], image.i32Height / 2, bytes, image.i32Pitch[1] ? image.i32Pitch[1] : image.i32Width};
}

// As the resizers write it: its rows lie as far apart as those of the luma.
inline Out8 written_chroma_plane(const KVIMOFFSCREEN& image) {
    Out8 chroma = chroma_plane(image);
    chroma.pitch = first_plane(image).pitch;
    return chroma;
}

inline bool has_both_planes(const KVIMOFFSCREEN* image) { return image && image->pu8Plane[0] && image->pu8Plane[1]; }

// Describes rows without a gap. Chroma follows the luma.
inline KVIMOFFSCREEN packed_image(uint32_t format, uint8_t* data, cv::Size size) {
    const int pitch = size.width * bytes_in_first_plane(format);
    if (format != format_nv12 && format != format_nv21) return {format, size.width, size.height, {data}, {pitch}};
    return {format, size.width, size.height, {data, data + size.area()}, {pitch, pitch}};
}
