// What the surroundings of a point look like, as 256 comparisons: the same thing differs in few of them.
//
//     const int distance = calcHammingDistance(calcBinaryDescriptor(a, {30, 40}), calcBinaryDescriptor(b, {32, 41}));
#pragma once
#include "OpticalFlow/tracker.h"

// Beyond the image its edge goes on.
Descriptor calcBinaryDescriptor(In8 image, cv::Point at);

inline int calcHammingDistance(const Descriptor& a, const Descriptor& b) { return int((a ^ b).count()); }
