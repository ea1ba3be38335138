/*
 * Covers white balance on raw frames and the small pictures made from them, mostly on frames of
 * one colour whose result can be worked out by hand. mosaic() places a level at each site by the
 * pattern's channel, so a function that confuses sites returns the wrong colour. White balance is
 * applied and taken back in place, hence the copies between calls.
 */
#include <gtest/gtest.h>

#include "mf/thumbnails.h"
#include "mf/white_balance.h"
#include "support/night_burst.h"
#include "support/raw_over.h"

namespace {
// A frame of one colour: levels of R, G and B.
cv::Mat1w mosaic(int pattern, const int (&level)[3]) {
    // 16 x 24 samples make a 4 x 6 thumbnail at a quarter of each side, so (3, 5) is its last
    // pixel.
    cv::Mat1w raw(16, 24);
    for (int y = 0; y < raw.rows; ++y)
        for (int x = 0; x < raw.cols; ++x)
            raw(y, x) = uint16_t(level[colour_of(channel_at(pattern, 2 * (y & 1) + (x & 1)))]);
    return raw;
}
}

TEST(WhiteBalance, InAndOutAgainReturnsTheFrame) {
    for (int pattern = 0; pattern < 4; ++pattern) {
        const NightBurst burst = shoot({.size = {640, 480}, .pattern = pattern, .ev = {-2}});
        const float gains[] = {1.9f, 1, 1.6f};
        cv::Mat frame = burst.frames[0].clone();
        const auto order = _tag_NOR_BAYER_PATITEMN(pattern);
        apply_awbgain_scale(frame, gains, order, 0, 1, 14, 14, false);
        const cv::Mat gained = frame.clone();
        apply_awbgain_scale(frame, gains, order, 0, 1, 14, 14, true);
        int checked = 0;
        for (int y = 0; y < frame.rows; ++y)
            for (int x = 0; x < frame.cols; ++x) {
                // Samples that reached the maximum have lost their value and cannot come back.
                if (gained.at<uint16_t>(y, x) == 16383) continue;
                ++checked;
                // Allows for rounding in both directions: a sample of 5000 may differ by 11.
                ASSERT_NEAR(frame.at<uint16_t>(y, x), burst.frames[0](y, x), 1 + 0.002 * burst.frames[0](y, x));
            }
        // Makes sure that clipping has not removed most of the comparison.
        EXPECT_GT(checked, frame.rows * frame.cols * 9 / 10);
    }
}

TEST(WhiteBalance, ClampsAndScales) {
    const float gains[] = {2, 1, 1.5f};
    cv::Mat raw = mosaic(QBP_RGGB, {5000, 700, 4000});
    // Twice 9000 is 18000, above the 14-bit maximum, while the other red samples reach 10000
    // without clipping.
    raw.at<uint16_t>(0, 0) = 9000;
    apply_awbgain_scale(raw, gains, QBP_RGGB, 0, 1, 14, 14, false);
    EXPECT_EQ(raw.at<uint16_t>(0, 0), 16383);
    EXPECT_EQ(raw.at<uint16_t>(0, 2), 10000);
    EXPECT_EQ(raw.at<uint16_t>(0, 1), 700);
    EXPECT_EQ(raw.at<uint16_t>(1, 1), 6000);
    cv::Mat bright = mosaic(QBP_RGGB, {16383, 16383, 16383});   // back to 10 bits on the way out
    apply_awbgain_scale(bright, gains, QBP_RGGB, 0, 1 / 16.0f, 14, 10, true);
    // 16383 / 16 is 1023.94 and has to stop at 1023. Red is also divided by its gain of 2, which
    // gives 511.97 and rounds to 512.
    EXPECT_EQ(bright.at<uint16_t>(0, 1), 1023);
    EXPECT_EQ(bright.at<uint16_t>(0, 0), 512);
}

TEST(Thumbnails, TheColourMatrixKeepsGreyAndDeepensAColour) {
    const auto shown = [](int red, bool use_matrix) {
        const float neutral[] = {1, 1, 1};
        const int level[3] = {red, 4096, 4096};
        cv::Mat3b preview(4, 6), plain(4, 6);
        spit_raw_bgr_down4(mosaic(QBP_RGGB, level), preview, plain, neutral, QBP_RGGB, 1, 0, 14, use_matrix);
        // At a brightness of 1 both pictures have to agree.
        EXPECT_EQ(preview(3, 5), plain(3, 5));
        return plain(3, 5);
    };
    // With red at 4096 all colours are equal, and the matrix may not tint grey.
    EXPECT_EQ(shown(4096, true), shown(4096, false));
    enum { green = 1, red = 2 };
    EXPECT_GT(shown(8192, true)[red], shown(8192, false)[red]);
    EXPECT_LT(shown(8192, true)[green], shown(8192, false)[green]);
}

TEST(Thumbnails, ColoursLandInTheirChannelForEveryPattern) {
    const float neutral[] = {1, 1, 1};
    for (int pattern = 0; pattern < 4; ++pattern)
        for (int colour = 0; colour < 3; ++colour) {
            // The other two colours sit exactly at black, so anything above zero in their channels
            // has leaked from the wrong site.
            int level[3] = {1024, 1024, 1024};
            level[colour] = 9000;
            const cv::Mat1w frame = mosaic(pattern, level);
            cv::Mat preview(4, 6, CV_8UC3), plain(4, 6, CV_8UC3);
            const auto order = _tag_NOR_BAYER_PATITEMN(pattern);
            spit_raw_bgr_down4(frame, preview, plain, neutral, order, 2, 1024, 14, false);
            for (int c = 0; c < 3; ++c) {
                // Pixels are stored as B, G, R while c counts R, G, B, hence 2 - c.
                EXPECT_EQ(plain.at<cv::Vec3b>(3, 5)[2 - c] > 0, c == colour) << pattern << ' ' << c;
                // Twice the brightness lifts the one colour present, and black stays black.
                EXPECT_EQ(preview.at<cv::Vec3b>(3, 5)[2 - c] > plain.at<cv::Vec3b>(3, 5)[2 - c], c == colour);
            }
            _tag_RAWImage raw = raw_over(frame, pattern);
            raw.ispGain = 1.4f;
            raw.blackLevel[0] = 1024;
            cv::Mat gray;
            RAWImage_G_downsample(raw, gray, 2);
            EXPECT_EQ(gray.size(), cv::Size(12, 8));
            // The picture is made from green alone: 15952 / 128 is 124.6, cut to 124. A red or
            // blue frame leaves it at zero.
            EXPECT_EQ(gray.at<uint8_t>(7, 11), colour == 1 ? 124 : 0);   // 2 × (9000 − 1024) / 128
        }
}

TEST(Thumbnails, LuminanceOfAUniformFrame) {
    cv::Mat luminance(4, 6, CV_16UC1);
    // All sites hold the same level, so this pins the scale of the result and not the order of the
    // sites.
    raw_downsample_fix_for_dro(mosaic(QBP_GBRG, {2048, 2048, 2048}), luminance, QBP_GBRG, 14);
    EXPECT_EQ(luminance.at<uint16_t>(0, 0), 345);
}
