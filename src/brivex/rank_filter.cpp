#include "brivex/rank_filter.h"

#include <opencv2/imgproc.hpp>

#include "brivex/core.h"

void qm::minMaxFilter(const cv::Mat& src, cv::Mat& dst, const int (&radius)[2], int flags) {
    QM_ASSERT(src.dims == 2);
    if (radius[0] == 0 || radius[1] == 0) {
        src.copyTo(dst);
        return;
    }
    const int depth = src.depth();
    if (depth > CV_64F) qm::error(cv::Error::BadDepth, "unknown src depth");

    const cv::Mat window(2 * std::max(radius[1], 0) + 1, 2 * std::max(radius[0], 0) + 1, CV_8UC1, cv::Scalar(1));
    const auto filter = flags & 1 ? cv::erode : cv::dilate;
    const auto run = [&](const cv::Mat& from, cv::Mat& to) {
        filter(from, to, window, {-1, -1}, 1, cv::BORDER_CONSTANT, cv::morphologyDefaultBorderValue());
    };
    if (depth == CV_8S || depth == CV_32S) {   // which OpenCV doesn't filter
        cv::Mat wide;
        src.convertTo(wide, depth == CV_8S ? CV_16S : CV_64F);
        run(wide, wide);
        wide.convertTo(dst, depth);
    } else {
        run(src, dst);
    }
}
