/*
 * Converts semi-planar YUV to BGR with integers in Q5. convert checks formats, sizes and planes,
 * then hands convert_row one row of luma at a time; a chroma pair serves two columns and, as its
 * row is y / 2, two rows. The order of U and V is a template argument, so the two entry points
 * differ only in the format they name.
 */
#include "ai/image/yuv_to_bgr.h"

#include <algorithm>

namespace {
constexpr int shift = 5, neutral = 128;
constexpr int blue_of_u = 57, green_of_u = -11, green_of_v = -23, red_of_v = 45;     // Q5

// Every sum fits 16 bits, so a vector takes twice the pixels.
uint8_t with_chroma(uint8_t luma, int16_t chroma_q5) {
    // Half of 32 is added so that the shift rounds. Luma 100 with U 148 gives a blue of 3200 +
    // 1140 + 16 = 4356, and 4356 >> 5 = 136.
    const auto sum = int16_t((luma << shift) + chroma_q5 + (1 << (shift - 1)));
    return uint8_t(std::clamp<int16_t>(int16_t(sum >> shift), 0, 255));
}

template <int u_place>
void convert_row(const uint8_t* __restrict luma, const uint8_t* __restrict chroma, uint8_t* __restrict out, int pairs) {
    for (int i = 0; i < pairs; ++i) {
        const int u = chroma[2 * i + u_place] - neutral, v = chroma[2 * i + 1 - u_place] - neutral;
        for (int x = 0; x < 2; ++x) {
            uint8_t* const pixel = out + bgr_bytes * (2 * i + x);
            pixel[0] = with_chroma(luma[2 * i + x], int16_t(blue_of_u * u));
            pixel[1] = with_chroma(luma[2 * i + x], int16_t(green_of_u * u + green_of_v * v));
            pixel[2] = with_chroma(luma[2 * i + x], int16_t(red_of_v * v));
        }
    }
}

template <PixelFormat format> int convert(const KVIMOFFSCREEN* source, const KVIMOFFSCREEN* destination) {
    if (!source || !destination) return null_pointer;
    if (source->u32PixelArrayFormat != format || destination->u32PixelArrayFormat != format_bgr) return out_of_range;
    // Rounded down to even, as convert_row writes two pixels for each pair; a side of 1 becomes 0
    // and is refused below.
    const int width = destination->i32Width & ~1, height = destination->i32Height & ~1;
    if (width < 2 || height < 2 || source->i32Width < width || source->i32Height < height) return out_of_range;
    if (!has_both_planes(source) || !destination->pu8Plane[0]) return null_pointer;

    const In8 luma = first_plane(*source), chroma = chroma_plane(*source);
    const Out8 out = first_plane(*destination);
    constexpr int u_place = format == format_nv12 ? 0 : 1;
    for (int y = 0; y < height; ++y) convert_row<u_place>(&luma(y, 0), &chroma(y / 2, 0), &out(y, 0), width / 2);
    return ok;
}
}

int nv12_to_bgr24(const KVIMOFFSCREEN* source, const KVIMOFFSCREEN* destination) {
    return convert<format_nv12>(source, destination);
}

int nv21_to_bgr24(const KVIMOFFSCREEN* source, const KVIMOFFSCREEN* destination) {
    return convert<format_nv21>(source, destination);
}
