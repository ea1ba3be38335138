/*
 * Tests how calc_hard_masks shares out the weight of three frames in each pixel of a thumbnail.
 * Thumbnails holds the inputs in a neutral state; a test draws ghosts, highlights or brightness on
 * them, calls make_masks and reads the three weights with at(). A whole weight is 255 for the
 * first frame and 128 for the other two.
 */
#include <gtest/gtest.h>

#include <array>

#include "dkr/deghost/hard_masks.h"
#include "support/run_settings.h"

namespace {
// Three dark frames in which nothing has moved, to draw on.
struct Thumbnails {
    static cv::Mat1b flat(int level) { return cv::Mat1b(100, 160, uint8_t(level)); }

    void make_masks(int mode = 1) {
        const RunSettings settings(mode);
        calc_hard_masks({flat(50), flat(50), flat(50)}, brights, masks, reference, QBP_GRBG, 14, ghosts, highlights);
    }
    std::array<int, 3> at(int x, int y) const {
        return {masks[0].at<uint8_t>(y, x), masks[1].at<uint8_t>(y, x), masks[2].at<uint8_t>(y, x)};
    }

    // Each flat() call makes an image of its own, so drawing on one of the three leaves the others
    // alone. The reference is four times as wide and high as these thumbnails.
    std::vector<cv::Mat> brights = {flat(50), flat(50), flat(50)}, masks;
    cv::Mat1w reference = cv::Mat1w(400, 640, uint16_t(1000));
    cv::Mat ghosts = flat(0), highlights = flat(0);
};
}

TEST(HardMasks, OneFrameHoldsAGhost) {
    for (const int mode : {1, 1651}) {
        Thumbnails drawn;
        drawn.ghosts(cv::Rect(0, 0, 50, 50)) = 255;
        // A ghost marked with 1 counts as much as one marked with 255.
        drawn.ghosts(cv::Rect(110, 0, 50, 50)) = 1;
        drawn.highlights(cv::Rect(110, 0, 50, 100)) = 255;        // the lower half hasn't moved
        drawn.brights[2](cv::Rect(0, 0, 30, 30)) = 255;
        drawn.make_masks(mode);
        // A ghost alone leaves its weight to the third frame, even where that one is bright; a
        // ghost that is a highlight too leaves it to the second. A highlight without a ghost
        // changes nothing.
        EXPECT_EQ(drawn.at(10, 10), (std::array{0, 0, 128}));
        EXPECT_EQ(drawn.at(150, 10), (std::array{0, 128, 0}));
        EXPECT_EQ(drawn.at(150, 90), (std::array{255, 128, 128}));
        // The ghost ends at x = 49, so 53 is the fourth pixel beyond it and 54 the fifth.
        EXPECT_EQ(drawn.at(53, 10)[0], mode == 1651 ? 0 : 255);   // its ghosts are 4 px wider
        EXPECT_EQ(drawn.at(54, 10)[0], 255);
    }
}

TEST(HardMasks, EndSoftlyWhereAFrameIsNearlyClipped) {
    // Of nine columns, five lie outside the clipped part: three are whole, and two are the rim.
    const struct { int beside, rim; } cases[] = {{180, 128}, {181, 98}, {229, 2}};
    for (const auto& [beside, rim] : cases) {
        Thumbnails drawn;
        for (cv::Mat& bright : drawn.brights) {
            bright = beside;
            bright.colRange(80, 160) = 230;
            // Too small to count: its centre has to get the same weights as the clipped part
            // around it.
            bright(cv::Rect(130, 50, 3, 3)) = 0;                  // a speck
        }
        drawn.make_masks();
        EXPECT_EQ(drawn.at(20, 50), (std::array{255, 128, 128}));
        EXPECT_EQ(drawn.at(79, 50)[0], 255);
        // The mean over columns 75 to 83, of which 80 to 83 are clipped and add 0. For 181 that is
        // (3 * 128 + 2 * 98) / 9 = 64.4, so 64.
        EXPECT_EQ(drawn.at(79, 50)[1], cvRound((3 * 128 + 2 * rim) / 9.0)) << beside;
        EXPECT_EQ(drawn.at(131, 51), (std::array{255, 0, 0}));
    }
}

TEST(HardMasks, TheReferenceCountsLessWhereItsGreenIsHigh) {
    // The shares fit 128 less one for each whole 256 above 8192: 12288 gives 128 - 16 = 112, and
    // 16383 gives 128 - 31 = 97.
    for (const auto& [green, share] : {std::pair(8192, 128), {12288, 112}, {16383, 97}}) {
        Thumbnails drawn;
        // In a GRBG cell the two greens lie on the diagonal; red and blue stay 0, so only green
        // can cause the change.
        const cv::Mat1w cell = (cv::Mat1w(2, 2) << green, 0, 0, green);
        drawn.reference = cv::repeat(cell, 200, 320);
        drawn.make_masks();
        EXPECT_EQ(drawn.at(80, 50), (std::array{255, 128, share}));
    }
}
