// Fits a homography to pairs of points of which many may be wrong.
//
//     Homography found;
//     int status = calcPerspectiveMatrixRANSAC(gray.size(), pairs, found);
//
// The same pairs always give the same result.
#pragma once
#include <span>

#include "common/homography.h"

// The same thing in the reference and in the frame, px.
struct PointPair {
    cv::Point2f reference, frame;
};

enum FitStatus {
    fit_done = 0,
    fit_implausible = -1,    // the pairs disagree: the identity
    fit_too_few = -2,        // below five pairs their mean shift, when it is plausible; also when no five lie apart
    fit_degenerate = -3,     // points on a line
};

// `size` is that of the images. Always leaves a plausible transform.
int calcPerspectiveMatrixRANSAC(cv::Size size, std::span<const PointPair> pairs, Homography& found);

// The closest one to all pairs, plausible or not.
int calcPerspectiveMatrix(std::span<const PointPair> pairs, Homography& found);

// Keeps the image nearly as it is: sides within 5 % of their length, turned by less than 4 degrees.
bool checkPerspectivePlausible(cv::Size size, const Homography& transform);

// Rounds after which five right pairs have been drawn together with 99 % certainty, when this share of all is right.
int updateIterNum5(double share);
