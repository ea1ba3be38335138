/*
 * Checks the two denoisers that work on a single raw frame in place. The fast one is fed hand-made
 * neighbourhoods whose results can be worked out, the wavelet one noisy patches, a lone bright
 * sample and flat frames. Both tests of changed samples and tests of untouched ones compare with a
 * copy taken before the call.
 */
#include <gtest/gtest.h>

#include "mf/fast_denoise.h"
#include "mf/wavelet_denoise.h"
#include "support/flat_patch.h"
#include "support/rows.h"

TEST(FastDenoise, DrawsASampleTowardsItsOwnColour) {
    for (int pattern = 0; pattern < 4; ++pattern) {
        const auto order = _tag_NOR_BAYER_PATITEMN(pattern);
        for (const Channel c : {channel_r, channel_gr, channel_gb, channel_b}) {
            cv::Mat1w raw(9, 10, uint16_t(4000)), before;      // 4000: what other colours hold, and must not count
            // The row and column are 4 or 5, far enough from the edges for neighbours two samples
            // away to fit into 9 x 10.
            const int site = site_of(pattern, c), y = 4 + row_of(site), x = 4 + column_of(site);
            const bool green = c == channel_gr || c == channel_gb;
            // Bit 0 of i picks the direction and bit 1 the axis or the other diagonal sign. A
            // green sample gets its four diagonal neighbours, red and blue get the nearest of
            // their colour, two samples away.
            for (int i = 0; i < 4; ++i) {
                const int along = i & 1 ? 1 : -1;
                if (green) raw(y + along, x + (i & 2 ? 1 : -1)) = 900;
                else (i & 2 ? raw(y + 2 * along, x) : raw(y, x + 2 * along)) = 900;
            }
            raw(y, x) = 1000;
            raw.copyTo(before);
            fastRawDenoise(raw, cv::Mat1w(raw.size()), 0.025f, 15, order);
            // The neighbours' 900 and the sample's 1000 meet at 950. The difference of 50 shrinks
            // by the threshold, 950 * 6 / 256 = 22, which leaves 978.
            EXPECT_EQ(raw(y, x), 950 + 50 - 22) << pattern << ' ' << c;     // 6/256 of the mean
            before.copyTo(raw);
            fastRawDenoise(raw, cv::Mat1w(raw.size()), 0.25f, 15, order);
            // Ten times the strength puts the threshold far above 50, so the whole difference
            // goes.
            EXPECT_EQ(raw(y, x), 950) << pattern << ' ' << c;
            // The outer two rows and columns lack neighbours at that distance and must stay as
            // they were.
            for (const cv::Rect edge :
                 {cv::Rect(0, 0, 10, 2), cv::Rect(0, 7, 10, 2), cv::Rect(0, 0, 2, 9), cv::Rect(8, 0, 2, 9)})
                EXPECT_EQ(cv::norm(raw(edge), before(edge), cv::NORM_INF), 0);
            before.copyTo(raw);
            fastRawDenoise(raw, cv::Mat1w(raw.size()), 0, 15, order);
            EXPECT_EQ(cv::norm(raw, before, cv::NORM_INF), 0);
        }
    }
}

TEST(WaveletDenoise, TakesTheNoiseAndKeepsTheStep) {
    cv::Mat1w raw = flat_patch({520, 400}, 3000, 20);
    // Both areas keep 24 px away from the step at column 260 and 6 px from the frame's edges.
    const cv::Rect left(6, 6, 230, 388), right(284, 6, 230, 388);
    raw.colRange(260, 520) += 5000;
    const cv::Mat1w before = raw.clone();
    wavelet_denoise_dcraw(raw, cv::Mat1b(100, 130, uint8_t(255)), 1, 14);
    // More than 20 dB means that the spread falls to less than a tenth.
    for (const cv::Rect& flat : {left, right}) EXPECT_GT(20 * std::log10(spread(before(flat)) / spread(raw(flat))), 20);
    EXPECT_NEAR(cv::mean(raw(right))[0] - cv::mean(raw(left))[0], 5000, 2);

    cv::Mat1w in_order = before.clone();      // tiles read each other's borders, and must find what was there at first
    const ShuffledRows shuffled;
    wavelet_denoise_dcraw(in_order, cv::Mat1b(100, 130, uint8_t(255)), 1, 14);
    EXPECT_EQ(cv::norm(in_order, raw, cv::NORM_INF), 0);
}

TEST(WaveletDenoise, TakesItsShareOfEachScale) {
    cv::Mat1w raw(200, 200, uint16_t(0));
    raw(61, 70) = 10000;
    wavelet_denoise_dcraw(raw, cv::Mat1b(50, 50, uint8_t(255)), 1, 15);
    // One bright sample stands far above the noise, so it loses a fixed amount at each scale and
    // no more: 318 in total, leaving 9682.
    EXPECT_EQ(raw(61, 70), 10000 - 204 - 70 - 30 - 14);
}

TEST(WaveletDenoise, WorksWhereTheMaskShowsContent) {
    const cv::Mat1w before = flat_patch({600, 300}, 3000, 20);
    const struct { int pixels, level; bool works; } cases[] = {
        {0, 0, false}, {3, 33, false}, {4, 32, false}, {4, 33, true}};
    for (const auto& c : cases) {
        cv::Mat1w raw = before.clone();
        const cv::Rect tile(138, 6, 132, 132);                     // the second of five
        cv::Mat1b mask(75, 150, uint8_t(0));
        // Column 60 of the mask is column 240 of the frame, and rows 10 to 13 are rows 40 to 55,
        // so the marks fall within the tile. It takes four of them, each above 32.
        for (int i = 0; i < c.pixels; ++i) mask(10 + i, 60) = uint8_t(c.level);
        wavelet_denoise_dcraw(raw, mask, 1, 14);
        EXPECT_EQ(cv::norm(raw(tile), before(tile), cv::NORM_INF) > 0, c.works) << c.pixels;
        cv::Mat1w rest = before.clone();
        // With the tile blanked in both, what remains shows whether any sample outside it changed.
        raw(tile) = 0;
        rest(tile) = 0;
        EXPECT_EQ(cv::norm(raw, rest, cv::NORM_INF), 0) << c.pixels;
    }
}

TEST(WaveletDenoise, FlatFramesOfAnySizeStay) {
    for (const cv::Size size : {cv::Size(2, 2), cv::Size(14, 12), cv::Size(16, 150), cv::Size(278, 146)}) {
        // 16383 is the most that 14 bits hold, so any overshoot at a border or tile seam would
        // show.
        cv::Mat1w raw(size, uint16_t(16383));
        // A frame 2 px wide would have a mask of width 0, hence the lower limit of 1.
        wavelet_denoise_dcraw(raw, cv::Mat1b(std::max(size.height / 4, 1), std::max(size.width / 4, 1), uint8_t(255)),
                              4, 14);
        EXPECT_EQ(cv::countNonZero(raw != 16383), 0) << size;
    }
}
