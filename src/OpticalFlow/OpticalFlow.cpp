/*
 * Fits a homography from the reference to a gray frame: the frame first takes on the reference's
 * tones, then the tracker looks for its points there, and the pairs that differ in few enough bits
 * go to RANSAC.
 */
#include "OpticalFlow/OpticalFlow.h"

#include "common/match_histogram.h"

namespace {
constexpr int most_different = 44;   // bits of 256
}

std::vector<PointPair> getValidTrackPairs(const TrackerContext& tracker, int slot) {
    const TrackerContext::Frame& frame = tracker.frames[slot];
    std::vector<PointPair> pairs;
    for (int i = 0; i < tracker.pointCount(); ++i)
        if (frame.frameDist[i] >= 0 && frame.frameDist[i] <= most_different)
            pairs.push_back({{tracker.refX[i], tracker.refY[i]}, {frame.frameX[i], frame.frameY[i]}});
    return pairs;
}

Alignment alignGray(TrackerContext* tracker, int slot, Out8 gray, In8 reference, int tone_segments) {
    matchHistogram(gray, reference, tone_segments);
    Alignment found;
    found.status = too_few_pairs;
    found.tracked = tracker ? trackFrame(*tracker, slot, gray) : 0;
    // Also the way out without a tracker, which the next call would dereference. The status is
    // still too_few_pairs here.
    if (!found.tracked) return found;
    const std::vector<PointPair> pairs = getValidTrackPairs(*tracker, slot);
    found.pairs = int(pairs.size());
    if (found.pairs >= 3) found.status = calcPerspectiveMatrixRANSAC(gray.size(), pairs, found.homography);
    return found;
}
