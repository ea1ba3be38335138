/*
 * Marks each pixel of the comparison that finds nothing similar in a small window of the
 * reference, then tidies the mask: it is eroded, loses its small regions and grows back by the
 * same step. Rows are matched in parallel, so the mask must not share memory with the reference,
 * whose neighbouring rows are still being read.
 */
#include "burst/extra/ghost_mask.h"

#include <cstdlib>

#include "burst/extra/mask_distance.h"
#include "common/parallel.h"

namespace {
constexpr int luma_tolerance = 9, chroma_tolerance = 4;

void QHDRP_LabelsToMask(const _tag_RegionLabels& found, Out8 mask) {
    for (int y = 0; y < mask.rows; ++y)
        for (int x = 0; x < mask.cols; ++x) mask(y, x) = found.labels(y, x) ? 255 : 0;
}
}

void QHDRP_MatchMask(const YuvPlanes& reference, const YuvPlanes& comparison, Out8 mask, int radius) {
    const auto has_match = [&](int y, int x) {
        for (int row = std::max(y - radius, 0); row <= std::min(y + radius, mask.rows - 1); ++row)
            for (int col = std::max(x - radius, 0); col <= std::min(x + radius, mask.cols - 1); ++col) {
                // One and the same reference pixel has to agree in all three planes. Luma 109 is
                // similar to 100, while 110 is not, whatever the chroma.
                const auto apart = [&](size_t p) { return std::abs(reference[p](row, col) - comparison[p](y, x)); };
                if (apart(0) <= luma_tolerance && std::max(apart(1), apart(2)) <= chroma_tolerance) return true;
            }
        return false;
    };
    parallel_rows(mask.rows, [&](int y) {
        for (int x = 0; x < mask.cols; ++x) mask(y, x) = has_match(y, x) ? 0 : 255;
    });
}

_tag_RegionLabels QHDRP_LabelRegions(Out8 mask) {
    return region_label(cv::Mat1b(mask.rows, mask.cols, mask.data, size_t(mask.pitch)), 4);
}

void QHDRP_GhostMask(const YuvPlanes& reference, const YuvPlanes& comparison, Out8 mask, Out8 copy) {
    QHDRP_MatchMask(reference, comparison, mask, 1);
    QHDRP_MaskErode(mask, 1);
    if (copy.data) {
        copy_rows(mask, copy);
        QHDRP_MaskDilate(copy, 1);
    }
    // Sizes are judged after the erosion: a square of 5 x 5 has shrunk to 9 pixels, below the
    // least area, while 6 x 6 keeps 16 and grows back to 32.
    _tag_RegionLabels found = QHDRP_LabelRegions(mask);
    QHDRP_FilterRegions(found, {.minArea = 10, .maxArea = mask.size().area(),
                                .minSide = 2, .maxSide = std::max(mask.cols, mask.rows)});
    QHDRP_LabelsToMask(found, mask);
    QHDRP_MaskDilate(mask, 1);
}
