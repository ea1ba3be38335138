// Fuses differently exposed images of one scene, each pixel by its own weights, without seams where the weights change:
// coarse structure is mixed over wide areas, fine detail over narrow ones.
//
//     Laplacianblending(luminance, weights, out, portrait, 14, effect);      // reuses the first weights' pixels
//
// Images and weights are CV_16SC1 and of one size. Images come from the darkest exposure to the brightest; the weights
// of a pixel add up to 2^bits − 1 at most.
#pragma once
#include <vector>

#include <opencv2/core.hpp>

#include "common/records.h"

// The portrait is a mask of any size, or empty. Spare images, CV_16SC1, save getting new memory: that takes longer than
// the work in it. The result stays within 0 … 2^bits − 1 if clamped. A level reduction leaves out that many of the
// coarsest levels.
void Laplacianblending(const std::vector<cv::Mat>& pImgArray, const std::vector<cv::Mat>& pWeightmask, cv::Mat& out,
                       const cv::Mat& portrait, int bits, const effect_param& effect, std::vector<cv::Mat> spare = {},
                       bool clamp = true, int level_reduction = 0);

// The sum of images times weights, shifted right. All are continuous, and out may be one of them.
void calc_mul_image16s(const std::vector<cv::Mat>& image, const std::vector<cv::Mat>& weightmask, cv::Mat& out,
                       int shift);
