// What the night pipeline leaves off: the merge by frequency, the choice of the reference, lens shading, tone mapping.
#include <gtest/gtest.h>

#include "brivex/dct.h"
#include "brivex/lens_shading.h"
#include "brivex/tone.h"
#include "common/bayer.h"
#include "shots.h"

// The 256 values form 16 rows of 16, and `in[16 * i + c]` is row i of column c. The transform has
// to be orthonormal: the sum of squares of a column survives it, and the inverse brings the input
// back.
TEST(Dct, KeepsLengthsAndComesBack) {
    std::mt19937 random(1);
    std::array<float, 256> in, out, back;
    for (float& v : in) v = float(random() % 2001) - 1000;
    brivex_dct16_columns(in.data(), out.data());
    brivex_idct16_columns(out.data(), back.data());
    for (size_t c = 0; c < 16; ++c) {
        double sum = 0, before = 0, after = 0, wave = 0;
        for (size_t i = 0; i < 16; ++i) {
            sum += in[16 * i + c];
            before += in[16 * i + c] * in[16 * i + c];
            after += out[16 * i + c] * out[16 * i + c];
            // The third wave of the DCT-II, taken straight from its definition with the
            // orthonormal factor sqrt(2 / 16).
            wave += in[16 * i + c] * std::cos(CV_PI * (double(i) + 0.5) * 3 / 16) * std::sqrt(2 / 16.0);
        }
        // Row 0 has the factor sqrt(1 / 16), a quarter: sixteen values of 100 add up to 1600 and
        // yield 400.
        EXPECT_NEAR(out[c], sum / 4, 0.01);
        EXPECT_NEAR(out[3 * 16 + c], wave, 0.01);
        EXPECT_NEAR(after / before, 1, 1e-5);
    }
    for (size_t i = 0; i < 256; ++i) EXPECT_NEAR(back[i], in[i], 0.01);
}

TEST(Brivex, BothMergesAgreeOnEqualFrames) {
    cv::Mat results[2];
    for (const int spatial : {0, 1}) {
        Shots shots({.count = 4, .size = {400, 300}});
        for (cv::Mat1w& frame : shots.frames) shots.taken.copyTo(frame);
        shots.md.spatial = spatial;
        EXPECT_EQ(qm_brivex_run(&shots.md), 0);
        // The run leaves its result in the first frame. The clone is needed because `shots` ends
        // with this pass of the loop.
        results[spatial] = shots.frames[0].clone();
        EXPECT_LE(cv::norm(results[spatial], shots.taken, cv::NORM_INF), 1);
    }
    EXPECT_LE(cv::norm(results[0], results[1], cv::NORM_INF), 1);
}

TEST(Brivex, FrequenciesMergeToo) {
    Shots shots({.step = {-6, 4}});
    shots.md.spatial = 0;
    EXPECT_EQ(qm_brivex_run(&shots.md), 0);
    EXPECT_GT(shots.gained(), 5);
}

TEST(Brivex, TheReferenceIsTheCallersOrTheSharpest) {
    // An index from 0 on is taken as it is, except that 7 ends at the last frame, 4. A negative
    // one looks for a sharp frame within a limited choice: -4 finds frame 3 or 4, while -1 misses
    // a sharp frame 4 and settles on 0.
    const struct { int asked, sharp, used; } cases[] = {
        {0, 1, 0}, {3, 1, 3}, {7, 1, 4}, {-5, 1, 2}, {-9, 1, 2}, {-4, 3, 3}, {-4, 4, 4}, {-1, 1, 1}, {-1, 4, 0}};
    for (const auto& c : cases) {
        Shots shots({.size = {400, 300}});
        for (int i = 0; i < 5; ++i) {   // flat squares of its own number in each frame
            cv::Mat1w& frame = shots.frames[size_t(i)];
            cv::GaussianBlur(shots.clean[0], frame, {}, i == c.sharp ? 0.5 : 4);
            frame(cv::Rect(20, 20, 60, 60)).setTo(2000 + 2000 * i);
        }
        shots.md.idxref = c.asked;
        EXPECT_EQ(qm_brivex_run(&shots.md), 0);
        EXPECT_EQ(shots.md.idxref, c.used) << c.asked << ' ' << c.sharp;
        // The level inside the square names the frame that the result is built on: 8000 means
        // frame 3.
        EXPECT_NEAR(shots.frames[0](50, 50), 2000 + 2000 * c.used, 20) << c.asked << ' ' << c.sharp;
    }
}

// The four grids belong to the four sites of a cell, row by row. Samples are signed, so -1 stays
// -1 under a gain of 1, and 20000 * 2 has to stop at 32767 instead of wrapping.
TEST(LensShading, GainsLieBetweenThoseOfTheGrid) {
    std::vector<float> flat(9, 1.0f), doubled(9, 2.0f), ramp = {1, 2, 3, 1, 2, 3, 1, 2, 3};
    const InF one(flat.data(), 3, 3), two(doubled.data(), 3, 3), rising(ramp.data(), 3, 3);
    cv::Mat1s frame(42, 42, int16_t(1000));
    frame(2, 2) = -1;
    frame(2, 3) = 20000;
    brivex_lsc_apply(frame, {one, two, rising, one});
    EXPECT_EQ(frame(2, 2), -1);
    EXPECT_EQ(frame(2, 3), 32767);
    EXPECT_EQ(frame(4, 4), 1000);
    EXPECT_EQ(frame(5, 5), 1000);
    EXPECT_EQ(frame(40, 41), 2000);
    // Odd rows and even columns are site 2, the rising grid. Its three nodes lie at cells 0, 10
    // and 20 of the 21, so cell 5 gets a gain of 1.5 and 1000 becomes 1500.
    for (int c = 0; c < 21; ++c) EXPECT_NEAR(frame(21, 2 * c), 1000 + 100 * c, 1) << c;
}

TEST(Brivex, LensShadingKnowsItsColours) {
    for (int pattern = 0; pattern < 4; ++pattern) {
        Shots shots({.count = 1, .size = {207, 146}, .pattern = pattern});
        shots.frames[0].setTo(shots.black + 1000);
        std::vector<float> gains[4];
        for (int c = 0; c < 4; ++c) {   // R 1, Gr 2, Gb 3, B 4
            gains[c].assign(17 * 13, float(c + 1));
            // The table holds bare pointers into `gains`, which must therefore outlive the run.
            // The pitch counts bytes, 4 for each of the 17 floats.
            shots.md.lsctable.pu8Plane[c] = reinterpret_cast<uint8_t*>(gains[c].data());
            shots.md.lsctable.i32Pitch[c] = 17 * 4;
        }
        shots.md.lsctable.i32Width = 17;
        shots.md.lsctable.i32Height = 13;
        shots.md.stepmask = step_lens_shading;
        EXPECT_EQ(qm_brivex_run(&shots.md), 0);
        for (int site = 0; site < 4; ++site) {
            const int gain = channel_at(pattern, site) + 1;
            // The gain applies to what lies above black: Gb ends at black + 3000. 70 and 90 are
            // even, so adding the site's row and column keeps its place in the cell.
            EXPECT_NEAR(shots.frames[0](70 + row_of(site), 90 + column_of(site)), shots.black + 1000 * gain, 2)
                << pattern << site;
        }
    }
}

TEST(Tone, TheGainFollowsTheScenesLight) {
    // The level 820 appears twice, with a gain of 15578 at 400 x 336 and of 0 at 4000 x 320, so
    // there it is the size that decides. A level below zero counts like 0.
    const struct { cv::Size size; int level; int gain; } cases[] = {
        {{336, 336}, 0, 30720}, {{336, 336}, -50, 30720}, {{400, 336}, 6001, 8192}, {{400, 336}, 820, 15578},
        {{4000, 320}, 820, 0}};
    for (const auto& c : cases) {
        brivex_tone_state tone;
        tone.image = cv::Mat1s(c.size, int16_t(c.level));
        brivex_tone_pipeline(tone);
        EXPECT_NEAR(tone.dgain, c.gain, 5) << c.level;
        if (c.gain == 0) {
            EXPECT_EQ(cv::norm(tone.image, cv::Mat1s(c.size, int16_t(c.level)), cv::NORM_INF), 0);
        }
    }
}

TEST(Brivex, ToneMappingLiftsTheDarkAndKeepsTheBright) {
    Shots shots({.count = 3, .light = 0.05f});
    const cv::Rect lamp(600, 400, 200, 200), wall(100, 100, 400, 200);
    for (cv::Mat1w& frame : shots.frames) frame(lamp).setTo(15000);
    shots.md.stepmask = step_fusion | step_tone;
    EXPECT_EQ(qm_brivex_run(&shots.md), 0);
    // Black is taken off first, as a ratio of raw levels would understate how much brighter a
    // place became.
    const auto light = [&](const cv::Mat1w& frame, cv::Rect place) { return cv::mean(frame(place))[0] - shots.black; };
    const cv::Rect inner(620, 420, 160, 160);
    EXPECT_GT(light(shots.frames[0], wall), 1.5 * light(shots.taken, wall));
    EXPECT_NEAR(light(shots.frames[0], inner), 15000 - shots.black, 1000);
    EXPECT_NEAR(light(shots.frames[1], wall), light(shots.taken, wall), 20);   // the copy is taken before
}
