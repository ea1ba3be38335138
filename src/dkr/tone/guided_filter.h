// Smooths an image without blurring it across the edges of another one, its guide: in each window of 2·radius + 1
// pixels the result follows the straight line through the guide that fits the input best.
//
//     kvim_guided_filter_mt(gray, gains, 2, gains, 4.0);       // out may be the input
//
// The guide is CV_8UC1. Beyond an edge the pixels at it repeat.
#pragma once
#include <opencv2/core.hpp>

enum class GuidedMode { floating, integer };

// Input and output are CV_16SC1. Writes inside the area alone; an empty one is the whole image. Windows in which the
// guide varies by much less than epsilon, a variance, are averaged. Integer mode has its own epsilon, and is for inputs
// of up to 255.
void kvim_guided_filter_mt(const cv::Mat& guide, const cv::Mat& in, int radius, cv::Mat& out, double epsilon,
                           GuidedMode mode = GuidedMode::floating, cv::Rect area = {});

// The lines themselves, for a guide of the caller's choice: (slope · guide + offset + 512) >> 10. The input is CV_8UC1,
// slopes are CV_16SC1 and offsets CV_32SC1.
void kvim_guided_filter_coef(const cv::Mat& guide, const cv::Mat& in, int radius, cv::Mat& slope, cv::Mat& offset,
                             float epsilon, cv::Rect area = {});
