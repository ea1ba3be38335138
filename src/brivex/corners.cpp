/*
 * Finds corners in three passes: local peaks of the Harris response, a selection that spreads them
 * over the image, and a shift to sub-pixel positions. The descriptors are made separately, for
 * whatever points the caller passes, by comparing pairs of pixels in a blurred copy. Results keep
 * the order of the points, so an index means the same in both lists.
 */
#include "brivex/corners.h"

#include <algorithm>
#include <limits>

#include <opencv2/imgproc.hpp>

#include "brivex/core.h"
#include "brivex/rank_filter.h"
#include "common/descriptor_pairs.h"
#include "common/fixed_point.h"
#include "common/sort.h"
#include "common/view.h"

namespace {
struct Candidate {
    float response;
    cv::Point at;
};

// The strongest within 10 px, in falling order; of equal ones the last of the image comes first.
std::vector<Candidate> local_maxima(const cv::Mat& gray) {
    cv::Mat response, highest;
    cv::cornerHarris(gray, response, 3, 3, 0.04, cv::BORDER_REPLICATE);
    qm::minMaxFilter(response, highest, {10, 10}, 0);
    const InF here = response, around = highest;
    std::vector<Candidate> found;
    // Runs backwards so that the stable sort leaves later pixels first among equals. The outermost
    // 3 px are left out. In a flat area each pixel equals the maximum around it and is a candidate
    // too.
    for (int y = gray.rows - 4; y >= 3; --y)
        for (int x = gray.cols - 4; x >= 3; --x)
            if (here(y, x) == around(y, x)) found.push_back({here(y, x), {x, y}});
    sort_keeping_order(found, [](const Candidate& a, const Candidate& b) { return a.response > b.response; });
    return found;
}

// Corners keep a distance of a cell's side from one another. A cell takes a second one only when it is at least half as
// strong as the first.
std::vector<cv::Point2f> spread(const std::vector<Candidate>& candidates, cv::Size size) {
    constexpr size_t most = 97;
    // For 640×480 this is 40, which makes 16×12 cells. The longer side must be at least 16 px, or
    // the divisions below would be by zero.
    const int side = std::max(size.width, size.height) / 16;
    cv::Mat1f least((size.height + side - 1) / side, (size.width + side - 1) / side,
                    -std::numeric_limits<float>::infinity());
    std::vector<cv::Point> chosen;
    for (const auto& [response, at] : candidates) {
        if (chosen.size() == most) break;
        float& threshold = least(at / side);
        // Squares are compared, which saves the root. At side 40, an offset of (24, 32) gives
        // exactly 1600 and is still far enough.
        const auto too_near = [&](cv::Point other) { return (at - other).dot(at - other) < side * side; };
        if (response < threshold || std::ranges::any_of(chosen, too_near)) continue;
        // Minus infinity marks a cell without a corner. Candidates come in falling order, so the
        // first one accepted sets the bar: after 0.8, the cell takes nothing below 0.4. One
        // refused for nearness sets none.
        if (std::isinf(threshold)) threshold = response * 0.5f;
        chosen.push_back(at);
    }
    return {chosen.begin(), chosen.end()};
}
}

std::vector<cv::Point2f> brivex_harris_corners(const cv::Mat& gray) {
    const std::vector<Candidate> candidates = local_maxima(gray);
    // This counts candidates; the selection below may still leave fewer than 4.
    if (candidates.size() < 4) return {};
    std::vector<cv::Point2f> corners = spread(candidates, gray.size()), refined = corners;
    cv::cornerSubPix(gray, refined, {2, 2}, {-1, -1}, {cv::TermCriteria::COUNT + cv::TermCriteria::EPS, 10, 0.01});
    // Covers x from 8 to cols − 8, both included. The test uses the position before refinement,
    // and corners outside keep their whole-pixel place.
    const cv::Rect inside(8, 8, gray.cols - 15, gray.rows - 15);   // nearer to the border there is too little to go by
    for (size_t i = 0; i < corners.size(); ++i)
        if (inside.contains(cv::Point(int(corners[i].x), int(corners[i].y)))) corners[i] = refined[i];
    return corners;
}

std::vector<Descriptor> brivex_brief_descriptors(const cv::Mat& src, const std::vector<cv::Point2f>& points) {
    constexpr int border = 14;
    const int rows = src.rows, cols = src.cols;
    QM_ASSERT(src.type() == CV_8UC1);
    QM_ASSERT(rows > border && cols >= border);
    cv::Mat blurred, bordered;
    // Blurring makes each comparison one of 7×7 averages, so that a single noisy pixel seldom
    // flips a bit.
    cv::boxFilter(src, blurred, -1, {7, 7}, {-1, -1}, true, cv::BORDER_REFLECT_101);
    cv::copyMakeBorder(blurred, bordered, border, border, border, border, cv::BORDER_REPLICATE);

    const In8 image = bordered;
    std::vector<Descriptor> descriptors(points.size());
    for (size_t i = 0; i < points.size(); ++i) {
        const int x = to_int(points[i].x + 0.5f), y = to_int(points[i].y + 0.5f);
        // The skipped point keeps its all-zero entry, so later descriptors stay at their points'
        // indices.
        if (x < 0 || x >= cols || y < 0 || y >= rows) continue;
        const auto at = [&](int row, int column) { return image(y + border + row, x + border + column); };
        for (size_t bit = 0; bit < 256; ++bit) {
            const DescriptorPair& pair = descriptor_pairs[bit];
            // Equal values give 0, so a perfectly flat surrounding also yields an empty
            // descriptor.
            descriptors[i][bit] = at(pair.a, pair.b) < at(pair.c, pair.d);
        }
    }
    return descriptors;
}
