// How a frame lies against the reference: a place (x, y) of the reference is found in the frame at
// (A·(x, y) + t) / (1 − p·(x, y)).
//
//     const cv::Matx33d h = found.scaled(4).matrix();      // found on images a quarter as large
#pragma once
#include <opencv2/core.hpp>

struct Homography {
    cv::Matx22d A = cv::Matx22d::eye();
    cv::Vec2d t = {0, 0};
    cv::Vec2d p = {0, 0};

    cv::Point2d operator()(cv::Point2d at) const {
        const cv::Vec2d v = A * cv::Vec2d(at.x, at.y) + t;
        const double d = 1 - p[0] * at.x - p[1] * at.y;
        return {v[0] / d, v[1] / d};
    }
    // The same for images that are larger by a factor.
    Homography scaled(double factor) const { return {A, t * factor, p / factor}; }
    cv::Matx33d matrix() const { return {A(0, 0), A(0, 1), t[0], A(1, 0), A(1, 1), t[1], -p[0], -p[1], 1}; }
};
