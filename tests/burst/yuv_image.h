// A YUV frame in any layout, with gaps behind its rows, made of planes that a test can read and write.
#pragma once
#include <array>

#include <opencv2/core.hpp>

#include "norvale_vrl.h"

using Yuv = std::array<cv::Mat1b, 3>;   // chroma at its own size

// Odd sizes round down: 7 x 5 has chroma of 3 x 2 in 1537 and 3 x 5 in 1539.
inline cv::Size chroma_size(uint32_t format, cv::Size size) {
    const bool half_height = format == 1537 || format == 2049 || format == 2050;
    return format == 1540 || format == 513 ? size : cv::Size(size.width / 2, size.height / (half_height ? 2 : 1));
}

inline Yuv flat_yuv(uint32_t format, cv::Size size, uint8_t y, uint8_t u, uint8_t v) {
    return {cv::Mat1b(size, y), cv::Mat1b(chroma_size(format, size), u), cv::Mat1b(chroma_size(format, size), v)};
}

// The seed is fixed, so the same layout and size give the same samples on every call.
inline Yuv random_yuv(uint32_t format, cv::Size size) {
    Yuv yuv = flat_yuv(format, size, 0, 0, 0);
    cv::RNG random(3);
    for (cv::Mat1b& plane : yuv) random.fill(plane, cv::RNG::UNIFORM, 0, 256);
    return yuv;
}

// The plane pointers lead into the matrices held here. A copy of the base alone stays usable only
// as long as those matrices live.
struct YuvImage : KVIMOFFSCREEN {
    std::vector<cv::Mat> planes;

    YuvImage(uint32_t format, const Yuv& yuv) : KVIMOFFSCREEN{format, yuv[0].cols, yuv[0].rows, {}, {}} {
        const auto interleaved = [](const std::vector<cv::Mat>& parts) {
            cv::Mat all;
            cv::merge(parts, all);
            return all.reshape(1);
        };
        const auto& [y, u, v] = yuv;
        if (format == 513) planes = {interleaved({y, u, v})};
        else if (format == 1281) planes = {interleaved({y, interleaved({u, v})})};
        else if (format == 2050) planes = {y, interleaved({v, u})};
        else if (format == 2049 || format == 2051) planes = {y, interleaved({u, v})};
        else planes = {y, u, v};
        for (size_t i = 0; i < planes.size(); ++i) {
            // The gaps hold 77 and differ in width from plane to plane, so a reader that mixes up
            // pitches, or takes the width for one, picks up wrong samples.
            const cv::Mat wider = cv::Mat1b(planes[i].rows, planes[i].cols + 3 + int(i), uint8_t(77));
            planes[i].copyTo(wider.colRange(0, planes[i].cols));
            planes[i] = wider.colRange(0, planes[i].cols);
            pu8Plane[i] = planes[i].data;
            i32Pitch[i] = int32_t(planes[i].step[0]);
        }
    }
};
