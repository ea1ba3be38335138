// How each frame lies against the reference as a whole: where noise misleads the matching, that is the better guess.
#include <opencv2/imgproc.hpp>

#include "common/dump.h"
#include "common/log.h"
#include "raw_mf/mf_impl.h"
#include "OpticalFlow/OpticalFlow.h"

namespace {
bool dumps_images() { return g_loglevel >= 4; }

// A copy: the image itself is still needed as it is.
cv::Mat with_points(const cv::Mat& gray, const std::vector<float>& x, const std::vector<float>& y) {
    cv::Mat copy = gray.clone();
    draw_feature_points(copy.data, copy.cols, copy.rows, int(copy.step[0]), x.data(), y.data(), int(x.size()));
    return copy;
}

void dump_reference(const cv::Mat& gray, const TrackerContext* tracker) {
    const cv::Mat marked = tracker ? with_points(gray, tracker->refX, tracker->refY) : gray;
    save_mat_dump(marked, "%s/w_gray_%d_ref.jpg", mf_dump_prefix, 0);
}

void dump_frame(const cv::Mat& gray, const TrackerContext* tracker, int frame) {
    std::vector<float> x, y;
    if (tracker)
        for (const PointPair& pair : getValidTrackPairs(*tracker, frame)) {
            x.push_back(pair.frame.x);
            y.push_back(pair.frame.y);
        }
    save_mat_dump(with_points(gray, x, y), "%s/w_gray_%d.jpg", mf_dump_prefix, frame);
}
}

void MF_Impl::get_homo_martix() {
    quarterGray.resize(size_t(frameCount));
    cv::pyrDown(gray[0], quarterGray[0]);
    const auto tracker = initTracker(nullptr, quarterGray[0], frameCount);   // without one no frame gets a homography
    if (dumps_images()) dump_reference(quarterGray[0], tracker.get());

    parallel_rows(frameCount - 1, [&](int other) {
        const size_t i = size_t(other) + 1;
        cv::pyrDown(gray[i], quarterGray[i]);
        const Alignment found = alignGray(tracker.get(), int(i), quarterGray[i], quarterGray[0], toneSegments);
        homographies[i] = found.homography.scaled(2).matrix();
        if (found.status != fit_done) homographies[i](2, 2) = 0;
        if (dumps_images()) dump_frame(quarterGray[i], tracker.get(), int(i));
    });
}
