// A Bayer frame in colour, the matrix that corrects its colours, and green alone.
//
//     cv::Mat rgb(raw.size(), CV_16SC3);
//     raw_engine::demosaic(raw, rgb, QBP_RGGB, raw_engine::method_bilinear);
//     raw_engine::linear_srgb(rgb, matrix, 14);
//
// Channels are R, G, B, whatever the pattern.
#pragma once
#include <opencv2/core.hpp>

namespace raw_engine {

enum Method {
    method_ahd = 0,        // and any number that isn't listed
    method_bilinear = 1,   // the quickest by far. Edge rows repeat the row beside them
    method_ppg = 2,        // red and blue can fall below 0 beside edges: read its result as signed
    method_rcd = 3,        // the most exact
};

// Takes 16-bit samples of an even width and height; out has the size of raw and three 16-bit channels. An unknown
// pattern counts as BGGR.
void demosaic(const cv::Mat& raw, cv::Mat& out, int pattern, int method);

// In place. The matrix holds, row by row, what each output channel takes of R, G and B; results are 0 … 2^bits − 1.
void linear_srgb(cv::Mat& image, const float* matrix, int bits);

}

// Green at every sample: where the frame has another colour, the mean of the greens beside it. Returns it in the type
// of the frame.
cv::Mat bayer_interG_bilinear(const cv::Mat& src, int pattern);
