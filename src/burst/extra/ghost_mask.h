// Where an image shows something that the reference lacks: 255 there, else 0. Specks and thin lines don't count.
//
//     QHDRP_GhostMask({y, u, v}, {other_y, other_u, other_v}, mask);      // all planes of one size
#pragma once
#include <array>

#include "common/region_label.h"
#include "common/view.h"

using YuvPlanes = std::array<In8, 3>;

// The copy, if there is one, receives the mask with its small regions still in.
void QHDRP_GhostMask(const YuvPlanes& reference, const YuvPlanes& comparison, Out8 mask, Out8 copy = {});

// The first step of that: the pixels to which no pixel of the reference within the radius is similar.
void QHDRP_MatchMask(const YuvPlanes& reference, const YuvPlanes& comparison, Out8 mask, int radius);

// The regions of a mask whose pixels touch side by side.
_tag_RegionLabels QHDRP_LabelRegions(Out8 mask);
