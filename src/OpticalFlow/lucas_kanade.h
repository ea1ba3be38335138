// Finds where one point of the tracker's reference has gone in another image: coarse to fine through the levels, by
// whole pixels first and by 1/16 pixel in the end.
//
//     const TrackedPoint point = calcOnePointOffsetXY(tracker, frame, 10, {x, y}, descriptor);
//     if (point.distance >= 0) ...
#pragma once
#include "OpticalFlow/tracker.h"

struct TrackedPoint {
    cv::Point2f at;
    int32_t distance;         // differing bits of the two descriptors, −1: lost
    Descriptor descriptor;
};

// The window that is compared reaches `radius` px to each side, and so far a point may move on each level.
TrackedPoint calcOnePointOffsetXY(const TrackerContext& tracker, const Pyramid& frame, int radius, cv::Point2f from,
                                  const Descriptor& descriptor);
