// How each frame lies against the reference as a whole: corners of the reference are tracked into it, and most of them
// agree on a transform.
#include <opencv2/video/tracking.hpp>

#include "brivex/core.h"
#include "brivex/corners.h"
#include "brivex/ransac.h"
#include "brivex/work.h"
#include "common/view.h"

namespace {
const cv::Size window(21, 21);

// Luminance at half the size, as the eye sees it.
cv::Mat gray_of(const qm_brivex_work& work, InS16 luma) {
    cv::Mat gray = qm::matrix(work.brows / 4, work.bcols / 4, CV_8UC1);
    const Out8 out = gray;
    for (int y = 0; y < out.rows; ++y) {
        const int16_t* const top = &luma(2 * y, 0);
        const int16_t* const bottom = &luma(2 * y + 1, 0);
        for (int x = 0; x < out.cols; ++x)
            out(y, x) = work.gamma8[size_t((top[2 * x] + top[2 * x + 1] + bottom[2 * x] + bottom[2 * x + 1] + 2) >> 2)];
    }
    return gray;
}

int pyramid_of(const cv::Mat& gray, std::vector<cv::Mat>& pyramid, bool derivatives) {
    return cv::buildOpticalFlowPyramid(gray, pyramid, window, 2, derivatives, cv::BORDER_REFLECT_101,
                                       cv::BORDER_CONSTANT, false);
}

struct brivex_homography_body {
    explicit brivex_homography_body(const qm_brivex_work& work) : work(work) {
        const cv::Mat gray = gray_of(work, work.luma[0]);
        corners = brivex_harris_corners(gray);
        descriptors = brivex_brief_descriptors(gray, corners);
        level = pyramid_of(gray, refpyrd, true);
    }

    // From places of the reference to those of the frame, at half the frame's size.
    bool operator()(size_t frame, cv::Matx33d& h) const {
        if (corners.empty()) return false;
        const cv::Mat gray = gray_of(work, work.luma[frame]);
        std::vector<cv::Mat> pyramid;
        const int lv = pyramid_of(gray, pyramid, false);
        QM_ASSERT(lv == level);
        std::vector<cv::Point2f> tracked, from, to;
        std::vector<uint8_t> status, mask;
        cv::calcOpticalFlowPyrLK(refpyrd, pyramid, corners, tracked, status, cv::noArray(), window, level,
                                 {cv::TermCriteria::COUNT + cv::TermCriteria::EPS, 20, 0.01}, 0, 1e-5);
        const std::vector<Descriptor> found = brivex_brief_descriptors(gray, tracked);
        for (size_t i = 0; i < corners.size(); ++i)
            if (status[i] && (descriptors[i] ^ found[i]).count() < 85) {
                from.push_back(corners[i]);
                to.push_back(tracked[i]);
            }
        if (from.size() < 9 || !brivex_ransac_homography({30, 2.5f, 0.995f}, from, to, h, mask)) return false;
        h(0, 2) *= 2;   // from a quarter of the size to half of it
        h(1, 2) *= 2;
        h(2, 0) *= 0.5;
        h(2, 1) *= 0.5;
        return true;
    }

    const qm_brivex_work& work;
    std::vector<cv::Point2f> corners;
    std::vector<Descriptor> descriptors;
    std::vector<cv::Mat> refpyrd;
    int level;
};
}

void brivex_homography(qm_brivex_work& work) {
    work.homography.assign(size_t(work.count), cv::Matx33d(1, 0, 0, 0, 1, 0, 0, 0, -1));
    if (work.count < 2) return;
    const brivex_homography_body body(work);
    each_in_turn(1, work.count, [&](int i) {
        cv::Matx33d found;
        if (body(size_t(i), found)) work.homography[size_t(i)] = found;
    });
}
