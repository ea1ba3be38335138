// A gray scene in levels of the brightest exposure: shadows, and a lamp at 3 to 8 times what is clipped there.
//
//     Exposures exposures(dark_scene(), {-4, -2, 0});
//     RAW_HDR hdr(exposures.records, 3, ...);
#pragma once
#include <cmath>
#include <vector>

#include "support/raw_over.h"

constexpr int full = 16383;
inline const cv::Size scene_size(1024, 768);
inline const cv::Point lamp(700, 250);
inline const cv::Rect inside_lamp(lamp.x - 30, lamp.y - 30, 60, 60);

inline cv::Mat1f dark_scene() {
    constexpr int lamp_radius = 50;
    cv::Mat1f scene(scene_size);
    for (int y = 0; y < scene.rows; ++y)
        for (int x = 0; x < scene.cols; ++x) {
            const double wave = std::sin(x * 0.11) * std::cos(y * 0.07);
            const bool in_lamp = std::hypot(x - lamp.x, y - lamp.y) < lamp_radius;
            scene(y, x) = float(in_lamp ? full * (5.5 + 2.5 * wave) : 600 * (1 + 0.6 * wave));
        }
    return scene;
}

// Aligned exposures of a scene, as the stages before fusion leave them.
struct Exposures {
    explicit Exposures(const cv::Mat1f& scene, const std::vector<float>& ev = {-4, -2, 0}) {
        for (const float by : ev) {
            cv::Mat1w frame;
            cv::Mat(cv::min(scene * std::exp2(by), full)).convertTo(frame, CV_16U);
            frames.push_back(frame);
            _tag_RAWImage record = raw_over(frame);
            record.ev = by;
            record.totalGain = 4;
            records.push_back(record);
        }
    }
    std::vector<cv::Mat1w> frames;
    std::vector<_tag_RAWImage> records;
};

inline double correlation(const cv::Mat& a, const cv::Mat& b) {
    cv::Mat1f x, y;
    a.convertTo(x, CV_32F);
    b.convertTo(y, CV_32F);
    x -= cv::mean(x)[0];
    y -= cv::mean(y)[0];
    return x.dot(y) / std::sqrt(x.dot(x) * y.dot(y));
}
