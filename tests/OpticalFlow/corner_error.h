// How far two transforms of a gray image are apart: px, at the corner where it is most.
#pragma once
#include <algorithm>

#include "common/homography.h"

const cv::Size size(1000, 750);   // of all gray images
const Homography identity;

inline double corner_error(const Homography& a, const Homography& b) {
    double worst = 0;
    for (const int x : {0, size.width})
        for (const int y : {0, size.height})
            worst = std::max(worst, cv::norm(a(cv::Point2d(x, y)) - b(cv::Point2d(x, y))));
    return worst;
}
