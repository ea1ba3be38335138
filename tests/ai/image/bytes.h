// Pictures of bytes in buffers that end with their last pixel, so that the sanitizer sees any read beyond it.
#pragma once
#include <random>
#include <vector>

#include "ai/image/planes.h"

using Levels = std::vector<uint8_t>;

// Owns the buffer that its view points into. The gap after each row but the last keeps 0xcd unless
// written, so comparing memory also catches stray writes between rows. Sizes come in pixels, but
// cols and pitch count bytes.
struct Bytes : Out8 {
    static constexpr uint8_t untouched = 0xcd;

    Bytes(cv::Size size, int channels = 1, int gap = 0)
        : memory(size_t(size.height * (size.width * channels + gap) - gap), untouched) {
        // The base is built before memory, so the view can only be set once the buffer exists.
        Out8::operator=({memory.data(), size.height, size.width * channels, size.width * channels + gap});
    }
    // A moved vector keeps its buffer, so data stays valid. Declaring this also rules out copies,
    // whose data would point into the source's buffer.
    Bytes(Bytes&&) = default;

    Levels memory;
};

// A level for each column and row.
template <class Level> Bytes drawn(cv::Size size, int channels, int gap, Level level) {
    Bytes bytes(size, channels, gap);
    for (int y = 0; y < bytes.rows; ++y)
        for (int x = 0; x < bytes.cols; ++x) bytes(y, x) = uint8_t(level(y, x));
    return bytes;
}

// Seeded by the area alone: equal arguments give equal bytes.
inline Bytes speckled(cv::Size size, int channels = 1, int gap = 0) {
    return drawn(size, channels, gap, [random = std::minstd_rand(size.area())](int, int) mutable { return random(); });
}

inline Bytes with_levels(cv::Size size, int channels, const Levels& levels) {
    return drawn(size, channels, 0, [&](int y, int x) { return levels.at(size_t(y * size.width * channels + x)); });
}

inline KVIMOFFSCREEN bgr_image(const Bytes& bytes) {
    return {format_bgr, bytes.cols / bgr_bytes, bytes.rows, {bytes.data}, {int32_t(bytes.pitch)}};
}

inline KVIMOFFSCREEN yuv_image(uint32_t format, const Bytes& luma, const Bytes& chroma) {
    return {format, luma.cols, luma.rows, {luma.data, chroma.data}, {int32_t(luma.pitch), int32_t(chroma.pitch)}};
}
