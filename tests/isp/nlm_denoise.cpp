/*
 * Checks the multi-layer denoiser against a slow second calculation and pins how NLMRawDenoise
 * drives it. PlainTile cuts a window out of the frame, halves it three times, then goes from the
 * coarsest level to the finest, denoising each one and handing the change down to the next. It
 * shares the weight tables and the guide curve with the tested code, so a wrong table shows only
 * in the test that pins table values. The later tests call NLMRawDenoise, which puts its result
 * into the frame it is given, on flat, noisy and refused input.
 */
#include "isp/nlm_denoise.h"

#include <gtest/gtest.h>

#include <cmath>

#include "isp/nlm_tile.h"
#include "support/flat_patch.h"
#include "support/rows.h"
#include "support/run_settings.h"

namespace {
// Colours at different levels, a slanted edge, fine stripes and noise.
cv::Mat1w scene(cv::Size size, int most) {
    cv::Mat1w image(size);
    cv::RNG random(3);
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x) {
            // The four sites of a 2 x 2 cell lie at 0.2, 0.25, 0.3 and 0.35 of most, so a mix-up
            // of two colours changes the result.
            const double colour = 0.2 + 0.05 * (2 * (y & 1) + (x & 1)),
                         edge = 2 * x + y > size.width + size.height ? 0.45 : 0;
            const double stripes = x % 48 < 20 && (y / 2) % 2 ? 0.02 : 0;
            image(y, x) =
                uint16_t(std::clamp((colour + edge + stripes + random.gaussian(0.006)) * most, 0.0, double(most)));
        }
    return image;
}

// One tile as the definition has it: the whole window at once, sample by sample.
struct PlainTile {
    const NlmNoise& noise;
    const uint32_t (&black)[4];
    const cv::Mat1b& mask;             // a pixel for every 8 x 8 samples of the window

    // Steps of two keep the parity, so a sample outside is replaced by one of its own colour: -1
    // becomes 1, and size becomes size - 2. The size must be at least 2.
    static int inside(int i, int size) {
        while (i < 0) i += 2;
        while (i >= size) i -= 2;
        return i;
    }
    static cv::Mat1i window(const cv::Mat1w& frame, cv::Rect r) {
        cv::Mat1i out(r.size());
        for (int y = 0; y < r.height; ++y)
            for (int x = 0; x < r.width; ++x)
                out(y, x) = frame(inside(r.y + y, frame.rows), inside(r.x + x, frame.cols));
        return out;
    }
    // Halves both sides and drops what does not fill eight samples, so 36 columns give 16. Each
    // colour is filtered apart from the others.
    static cv::Mat1i down(const cv::Mat1i& in) {
        const int w[] = {87, 150, 41, -22};
        cv::Mat1i out(in.rows / 8 * 4, in.cols / 8 * 4);
        for (int y = 0; y < out.rows; ++y)
            for (int x = 0; x < out.cols; ++x) {
                // The weights add up to 256 in each direction and to 65536 in both, so this is one
                // half for rounding and a flat area keeps its level.
                int sum = 32768;
                for (int i = 0; i < 4; ++i)
                    for (int j = 0; j < 4; ++j) {
                        // Taking off y % 2 keeps the colour: row 2 reads rows 2, 4, 6 and 8, row 3
                        // reads rows 3, 5, 7 and 9.
                        const int from_y = 2 * y - y % 2 + 2 * i - 2, from_x = 2 * x - x % 2 + 2 * j - 2;
                        sum += w[i] * w[j] * in(inside(from_y, in.rows), inside(from_x, in.cols));
                    }
                // The negative weight can push the sum past either end of the range next to an
                // edge.
                out(y, x) = std::clamp(sum >> 16, 0, 4095);
            }
        return out;
    }
    // Spreads a coarse correction over the fine level with the weights of down() transposed: a
    // fine cell gets from each coarse cell what it gave to it.
    static void add_up(const cv::Mat1i& band, cv::Mat1i& fine) {
        const auto correction = [&](int cell_y, int cell_x, int site) {
            // Of cells, where the fine level has as many.
            const int rows = (fine.rows + 3) / 4, cols = (fine.cols + 3) / 4;
            const int y = std::clamp(cell_y, 0, rows - 1), x = std::clamp(cell_x, 0, cols - 1);
            // The coarse level can be a cell short: 36 fine columns are 9 cells, but 16 coarse
            // columns hold only 8. The ninth gets no correction instead of a read past the end.
            return 2 * y < band.rows && 2 * x < band.cols ? band(2 * y + site / 2, 2 * x + site % 2) : 0;
        };
        const int w[2][2] = {{-22, 150}, {41, 87}};
        for (int y = 0; y < fine.rows; ++y)
            for (int x = 0; x < fine.cols; ++x) {
                const int a = y / 2 % 2, b = x / 2 % 2, site = 2 * (y % 2) + x % 2;
                int sum = 0;
                for (int i = 0; i < 2; ++i)
                    for (int j = 0; j < 2; ++j)
                        sum += w[a][i] * w[b][j] * correction(y / 4 + a + i - 1, x / 4 + b + j - 1, site);
                // Each row of w adds up to 128, so both directions make 16384 and the shift by 14
                // returns a flat correction unchanged. It rounds down, also below zero.
                fine(y, x) = std::clamp(fine(y, x) + (sum >> 14), 0, 4095);
            }
    }
    // Averages each 4 x 4 block with its eight neighbours two samples away. Distances are measured
    // in the guide, while the values averaged come from the level itself. Rows and columns that
    // fill no block stay as they were.
    cv::Mat1i denoise(const cv::Mat1i& in, int k) const {
        cv::Mat1i guide(in.size()), out = in.clone();
        for (int y = 0; y < in.rows; ++y)
            for (int x = 0; x < in.cols; ++x) {
                const float b = float(black[2 * (y % 2) + x % 2]);
                // The gain is taken out above black only. With a gain of 2 and a black of 64, 464
                // becomes 264 and reads entry 66 of the curve.
                guide(y, x) = nlm_guide_curve[size_t(int((float(in(y, x)) - b) * (1 / noise.low_isp_gain) + b) >> 2)];
            }
        uint8_t tables[2][512];
        build_nlm_weight_table(tables[0], noise.fNoiseVar);
        // The maximum keeps the masked strength from falling below the ordinary one.
        build_nlm_weight_table(tables[1], std::max(noise.fNoiseVar, noise.fNoiseVar1));
        // Coarser levels scale their distances by a higher power of fScale. With 1.4 and 1.1,
        // level 2 uses 2.156, so a distance of 100 looks up entry 216.
        const float scale = float(std::pow(noise.fScale, k)) * noise.fScale1;
        const cv::Rect level(0, 0, in.cols, in.rows);
        for (int y = 0; y + 4 <= in.rows; y += 4)
            for (int x = 0; x + 4 <= in.cols; x += 4) {
                const cv::Rect block(x, y, 4, 4), around(x - 2, y - 2, 8, 8);
                // A block at level k covers a region 2^k times as wide in the window, hence the
                // shift before dividing by 8. Blocks whose margin of two samples leaves the level
                // stay with the ordinary table.
                const bool strong = (around & level) == around && mask((y << k) / 8, (x << k) / 8);
                cv::Mat1i sum = in(block) * 256;
                // The block itself weighs 256, a neighbour between 2 and 128, so the divisor below
                // is never zero.
                int weights = 256;
                for (int i = 0; i < 9; ++i) {
                    const cv::Rect other = block + cv::Point(i % 3 * 2 - 2, i / 3 * 2 - 2);
                    if (i == 4 || (other & level) != other) continue;
                    const double distance = cv::norm(guide(block), guide(other), cv::NORM_L1);
                    const int c = tables[strong][std::min(int(double(float(distance) * scale) + 0.5), 511)];
                    if (c < 2) continue;
                    sum += in(other) * (1 << (c - 1));
                    weights += 1 << (c - 1);
                }
                // The cut reciprocal loses a little: with eight neighbours at 128 the weights are
                // 1280, 262144 / 1280 gives 204, and a flat level comes out at 0.9961 of itself.
                // With no neighbour it is 1024 and the block stays exact.
                const int64_t reciprocal = (1 << 18) / weights;
                for (int i = 0; i < 16; ++i)
                    out(y + i / 4, x + i % 4) = int((sum(i / 4, i % 4) * reciprocal + (1 << 17)) >> 18);
            }
        return out;
    }
    cv::Mat1i operator()(const cv::Mat1w& frame, cv::Rect tile) const {
        std::vector<cv::Mat1i> level = {window(frame, {tile.x - 32, tile.y - 32, tile.width + 64, tile.height + 64})},
                               before;
        while (level.size() < 4) level.push_back(down(level.back()));
        // add_up() changes a level in place, yet the next finer step needs the level as it was
        // before that to find the change.
        for (const cv::Mat1i& image : level) before.push_back(image.clone());
        cv::Mat1i denoised;
        for (int k = 3; k >= 0; --k) {
            // Only the difference made by denoising the coarser level is passed on, held to 12
            // signed bits.
            if (k < 3)
                add_up(cv::min(cv::max(cv::Mat1i(denoised - before[size_t(k) + 1]), -2048), 2047), level[size_t(k)]);
            denoised = denoise(level[size_t(k)], k);
        }
        return denoised({32, 32, tile.width, tile.height});
    }
};
}

TEST(NlmDenoise, TilesAgreeWithTheDefinition) {
    const struct { cv::Size frame; cv::Rect tiles[4]; } cases[] = {
        {{74, 70}, {{0, 0, 74, 70}}},   // one tile is all there is
        {{1526, 330}, {{0, 0, 80, 16}, {640, 112, 80, 16}, {1440, 304, 80, 26}, {1520, 0, 6, 16}}},
    };
    const NlmNoise noise = {.fNoiseVar = 25, .fNoiseVar1 = 90, .low_isp_gain = 1.5f, .fScale = 1.4f, .fScale1 = 1.1f};
    // Four different blacks, so that one taken for the wrong site shows.
    const uint32_t black[4] = {0, 64, 40, 200};
    for (const auto& c : cases) {
        const cv::Mat1w frame = scene(c.frame, 4095);
        cv::Mat1b mask(c.frame.height / 16 * 2, c.frame.width / 16 * 2);
        cv::RNG(1).fill(mask, cv::RNG::UNIFORM, 0, 2);
        cv::Mat1b all_mask;                 // one pixel of margin is 8 samples
        // The mask must reach 32 samples past the frame on both sides, in an even number of
        // pixels. A side of 74 needs 18, has 8, and so gets 5 at each end.
        const auto margin = [](int side, int given) { return (((side + 71) / 8 + 1) / 2 * 2 - given) / 2; };
        const int top = margin(c.frame.height, mask.rows), left = margin(c.frame.width, mask.cols);
        cv::copyMakeBorder(mask, all_mask, top, top, left, left, cv::BORDER_REPLICATE);
        cv::Mat1w out(c.frame), shuffled_out(c.frame);
        EXPECT_EQ(Multi_Layer_Single_Frame_Denoise_MultiThread(nullptr, frame, out, 12, mask, noise, black), ok);
        for (const cv::Rect& tile : c.tiles) {
            // Cases with fewer than four tiles leave empty rectangles at the end.
            if (tile.empty()) continue;
            const cv::Mat1b tile_mask =
                all_mask(cv::Range(tile.y / 8, all_mask.rows), cv::Range(tile.x / 8, all_mask.cols));
            cv::Mat1i expected = PlainTile{noise, black, tile_mask}(frame, tile), got;
            out(tile).convertTo(got, CV_32S);
            EXPECT_EQ(cv::norm(got, expected, cv::NORM_INF), 0) << c.frame << tile;
        }
        // Declared after the first call, so out is made without it and the second run must match
        // bit for bit.
        const ShuffledRows shuffled;
        EXPECT_EQ(Multi_Layer_Single_Frame_Denoise_MultiThread(nullptr, frame, shuffled_out, 12, mask, noise, black),
                  ok);
        EXPECT_EQ(cv::norm(out, shuffled_out, cv::NORM_INF), 0);
    }
}

TEST(NlmDenoise, WeightsFallWithTheDistance) {
    // Each row pins a step of the table: at strength 20, distance 22 still has weight 8 and
    // distance 23 has 7.
    const struct { float strength; int last, weight; } cases[] = {      // the last distance that has this weight
        {20, 162, 1}, {20, 148, 2}, {20, 137, 3}, {20, 122, 4}, {20, 109, 5}, {20, 87, 6}, {20, 61, 7}, {20, 22, 8},
        {100, 362, 1}, {100, 39, 8}};
    for (const auto& c : cases) {
        uint8_t table[512];
        build_nlm_weight_table(table, c.strength);
        EXPECT_EQ(table[c.last], c.weight) << c.strength;
        EXPECT_EQ(table[c.last + 1], c.weight - 1) << c.strength;
    }
}

TEST(NlmDenoise, TakesTheNoiseFromFlatPatches) {
    const struct { float gain; double sigma; } cases[] = {{10, 20}, {50, 60}};
    for (const auto& c : cases)
        for (const int level : {800, 1500, 2500}) {
            const RunSettings settings;
            GlobalTotalGain = c.gain;
            const cv::Mat1w before = flat_patch({640, 480}, level, c.sigma);
            cv::Mat1w frame = before.clone();
            EXPECT_EQ(NLMRawDenoise(frame, cv::Mat1w(frame.size()), 12), ok);
            // More than 9 dB means that the spread shrinks by a factor of at least 2.8.
            EXPECT_GT(20 * std::log10(spread(before) / spread(frame)), 9) << c.gain << ' ' << level;
            EXPECT_NEAR(cv::mean(frame)[0], level, 0.015 * level);
        }
}

TEST(NlmDenoise, FlatFramesLoseALittleAtEveryDepth) {
    // Four levels each keep 0.9961, together 0.9845: 4000 becomes 3938. At 12 bits 5000 is first
    // held to 4095, which gives 4031.
    const struct { int bits, in, out; } cases[] = {
        {12, 100, 100}, {12, 4000, 3938}, {12, 5000, 4031}, {10, 1000, 985}, {14, 16001, 15752}};
    for (const auto& c : cases) {
        cv::Mat1w frame(1600, 1600, uint16_t(c.in)), out(frame.size());
        EXPECT_EQ(NLMRawDenoise(frame, out, c.bits), ok);
        EXPECT_NEAR(frame(840, 840), c.out, 1) << c.bits;      // in the middle of a tile
        EXPECT_EQ(cv::norm(frame, out, cv::NORM_INF), 0);
    }
}

TEST(NlmDenoise, StrengthFollowsTheGainOfTheRun) {
    // The strength jumps exactly at a limit: 19.9 still gives 20, while 20 gives 30.
    const struct { float gain; bool darkens_guide; float strength, darker; } cases[] = {
        {19.9f, false, 20, 1}, {20, false, 30, 1}, {40, false, 100, 1},
        {15, true, 20, 1}, {39.9f, true, 49.9f, 2.28035712f}, {72, true, 100, 4}};
    const cv::Mat1w before = scene({300, 200}, 1023);
    for (const auto& c : cases) {
        const RunSettings settings;
        GlobalTotalGain = c.gain;
        cv::Mat1w frame = before.clone(), out(frame.size()), expected(frame.size());
        EXPECT_EQ(NLMRawDenoise(frame, out, 10, c.darkens_guide), ok);
        // A mask of zeros selects the ordinary table everywhere, so fNoiseVar alone sets the
        // strength of the expected frame.
        Multi_Layer_Single_Frame_Denoise_MultiThread(nullptr, before, expected, 10, cv::Mat1b(2, 2, uint8_t(0)),
                                                     {.fNoiseVar = c.strength, .low_isp_gain = c.darker}, {0, 0, 0, 0});
        EXPECT_EQ(cv::norm(frame, expected, cv::NORM_INF), 0) << c.gain;
    }
}

TEST(NlmDenoise, AFailureLeavesTheSourceAsItWas) {
    const cv::Mat1w before = scene({300, 200}, 16383);
    cv::Mat1w frame = before.clone(), out(frame.size());
    const int held = host::blocks_held();
    int n = 1;
    // Each round moves the failure one allocation further on, until the call gets through. Every
    // failing round must keep the frame and give back its blocks.
    for (; n < 100; ++n) {
        host::fail_allocation(n);
        const int status = NLMRawDenoise(frame, out, 14);
        if (status == ok) break;
        ASSERT_EQ(status, no_memory);
        ASSERT_EQ(cv::norm(frame, before, cv::NORM_INF), 0) << n;
        ASSERT_EQ(host::blocks_held(), held) << n;
    }
    host::fail_allocation(0);
    // Guards against a loop that ends at once and so proves nothing.
    EXPECT_GT(n, 10);
    cv::Mat1w low(12, 300, uint16_t(5));
    EXPECT_EQ(NLMRawDenoise(low, cv::Mat1w(low.size()), 14), bad_argument);
    EXPECT_EQ(cv::countNonZero(low != 5), 0);
}
