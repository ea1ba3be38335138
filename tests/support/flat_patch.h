// A flat patch with noise in it: what a denoiser is measured on.
//
//     cv::Mat1w patch = flat_patch({640, 480}, 1500, 20);      // level and standard deviation
//     const double before = spread(patch);
//     denoise(patch);
//     EXPECT_GT(20 * std::log10(before / spread(patch)), 9);   // dB
#pragma once
#include <opencv2/core.hpp>

inline cv::Mat1w flat_patch(cv::Size size, double level, double sigma) {
    cv::Mat1w patch(size);
    cv::RNG random(5);
    for (uint16_t& sample : patch) sample = cv::saturate_cast<uint16_t>(level + random.gaussian(sigma));
    return patch;
}

inline double spread(const cv::Mat& image) {
    cv::Scalar mean, deviation;
    cv::meanStdDev(image, mean, deviation);
    return deviation[0];
}
