/*
 * Checks how frames are described, without reading a pixel, and throws at the first thing that is
 * wrong.
 */
#include "burst/frames.h"

#include "burst/byte_channels.h"

void require_samples(const KVIMOFFSCREEN& image) {
    const int pitch = image.i32Pitch[0];
    // The pitch counts bytes: 100 samples need at least 200, and an odd pitch would start every
    // second row in the middle of a sample.
    require(image.pu8Plane[0] && (pitch == 0 || (pitch % 2 == 0 && pitch / 2 >= image.i32Width)), bad_argument);
}

void require_frame(const KVIMOFFSCREEN& frame) {
    require(is_raw_frame(frame) || is_yuv_frame(frame.u32PixelArrayFormat), unsupported_format);
    require(!frame_size(frame).empty(), bad_argument);
    if (is_raw_frame(frame)) return require_samples(frame);
    for (int channel = 0; channel < 3; ++channel) channel_of(frame, channel);   // which looks at its plane
}

void require_like(const KVIMOFFSCREEN& frame, const KVIMOFFSCREEN& other) {
    // Comes before the check of the format itself: a frame that differs from the other gives 2,
    // and an unknown format that both share gives 3.
    require(frame.u32PixelArrayFormat == other.u32PixelArrayFormat, bad_argument);
    require(frame_size(frame) == frame_size(other), bad_argument);
    require_frame(frame);
}

void require_burst(std::span<const KVIMOFFSCREEN> frames) {
    for (const KVIMOFFSCREEN& frame : frames) {
        // Frame 0 is compared with itself, which still checks it in full. An empty burst passes.
        require_like(frame, frames[0]);
        require(frame.i32Width % 2 == 0 && frame.i32Height % 2 == 0, bad_argument);
    }
}
