/*
 * Changes masks in place, either by morphology with a small cross or by painting whole labelled
 * regions. Labels start at 1, and 0 stands for pixels outside the regions, which paint skips
 * before it asks its caller's choice. The labels must have the size of the mask.
 */
#include "dkr/deghost/mask_regions.h"

#include <vector>

#include <opencv2/imgproc.hpp>

namespace {
const cv::Mat& cross() {
    static const cv::Mat element = cv::getStructuringElement(cv::MORPH_CROSS, {3, 3});
    return element;
}

template <class Choice> void paint(cv::Mat1b& mask, uint8_t level, const _tag_RegionLabels& regions, Choice&& chosen) {
    for (int y = 0; y < mask.rows; ++y)
        for (int x = 0; x < mask.cols; ++x)
            if (const int label = regions.labels(y, x); label && chosen(label)) mask(y, x) = level;
}
}

void mask_erode(cv::Mat1b& mask, int passes) { cv::erode(mask, mask, cross(), {-1, -1}, passes); }
void mask_dilate(cv::Mat1b& mask, int passes) { cv::dilate(mask, mask, cross(), {-1, -1}, passes); }

void region_remove_small(const _tag_RegionLabels& regions, cv::Mat1b& mask, int least_area) {
    paint(mask, 0, regions, [&](int label) { return regions.region(label).area < least_area; });
}

void region_grow_overlap(const _tag_RegionLabels& regions, cv::Mat1b& mask, const _tag_RegionLabels& others,
                         int least_area) {
    // One entry more than there are regions, as label 0 is written here too where a pixel meets
    // nothing. That does no harm, because paint passes over label 0.
    std::vector<bool> meets(others.regions.size() + 1);
    for (int y = 0; y < mask.rows; ++y)
        for (int x = 0; x < mask.cols; ++x)
            if (const int label = regions.labels(y, x); label && regions.region(label).area >= least_area)
                meets[others.labels(y, x)] = true;

    cv::Mat1b grown = cv::Mat1b::zeros(mask.size());
    paint(grown, 255, others, [&](int label) { return meets[label]; });
    mask_dilate(grown, 2);
    // The dilation may have reached the last row, so it is cleared before the union.
    grown.row(mask.rows - 1) = uint8_t(0);
    mask |= grown;
}

void region_fill_holes(cv::Mat1b& mask, int largest_area) {
    // Labels the zeros by their four direct neighbors, so a diagonal line of mask pixels is enough
    // to close a hole.
    const _tag_RegionLabels holes = region_label(mask, 4, 0);
    paint(mask, 255, holes, [&](int label) { return holes.region(label).area <= largest_area; });
}
