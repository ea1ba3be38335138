// The perspective transform that most pairs of points agree on, while some are wrong. Equal calls give equal results.
//
//     cv::Matx33d model;
//     std::vector<uint8_t> mask;                                            // 1: the pair agrees
//     if (brivex_ransac_homography({30, 2.5f, 0.995f}, from, to, model, mask)) ...
#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include <opencv2/core.hpp>

struct RansacParams {
    int iterations;      // at most
    float threshold;     // px by which a pair may miss
    float confidence;    // at which the search ends: 0 … 1
};

using Points = std::span<const cv::Point2f>;

// False when there is none. Otherwise the model fits all pairs of the mask.
bool brivex_ransac_homography(const RansacParams& params, Points from, Points to, cv::Matx33d& model,
                              std::vector<uint8_t>& mask);

// Whether a few pairs can stand for a transform: no three points on a line, and none mirrored.
bool brivex_check_subset(Points from, Points to);

// The best fit to all pairs. False when they don't tell one; the model is then as it was.
bool brivex_homography_kernel(Points from, Points to, cv::Matx33d& model);
