// Each sample becomes the smallest or the largest of those in a window around it, as far as the image reaches.
//
//     qm::minMaxFilter(response, highest, {10, 10}, 0);      // the largest of 21 x 21
#pragma once
#include <opencv2/core.hpp>

namespace qm {
// Radii across and down: when one is 0, the image is only copied; one below 0 leaves its axis out. Bit 0 of the flags:
// the smallest. Any number of channels, each by itself; destination may be source.
void minMaxFilter(const cv::Mat& src, cv::Mat& dst, const int (&radius)[2], int flags);
}
