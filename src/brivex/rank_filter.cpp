/*
 * Runs OpenCV's erosion or dilation with a full rectangle, which gives the smallest or largest
 * sample of the window. Depths it doesn't take are copied to a wider type, filtered there and
 * copied back.
 */
#include "brivex/rank_filter.h"

#include <opencv2/imgproc.hpp>

#include "brivex/core.h"

namespace {
void filter(const cv::Mat& src, cv::Mat& dst, const cv::Mat& window, bool smallest) {
    const auto run = smallest ? cv::erode : cv::dilate;
    // The default border value keeps places outside the image from winning, and the isolated
    // border keeps a part of a larger matrix from seeing its surroundings.
    run(src, dst, window, {-1, -1}, 1, cv::BORDER_CONSTANT | cv::BORDER_ISOLATED, cv::morphologyDefaultBorderValue());
}

// By way of a type that OpenCV does filter. Its own conversion from 32 bits to double loses bits on Arm.
template <class Sample, class Wide>
void filter_as(const cv::Mat& src, cv::Mat& dst, const cv::Mat& window, bool smallest) {
    cv::Mat wide(src.size(), CV_MAKETYPE(cv::DataType<Wide>::depth, src.channels()));
    const int samples = src.cols * src.channels();
    for (int y = 0; y < src.rows; ++y) std::copy_n(src.ptr<Sample>(y), samples, wide.ptr<Wide>(y));
    filter(wide, wide, window, smallest);
    // The source has been copied in full by now, so the destination may be the same matrix.
    dst.create(src.size(), src.type());
    for (int y = 0; y < src.rows; ++y) std::copy_n(wide.ptr<Wide>(y), samples, dst.ptr<Sample>(y));
}
}

void qm::minMaxFilter(const cv::Mat& src, cv::Mat& dst, const int (&radius)[2], int flags) {
    QM_ASSERT(src.dims == 2);
    if (radius[0] == 0 || radius[1] == 0) {
        src.copyTo(dst);
        return;
    }
    // A negative radius makes that side 1: {2, -1} gives one row of 5 columns.
    const cv::Mat window(2 * std::max(radius[1], 0) + 1, 2 * std::max(radius[0], 0) + 1, CV_8UC1, cv::Scalar(1));
    const bool smallest = flags & 1;
    switch (src.depth()) {
    case CV_8S: return filter_as<int8_t, int16_t>(src, dst, window, smallest);
    case CV_32S: return filter_as<int32_t, double>(src, dst, window, smallest);
    case CV_16F: qm::error(cv::Error::BadDepth, "unknown src depth");
    default: return filter(src, dst, window, smallest);
    }
}
