// Curves and tables that tones go through.
#include <gtest/gtest.h>

#include "common/tone_tables.h"
#include "dkr/tone/dynamic_range.h"
#include "dkr/tone/local_darkness.h"
#include "dkr/tone/local_tone_mapping.h"
#include "dkr/tone/tone_curve.h"
#include "mf/thumbnails.h"
#include "support/night_burst.h"

namespace {
cv::Mat1s ramp(cv::Size size) {   // all displayed levels, in areas of 4 x 4
    // 128 x 128 pixels have 32 x 32 = 1024 areas, so the last two start again at 0 and 1.
    cv::Mat1s image(size);
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x) image(y, x) = int16_t((y / 4 * (size.width / 4) + x / 4) % 1022);
    return image;
}

// A Bayer frame with a dark left half and a bright right one.
cv::Mat1w halves(cv::Size size) {
    cv::Mat1w frame(size, uint16_t(350));
    frame.colRange(size.width / 2, size.width) = 8000;
    return frame;
}
}

TEST(ToneCurve, GoesThroughItsPoints) {
    ToneCurve curve = tone_curve_init(1023);
    std::vector<uint16_t> table = tone_curve_build_table(curve);
    for (int i = 0; i <= 1023; ++i) ASSERT_EQ(table[size_t(i)], i);

    tone_curve_add_point(curve, 2, 50);            // too close to (0, 0)
    EXPECT_EQ(curve.points.size(), 2u);
    tone_curve_add_point(curve, 128, 200);
    // There is a point close by at 128 already, so the new one is dropped and the old one, with y
    // = 200, is returned.
    EXPECT_EQ(tone_curve_add_point(curve, 130, 10).y, 200);
    table = tone_curve_build_table(curve);
    EXPECT_EQ(table[0], 0);
    EXPECT_EQ(table[128], 200);
    EXPECT_EQ(table[1023], 1023);
    EXPECT_GT(table[64], 100);                     // bends above the straight line

    // The point asks for more than the curve's top of 1023, and the table is held to that.
    tone_curve_add_point(curve, 896, 1500);
    table = tone_curve_build_table(curve);
    EXPECT_EQ(table[896], 1023);
}

TEST(ToneMapping, TableOfGains) {
    // Gains are in units of 1/1024, so 1815 is a factor of 1.77. Opposite darknesses give nearly
    // reciprocal factors: 1815 * 578 / 1024 is about 1024.
    const auto check = [](int length, std::initializer_list<std::pair<int, int>> gains) {
        const std::vector<uint16_t> table = ltm_tone_table(length);
        // Negative darkness sits in the upper half of the table: the cast turns -1 into 65535 and
        // -512 into 65024.
        for (const auto& [darkness, gain] : gains)
            EXPECT_EQ(table[uint16_t(darkness)], gain) << length << ": " << darkness;
    };
    check(50, {{0, 1024}, {1, 1025}, {-1, 1023}, {512, 1815}, {-512, 578}, {4096, 3865}, {-4096, 271}});
    check(100, {{1024, 5799}, {-1024, 181}, {32767, 14639}});
    check(0, {{5000, 1024}, {-32768, 1024}});
    check(-3, {{5000, 1024}});
}

TEST(ToneMapping, WithoutEffectLevelsComeBack) {
    cv::Mat1s image = ramp({128, 128});
    const cv::Mat1s before = image.clone();
    ASSERT_EQ(ltm_process(nullptr, image, {0, 0}), ok);
    // Even without effect the processing isn't lossless, hence the tolerance of 3 levels: a flat
    // 100 comes out as 98.
    EXPECT_LE(cv::norm(image, before, cv::NORM_INF), 3);
    for (const auto& [level, comes_out] :
         std::vector<std::pair<int, int>>{{10, 9}, {100, 98}, {256, 257}, {1000, 1000}}) {
        cv::Mat1s flat(16, 16, int16_t(level));
        ltm_process(nullptr, flat, {0, 0});
        EXPECT_EQ(flat(5, 5), comes_out);
    }
}

TEST(ToneMapping, InDarkSurroundingsHighlightsStayAsTheyAre) {
    for (const auto& [level, mapped] : {std::pair(200, 442), {800, 800}, {900, 900}}) {
        cv::Mat1s image(128, 128, int16_t(60));
        image({56, 56, 16, 16}) = int16_t(level);
        ASSERT_EQ(ltm_process(nullptr, image, {50, 0}), ok);
        EXPECT_NEAR(image(64, 64), mapped, 10) << level;
    }
}

TEST(ToneMapping, RefusesAndRunsOutOfMemoryWithoutHarm) {
    cv::Mat1s odd = ramp({127, 128}), image = ramp({128, 128});
    const cv::Mat1s before = image.clone();
    EXPECT_EQ(ltm_process(nullptr, odd, {50, 20}), bad_argument);
    // 0 makes no allocation fail. The successful run has to come first, since the next call
    // returns how many allocations it made, and the loop then fails them one by one.
    host::fail_allocation(0);
    ASSERT_EQ(ltm_process(nullptr, image, {50, 20}), ok);
    EXPECT_GT(cv::norm(image, before, cv::NORM_INF), 50);
    const int allocations = host::fail_allocation(0), held = host::blocks_held();
    for (int n = 1; n <= allocations; ++n) {
        // The successful run altered the image, so it has to be reset before a failed run can be
        // seen to leave it alone.
        before.copyTo(image);
        host::fail_allocation(n);
        ASSERT_EQ(ltm_process(nullptr, image, {50, 20}), no_memory) << n;
        EXPECT_EQ(cv::norm(image, before, cv::NORM_INF), 0);
        EXPECT_EQ(host::blocks_held(), held);
    }
    host::fail_allocation(0);
}

TEST(ToneMapping, AnOddEdgeKeepsTheMean) {
    // The six 2 x 2 blocks that fit hold only zeros. The 11 border pixels of 35 among 35 pixels
    // give the whole image a mean of 385 / 35 = 11, and the smaller image has to carry that mean
    // although the border has no pixel of its own in it.
    cv::Mat1s image(5, 7, int16_t(0));
    image.row(4) = 35;
    image.col(6) = 35;
    const SmallImage half = ltm_downsample2(nullptr, image);
    EXPECT_EQ(half.image.size(), cv::Size(3, 2));
    for (const int16_t v : half.pixels) EXPECT_EQ(v, 11);
    EXPECT_EQ(half.mean, 11);
}

TEST(DynamicRange, LiftsTheDarkHalfAsFarAsAskedFor) {
    // The gains apply to the mean of the dark half: at length 50, 350 has to come out near 1382.
    // The bright half may rise by less than 5%.
    for (const auto& [length, gain] :
         std::vector<std::pair<int, double>>{{1, 1.0}, {9, 1.17}, {15, 1.45}, {50, 3.95}}) {
        cv::Mat frame = halves({1024, 768});
        raw_dro(frame, QBP_RGGB, 14, {length, 20});
        EXPECT_NEAR(cv::mean(frame.colRange(0, 512))[0] / 350, gain, 0.05 * gain) << length;
        EXPECT_LT(cv::mean(frame.colRange(512, 1024))[0] / 8000, 1.05) << length;
    }
}

TEST(DynamicRange, NeverDarkens) {
    NightBurst burst = shoot({.ev = {0}});
    // A negative length is held to the same rule, and each pixel is checked because a mean could
    // hide a few darkened ones.
    for (const int length : {-5, 10, 50, 100}) {
        cv::Mat frame = burst.frames[0].clone();
        raw_dro(frame, QBP_RGGB, 14, {length, 100});
        for (int y = 0; y < frame.rows; ++y)
            for (int x = 0; x < frame.cols; ++x) ASSERT_GE(frame.at<uint16_t>(y, x), burst.frames[0](y, x)) << length;
    }
}

// 4 x 765 rows: a thumbnail of odd height.
TEST(DynamicRange, OddThumbnailsAreLiftedToo) {
    cv::Mat odd = halves({1020, 3060}), even = halves({1020, 3064});
    raw_dro(odd, QBP_RGGB, 14, {50, 20});
    raw_dro(even, QBP_RGGB, 14, {50, 20});
    EXPECT_NEAR(cv::mean(odd.colRange(0, 400))[0], cv::mean(even.colRange(0, 400))[0], 20);
}

TEST(DynamicRange, BringsAFaceUpToTheReference) {
    cv::Mat frame(768, 1024, CV_16UC1, cv::Scalar(600)), reference(192, 256, CV_16UC1),
        bright(frame.size(), CV_16UC1, cv::Scalar(1500));
    const cv::Rect face(80, 60, 60, 70);
    // The reference is the thumbnail of a frame at 1500, a quarter of the size each way. The face
    // and the mask are in its coordinates, which level multiplies by 4.
    raw_downsample_fix_for_dro(bright, reference, QBP_RGGB, 14);
    cv::Mat mask(192, 256, CV_8UC1, cv::Scalar(0)), no_mask, with = frame.clone(), without = frame.clone();
    mask(face) = 255;
    raw_dro_withref(with, QBP_RGGB, 14, {1, 0}, mask, reference);
    raw_dro_withref(without, QBP_RGGB, 14, {1, 0}, no_mask, reference);
    const auto level = [](const cv::Mat& image, cv::Rect r) {
        return cv::mean(image(cv::Rect(4 * r.x, 4 * r.y, 4 * r.width, 4 * r.height)))[0];
    };
    EXPECT_NEAR(level(without, face), 600, 10);
    EXPECT_GT(level(with, face), 1100);
    // The second area lies beside the face, at columns 200 to 239 against 80 to 139, and shows
    // that the lift stays local.
    EXPECT_GT(level(with, face), 1.2 * level(with, {200, 60, 40, 70}));
}

TEST(FaceCurve, TheStrongOneGoesThroughTwice) {
    std::vector<uint16_t> brighter(1024);
    for (size_t i = 0; i < brighter.size(); ++i) brighter[i] = uint16_t(std::min<size_t>(2 * i, 1023));
    cv::Mat1s once(1, 2, int16_t(100)), twice = once.clone();
    const cv::Mat1b mask = (cv::Mat1b(1, 2) << 0, 255);
    apply_face_curve(once, mask, brighter);
    apply_face_curve(twice, mask, brighter, true);
    // The curve turns 100 into 200 and has a weight of 64 even where the mask is 0, and 191 where
    // it is 255. The weights add up to 255 but the sum is divided by 256, so 31900 / 256 gives
    // 124.
    EXPECT_EQ(once(0), (64 * 200 + 191 * 100) / 256);
    EXPECT_EQ(once(1), (191 * 200 + 64 * 100) / 256);
    // Two passes turn 100 into 400, which is blended with the 200 of a single pass instead of the
    // source: 76400 / 256 gives 298.
    EXPECT_EQ(twice(0), (127 * 400 + 128 * 200) / 256);
    EXPECT_EQ(twice(1), 255 * 400 / 256);
}

TEST(ToneTables, BendWhatTheyAreAskedTo) {
    const auto check = [](ToneLook look, int bits, std::initializer_list<std::pair<int, int>> levels) {
        const std::vector<uint16_t> table = adjustParamGetTable(look, bits);
        for (const auto& [from, to] : levels) EXPECT_EQ(table[size_t(from)], to) << from;
    };
    // The plain table isn't quite the identity: the levels checked below the middle come out one
    // higher, those from the middle on unchanged.
    check({}, 14, {{0, 1}, {8190, 8191}, {8191, 8191}, {12000, 12000}, {16383, 16383}});
    check({}, 10, {{0, 1}, {510, 511}, {511, 511}, {1023, 1023}});
    // Contrast turns about the middle: 255 drops by 24 and 768 rises by 25, while 511 and 1023
    // stay.
    check({.contrast = 20}, 10, {{255, 231}, {768, 793}, {511, 511}, {1023, 1023}});
    check({.contrast = INT32_MAX}, 10, {{255, 0}, {768, 1023}});      // a caller may ask for anything
    const std::vector<uint16_t> plain = adjustParamGetTable({}, 14);
    for (const ToneLook up : {ToneLook{.mid = 30}, ToneLook{.brightness = 30}}) {
        const std::vector<uint16_t> lifted = adjustParamGetTable(up, 14),
                                    lowered = adjustParamGetTable({-up.mid, -up.brightness, 0}, 14);
        for (size_t i = 0; i < lifted.size(); ++i) {
            ASSERT_GE(lifted[i], plain[i] - 1) << i;
            ASSERT_LE(lowered[i], plain[i] + 1) << i;
            ASSERT_GE(lifted[i], lifted[i ? i - 1 : 0]);
        }
        EXPECT_GT(lifted[6000], 6500);
        EXPECT_LT(lowered[6000], 5500);
    }
}
