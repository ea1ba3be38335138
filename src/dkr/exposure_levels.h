// The order of a burst by exposure, and the levels in it: frames less than a quarter of an EV apart have one exposure.
//
//     sort_by_exposure(frames);
//     ev_from_exposure(frames);
//     if (const auto levels = find_levels(frames)) ...      // views into the frames
#pragma once
#include <optional>
#include <span>
#include <vector>

#include "common/records.h"

constexpr float same_exposure = 0.25f;   // EV

struct ExposureLevels {
    std::span<_tag_RAWImage> darkest;    // one frame; none where a burst has two levels
    std::span<_tag_RAWImage> middle;     // at least one. The last ones may have drifted away from the others
    std::span<_tag_RAWImage> brightest;  // at least two
};

// By the caller's EV. Frames of one EV begin with those that were taken next to the second-darkest one.
void sort_by_exposure(std::vector<_tag_RAWImage>& frames);
// In place of the caller's: 0 for the brightest frame.
void ev_from_exposure(std::vector<_tag_RAWImage>& frames);
// Leaves one frame of the darkest of three levels. Nothing where the burst doesn't have the levels above.
std::optional<ExposureLevels> find_levels(std::vector<_tag_RAWImage>& frames);

// Where a brighter level begins.
inline bool next_level(const _tag_RAWImage& frame, const _tag_RAWImage& next) {
    return next.ev - frame.ev > same_exposure;
}

// EV, gains and shutter: for a frame that has got the samples of another one.
void copy_exposure(const _tag_RAWImage& from, _tag_RAWImage& to);
