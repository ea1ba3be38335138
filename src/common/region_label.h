// The connected regions of a mask, each with its area and its box.
//
//     const _tag_RegionLabels found = region_label(mask, 8);
//     for (const _tag_RegionInfo& region : found.regions) ... found.labels(region.box()) == region.label() ...
//
// To label a window, pass that part of the mask: labels and boxes count from its corner.
#pragma once
#include <vector>

#include <opencv2/core.hpp>

struct _tag_RegionInfo {
    int32_t area;                       // px
    int32_t index;                      // among the regions, from 0
    int32_t xmin, ymin, xmax, ymax;     // all of them inside

    int label() const { return index + 1; }
    cv::Rect box() const { return {xmin, ymin, xmax - xmin + 1, ymax - ymin + 1}; }
};

struct _tag_RegionLabels {
    std::vector<_tag_RegionInfo> regions;   // as they are met from the top down, in each row from right to left
    cv::Mat1s labels;                       // 0: in no region

    const _tag_RegionInfo& region(int label) const { return regions[size_t(label - 1)]; }
};

// Pixels of the foreground value that touch side by side (4), or also at a corner (any other connectivity). At most
// capacity − 1 places where a region seems to begin are followed: what begins later belongs to none. The capacity is
// 1 … 32768.
_tag_RegionLabels region_label(const cv::Mat1b& mask, int connectivity, uint8_t foreground = 255, int capacity = 256);

struct RegionLimits {
    int minArea, maxArea;   // px; both are still kept
    int minSide, maxSide;   // both sides of a kept box are longer than the first, and no longer than the second
};

// Removes the regions beyond the limits. The others keep their order and are numbered anew, in the labels too.
void QHDRP_FilterRegions(_tag_RegionLabels& found, const RegionLimits& limits);
