// Cleans up masks of 0 or 255, pixel by pixel or region by region.
//
//     mask_erode(mask, 1);
//     mask_dilate(mask, 1);                            // specks are gone
//     region_remove_small(region_label(mask, 8), mask, 64);
#pragma once
#include "common/region_label.h"

// By so many pixels to the left, right, above and below. Nothing comes in from outside the image.
void mask_erode(cv::Mat1b& mask, int passes);
void mask_dilate(cv::Mat1b& mask, int passes);

void region_remove_small(const _tag_RegionLabels& regions, cv::Mat1b& mask, int least_area);

// Adds every region of another mask that meets one of this mask, and 2 px around it. The last row stays as it is.
void region_grow_overlap(const _tag_RegionLabels& regions, cv::Mat1b& mask, const _tag_RegionLabels& others,
                         int least_area);

// Holes at the edge of the image count too.
void region_fill_holes(cv::Mat1b& mask, int largest_area);
