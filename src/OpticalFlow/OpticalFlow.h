// Aligns the frames of a burst to their reference, on small gray images.
//
//     const auto tracker = initTracker(nullptr, reference, frame_count);
//     const Alignment found = alignGray(tracker.get(), i, gray[i], reference);      // on any thread, a slot for each
//     if (found.status == 0) warp(frame[i], found.homography.scaled(4));
#pragma once
#include "OpticalFlow/ransac.h"
#include "OpticalFlow/tracker.h"
#include "OpticalFlow/valid_rect.h"

struct Alignment {
    int status = 0;          // of the fit (FitStatus), or too_few_pairs
    Homography homography;   // from the reference to the frame; plausible even when the fit failed
    int pairs = 0;           // points that look alike in both images,
    int tracked = 0;         // of so many that were found again
};
constexpr int too_few_pairs = 3;   // below three there is no fit

// Also gives the gray image the brightness of the reference. Without a tracker there are no pairs.
Alignment alignGray(TrackerContext* tracker, int slot, Out8 gray, In8 reference, int tone_segments = 10);

// The points of a slot whose surroundings look alike.
std::vector<PointPair> getValidTrackPairs(const TrackerContext& tracker, int slot);
