// Corners of a gray image that are worth tracking, and a fingerprint of what lies around a point.
//
//     const std::vector<cv::Point2f> corners = brivex_harris_corners(gray);
//     const std::vector<Descriptor> prints = brivex_brief_descriptors(gray, corners);
//     (prints[0] ^ prints[1]).count()                                     // how far apart two of them are: 0 … 256
#pragma once
#include <bitset>
#include <vector>

#include <opencv2/core.hpp>

using Descriptor = std::bitset<256>;

// The strongest first, spread over the image: at most 97, and none when there are fewer than 4 to choose from.
std::vector<cv::Point2f> brivex_harris_corners(const cv::Mat& gray);

// Points outside the image have an empty one.
std::vector<Descriptor> brivex_brief_descriptors(const cv::Mat& gray, const std::vector<cv::Point2f>& points);
