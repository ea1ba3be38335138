/*
 * Tests the merge of Bayer bursts. The main check compares it bit for bit with `PlainMerge`, which
 * brings the frames to 14 bits, derives tone-mapped guides from them, turns the guides'
 * differences into a weight for each frame and averages, and then fills weakly supported places
 * from their surroundings. Further tests measure noise and ghosts on synthetic bursts, compare the
 * modes and the extra worker, and go through the statuses for what can't be merged.
 */
#include "merge.h"

#include <gtest/gtest.h>

#include "burst/merge_tiles.h"
#include "support/flat_patch.h"
#include "support/night_burst.h"

namespace {
// The same merge without tiles and running sums, for frames that lie on one another. With a wanted support they have to
// fit into one tile: smoothing ends at its margins.
class PlainMerge {
public:
    // Builds the tables and settings that follow from the gain. The black level is brought to 10
    // bits for the tone table: 1024 at 14 bits becomes 64.
    PlainMerge(const Merge& merge, int support) : merge_(merge), support_(support) {
        QHDRP_BuildToneLut(tone_, merge.params.blackLevel[0] >> (merge.depth - 10), 1.1f);
        QHDRP_BuildWeightLut(weights_, 5, std::max(1.2f * float(merge.noise), 1.2f));
        const float gain = merge.params.sensorGain * merge.params.ispGain;
        // The total gain selects the smoothing of the guides: medians below 6, a box of 3 x 3
        // below 10, then one of 5 x 5. A sensor gain of 3 with an ISP gain of 2.5 makes 7.5 and so
        // the small box.
        radius_ = gain < 6 ? 0 : gain < 10 ? 1 : 2;
        staged_ = merge.threadMode == QHDRP_staged;
        // In a single pass the caller sets the threshold; in staged mode it grows with the gain. A
        // gain of 32 gives 10 + 22 / 8 = 12, one of 300 gives 50, and small gains stay at 10.
        threshold_ = !staged_ ? merge.run.DiffTor : gain >= 256 ? 50 : std::max(10 + (int(gain) - 10) / 8, 10);
    }

    // The first frame is the reference. It is compared with itself too, which gives a map of 128
    // throughout and keeps the indices of `maps` and `lit` equal.
    cv::Mat1w operator()(const std::vector<cv::Mat1w>& frames) const {
        std::vector<cv::Mat1w> lit;
        std::vector<cv::Mat1b> maps, structures;
        for (const cv::Mat1w& frame : frames) lit.push_back(normalized(frame));
        const cv::Mat1b reference = guide(lit[0], radius_);
        for (const cv::Mat1w& frame : lit) maps.push_back(differences(guide(frame, radius_), reference));
        for (size_t i = 0; staged_ && i < lit.size(); ++i) structures.push_back(structure(lit[i]));

        cv::Mat1w merged(lit[0].size());
        // The score below reaches 4 places into the map, which is 8 samples. Starting at 8 makes
        // the first index exactly 0.
        for (int y = pad / 2; y < merged.rows - pad / 2; ++y)
            for (int x = pad / 2; x < merged.cols - pad / 2; ++x) {
                uint32_t sum = 0, weight = 0;
                for (size_t i = 0; i < lit.size(); ++i) {
                    int score = 0;
                    for (int dy = -4; dy <= 4; dy += 2)
                        for (int dx = -4; dx <= 4; dx += 2)
                            score += 2 * std::abs(maps[i](y / 4 * 2 + dy, x / 4 * 2 + dx) - 128);
                    const cv::Point place(x / 4, y / 4);
                    // Outside staged mode `structures` is empty. The detail of 0 then picks the
                    // neutral ratio of 128 before the vector is indexed.
                    const int detail = staged_ ? structures[0](place) : 0;
                    // A frame with less structure than the reference counts less, one with more
                    // counts more, within about 0.8 to 1.2. With 10 against 20 the ratio would be
                    // 64 and is raised to 102, so a weight of 200 becomes 159.
                    const int ratio = detail < 3 ? 128 : std::clamp(128 * structures[i](place) / detail, 102, 153);
                    // The reference has a fixed weight of 255, so the division below never meets a
                    // zero.
                    const uint32_t w = i ? std::min((weight_of(score) * ratio + 64) / 128, 256) : 255;
                    weight += w;
                    sum += w * lit[i](y, x);
                }
                merged(y, x) = uint16_t((sum + weight / 2) / weight);
            }
        // The padding goes only now, because filling still reads from it.
        cv::Mat1w out = refilled(merged, smooth_green(lit[0]), maps)({{pad, pad}, frames[0].size()});
        for (uint16_t& sample : out) sample = uint16_t(sample >> (14 - merge_.depth));
        return out;
    }

private:
    static constexpr int pad = 16;   // samples

    // The table is indexed by the score, and larger scores share its last entry. A score can reach
    // 25 * 2 * 15 = 750.
    int weight_of(int score) const { return weights_[std::min(score, 511)]; }

    // Of the other frames, around a place of 8 x 8 samples.
    int support_at(const std::vector<cv::Mat1b>& maps, int y, int x) const {
        int found = 0;
        for (size_t i = 1; i < maps.size(); ++i) {
            int score = 0;
            for (int v = y - 2; v <= y + 2; ++v)
                for (int u = x - 2; u <= x + 2; ++u) {
                    int sum = 8;
                    for (int dy = -1; dy <= 1; ++dy)
                        for (int dx = -1; dx <= 1; ++dx)
                            sum += (2 - dy * dy) * (2 - dx * dx) * maps[i](std::abs(4 * v + dy), std::abs(4 * u + dx));
                    score += 2 * std::abs(sum / 16 - 128);
                }
            // The strength stretches the score before the lookup: at 1.5 a score of 100 is looked
            // up as 150 and usually finds less support. A strength of 0 makes every place look
            // like a perfect match.
            found += weight_of(int(float(score) * merge_.run.strength + 0.5f));
        }
        return found;
    }

    // Each 4 x 4 samples with too little support take a share of the eight around them, by how alike the greens are.
    cv::Mat1w refilled(const cv::Mat1w& merged, const cv::Mat1b& green, const std::vector<cv::Mat1b>& maps) const {
        if (!support_) return merged;
        // Reads go to `merged` and writes to the clone; otherwise blocks already filled would leak
        // into the next ones.
        cv::Mat1w out = merged.clone();
        // With fewer than four other frames the demand is still that for four. At a support of 39
        // that makes 156.
        const int wanted = support_ * std::max(int(maps.size()) - 1, 4);
        for (int y = pad; y < merged.rows - pad; y += 4)
            for (int x = pad; x < merged.cols - pad; x += 4) {
                const int found = support_at(maps, y / 8, x / 8);
                if (found >= wanted) continue;
                uint32_t weight = 0;
                cv::Mat1d sum = cv::Mat1d::zeros(4, 4);
                for (int dy = -1; dy <= 1; ++dy)
                    for (int dx = -1; dx <= 1; ++dx) {
                        // The greens have one value for 2 x 2 samples, so a block covers four of
                        // them. Moving by one there is a move by two samples in the image, which
                        // lands on the same colours.
                        const cv::Rect here(x / 2, y / 2, 2, 2);
                        const double d = cv::norm(green(here), green(here + cv::Point(dx, dy)), cv::NORM_L1);
                        // The sum of four differences is scaled to about ten times its size for
                        // the table: 1 becomes 13, then 104, then 10.
                        const int w = weight_of((8 * ((25 * int(d) + 1) / 2) + 5) / 10);
                        weight += uint32_t(w);
                        sum += w * cv::Mat1d(merged({x + 2 * dx, y + 2 * dy, 4, 4}));
                    }
                // The neighbours together may weigh as much as support is missing, but at least
                // 16. With 156 wanted and 56 found they get up to 100 against the block's own 311,
                // about a quarter of the result.
                const uint32_t most = uint32_t(std::max(wanted - found, 16)), own = uint32_t(255 + found);
                const uint32_t all = std::min(weight, most) + own;
                for (int i = 0; i < 16; ++i) {
                    // If the neighbours weigh too much, their sum is scaled down to the limit, so
                    // their mean stays the same.
                    const double share = weight > most ? std::floor(sum(i) * (double(most) / weight) + 0.5) : sum(i);
                    uint16_t& sample = out(y + i / 4, x + i % 4);
                    sample = uint16_t((uint32_t(share) + own * sample + all / 2) / all);
                }
            }
        return out;
    }

    cv::Mat1b smooth_green(const cv::Mat1w& lit) const {   // of each cell
        cv::Mat1b green(lit.size() / 2), smooth(green.size(), uint8_t(0));
        // The column of the green sample in even rows; in odd rows it is the other one.
        const int first = merge_.pattern == QBP_GRBG || merge_.pattern == QBP_GBRG ? 0 : 1;
        for (int y = 0; y < green.rows; ++y)
            for (int x = 0; x < green.cols; ++x)
                green(y, x) = tone_[std::min((lit(2 * y, 2 * x + first) + lit(2 * y + 1, 2 * x + 1 - first) + 16) / 32,
                                             1023)];
        for (int y = 1; y < green.rows - 1; ++y)
            for (int x = 1; x < green.cols - 1; ++x)
                smooth(y, x) = uint8_t((cv::sum(green({x - 1, y - 1, 3, 3}))[0] * 932067) / (1 << 23));
        return smooth;
    }

    // 14 bits, gained, with whole cells repeated around the frame.
    cv::Mat1w normalized(const cv::Mat1w& frame) const {
        const double up = 1 << (14 - merge_.depth), black = merge_.params.blackLevel[0] * up;
        const double gain = staged_ ? 1 : merge_.params.ispGain;
        cv::Mat1w lit(frame.rows + 2 * pad, frame.cols + 2 * pad);
        // Picks the nearest cell and then the same site within it, so colours stay in place: for a
        // length of 64, position 3 reads sample 1. This relies on even sizes and an even padding.
        const auto inside = [](int at, int length) { return std::clamp((at - pad) & ~1, 0, length - 2) + (at & 1); };
        for (int y = 0; y < lit.rows; ++y)
            for (int x = 0; x < lit.cols; ++x) {
                // The factor is cut to 1/1024 and the product to a whole number, since the results
                // have to match to the last bit.
                const double sample = std::floor(frame(inside(y, frame.rows), inside(x, frame.cols)) *
                                                 std::trunc(up * gain * 1024) / 1024);
                lit(y, x) = uint16_t(std::clamp(sample - std::trunc((gain - 1) * black), 0.0, 16383.0));
            }
        return lit;
    }

    // Makes the 8-bit image in which frames are compared: smoothed within each colour,
    // white-balanced and tone-mapped.
    cv::Mat1b guide(const cv::Mat1w& lit, int radius) const {
        const auto at = [&](int y, int x) -> int {   // the nearest of the same colour
            const auto near = [](int i, int length) { return i < 0 ? i & 1 : i >= length ? length - 2 + (i & 1) : i; };
            return lit(near(y, lit.rows), near(x, lit.cols));
        };
        const auto median = [](int a, int b, int c) { return std::max(std::min(a, b), std::min(std::max(a, b), c)); };
        const auto down = [&](int y, int x) { return median(at(y - 2, x), at(y, x), at(y + 2, x)); };
        cv::Mat1b guide(lit.size());
        for (int y = 0; y < lit.rows; ++y)
            for (int x = 0; x < lit.cols; ++x) {
                int level = 0;
                for (int dy = -radius; dy <= radius; ++dy)
                    for (int dx = -radius; dx <= radius; ++dx) level += at(y + 2 * dy, x + 2 * dx);
                // Without a box this is the median of three column medians, which isn't always the
                // median of the nine. The factors 455 and 163 stand for a ninth and a twenty-fifth
                // of 4096; the second is a little low, so a flat 1000 comes out as 995.
                level = radius == 0 ? median(down(y, x - 2), down(y, x), down(y, x + 2))
                                    : (level * (radius == 1 ? 455 : 163) + 2048) >> 12;
                // `wbGain` is ordered by the site in the cell, row by row, not by colour.
                const double black = merge_.params.blackLevel[0], gain = merge_.params.wbGain[2 * (y & 1) + (x & 1)];
                const double shown = std::floor(black + (level - black) * std::trunc(gain * 16384) / 16384 + 0.5);
                guide(y, x) = tone_[int(std::clamp(std::floor((shown + 8) / 16), 0.0, 1023.0))];
            }
        return guide;
    }

    // For each 2 x 2 quads. What the edges of the image do doesn't reach through the padding.
    cv::Mat1b structure(const cv::Mat1w& lit) const {
        const cv::Mat1b all = guide(lit, 1);
        const int first = merge_.pattern == QBP_GRBG || merge_.pattern == QBP_GBRG ? 0 : 1;
        cv::Mat1f green(all.size() / 2), across, down, smooth;
        for (int y = 0; y < green.rows; ++y)
            for (int x = 0; x < green.cols; ++x)
                green(y, x) = float((all(2 * y, 2 * x + first) + all(2 * y + 1, 2 * x + 1 - first) + 1) / 2);
        cv::Sobel(green, across, -1, 1, 0);
        cv::Sobel(green, down, -1, 0, 1);
        const auto rounded = [](double value) { return std::floor(value + 0.5); };
        cv::Mat1f magnitude(green.size());
        for (int i = 0; i < int(green.total()); ++i) {
            const double gx = rounded(across(i) / 4), gy = rounded(down(i) / 4);
            magnitude(i) = float(rounded(std::sqrt(rounded((gx * gx + gy * gy) / 2))));
        }
        const cv::Matx<float, 5, 1> binomial(1, 4, 6, 4, 1);
        cv::sepFilter2D(magnitude, smooth, -1, binomial, binomial);
        cv::Mat1b map(green.size() / 2);
        for (int y = 0; y < map.rows; ++y)
            for (int x = 0; x < map.cols; ++x) {
                double sum = 0;
                // The two binomials add up to 16 each, so 256 undoes their scale. Four values then
                // make one for 4 x 4 samples, the step in which `operator()` looks them up.
                for (int i = 0; i < 4; ++i) sum += rounded(smooth(2 * y + i / 2, 2 * x + i % 2) / 256);
                map(y, x) = uint8_t(rounded(sum / 4));
            }
        return map;
    }

    // One value for each 2 x 2 samples, with 128 for no difference. The limits of 113 and 143 keep
    // a single place from ruling the whole score.
    cv::Mat1b differences(const cv::Mat1b& guide, const cv::Mat1b& reference) const {
        cv::Mat1b map(guide.rows / 2, guide.cols / 2);
        const bool green_first = merge_.pattern == QBP_GRBG || merge_.pattern == QBP_GBRG;
        const int threshold = radius_ ? threshold_ : 0;
        for (int y = 0; y < map.rows; ++y)
            for (int x = 0; x < map.cols; ++x) {
                const auto d = [&](int r, int c) {
                    return guide(2 * y + r, 2 * x + c) - reference(2 * y + r, 2 * x + c);
                };
                // Compares by size but keeps the sign, so opposite noise can still cancel when
                // `support_at` smooths the map.
                const auto larger = [](int a, int b) { return std::abs(b) > std::abs(a) ? b : a; };
                int green = larger(d(0, 1), d(1, 0)), other = larger(d(0, 0), d(1, 1));
                if (green_first) std::swap(green, other);
                // Red or blue replaces green only if it differs by over 10 more. With green at 4,
                // the other at 15 and a threshold of 3, the 15 wins, shrinks to 12 and is stored
                // as 134.
                int difference = std::abs(other) - std::abs(green) > 10 ? other : green;
                difference = difference > 0 ? std::max(difference - threshold, 0) : std::min(difference + threshold, 0);
                map(y, x) = uint8_t(std::clamp(int(std::floor(128 + difference / 2.0)), 113, 143));
            }
        return map;
    }

    // A reference, so the `Merge` has to outlive this object.
    const Merge& merge_;
    int support_, radius_, threshold_;
    bool staged_;
    uint8_t tone_[tone_lut_size], weights_[weight_lut_size];
};
}

TEST(Merge, AgreesWithThePlainOne) {
    // Below `support`, of 255 a frame, places are filled from around them.
    const struct { cv::Size size; int pattern, depth; float sensor_gain, isp_gain, strength; int support; } cases[] = {
        {{1024, 768}, QBP_RGGB, 14, 16, 1, 0, 0},   // a box of 5 x 5
        {{732, 64}, QBP_GRBG, 12, 3, 2.5f, 0, 0},   // a box of 3 x 3
        {{200, 764}, QBP_GBRG, 14, 2, 1.3f, 0, 0},  // medians
        {{64, 68}, QBP_BGGR, 10, 80, 0.4f, 0, 0},
        {{128, 64}, QBP_RGGB, 14, 1, 300, 0, 0},    // more than the frames were taken with: 32 bits are too few
        {{64, 64}, QBP_RGGB, 14, 1.5f, 1, 1.5f, 39},
        {{64, 64}, QBP_GRBG, 14, 2.5f, 2, 1.5f, 47},
        {{64, 64}, QBP_GBRG, 12, 7.5f, 1, 1.5f, 54},
        {{64, 64}, QBP_BGGR, 14, 9.9f, 1, 1.2f, 52},
        {{64, 64}, QBP_RGGB, 14, 10, 1, 1.5f, 52},
    };
    for (const auto& c : cases) {
        const NightBurst burst = shoot({.size = c.size, .pattern = c.pattern, .depth = c.depth, .ev = {0, 0, 0, 0},
                                        .sensor_gain = c.sensor_gain, .isp_gain = std::min(c.isp_gain, 4.0f),
                                        .shift = 0, .rotation = 0, .moving_object = true});
        Merge merge = {.pattern = c.pattern, .depth = c.depth, .run = {.strength = c.strength, .DiffTor = 3},
                       .noise = 12};
        merge.params = {.blackLevel = {}, .wbGain = {1, 1, 1, 1}, .sensorGain = c.sensor_gain, .ispGain = c.isp_gain};
        // A sixteenth of the range at each depth: 64 at 10 bits, 1024 at 14.
        for (int32_t& black : merge.params.blackLevel) black = 1 << (c.depth - 4);
        merge.params.wbGain[site_of(c.pattern, channel_r)] = 1.9f;
        merge.params.wbGain[site_of(c.pattern, channel_b)] = 1.6f;
        for (const int mode : {QHDRP_single_pass, QHDRP_staged}) {
            merge.threadMode = mode;
            const cv::Mat merged = merge(burst.frames), plain = PlainMerge(merge, c.support)(burst.frames);
            EXPECT_EQ(cv::countNonZero(merged != plain), 0) << c.size << ' ' << c.pattern << ", mode " << mode;
            // Guards against a comparison that passes because both merely returned the reference.
            EXPECT_GT(cv::norm(merged, burst.frames[0], cv::NORM_L1), 0);
        }
    }
}

TEST(Merge, IdenticalFramesComeBackExactly) {
    for (const cv::Size size : {cv::Size(1024, 768), cv::Size(1030, 774)}) {
        const NightBurst burst = shoot({.size = size, .ev = {0}});
        const std::vector frames(3, burst.frames[0]);
        Merge merge;
        EXPECT_EQ(cv::norm(merge(frames), frames[0], cv::NORM_INF), 0) << size;
        // Two other frames at their full 255 and the reference's own 255, over three frames: the
        // support is 255 everywhere.
        EXPECT_EQ(cv::countNonZero(merge.support != (2 * 255 + 255) / 3), 0);
    }
}

TEST(Merge, LowersNoiseByTheNumberOfFrames) {
    const NightBurst burst = shoot({.ev = std::vector<float>(8), .shift = 0, .rotation = 0});
    const cv::Rect all({0, 0}, burst.options.size);
    const double alone = psnr(burst.frames[0], burst.clean[0], all, 14);
    for (const int count : {2, 4, 8}) {
        const cv::Mat merged = Merge()({burst.frames.begin(), burst.frames.begin() + count});
        // The mean of n equally noisy frames has an nth of the variance, which is 3 dB for two
        // frames, 6 for four and 9 for eight.
        EXPECT_NEAR(psnr(merged, burst.clean[0], all, 14) - alone, 10 * std::log10(count), 0.5) << count;
    }
    EXPECT_NEAR(psnr(Merge{.threadMode = QHDRP_staged}(burst.frames), burst.clean[0], all, 14) - alone, 9, 0.5);
}

// There is no noise and the thresholds are alike, so the gap in support has to come from the
// weaker structure of the blurred frame.
TEST(Merge, InStagedModeABlurredFrameCountsLess) {
    const cv::Mat1w sharp = shoot({.size = {512, 384}, .ev = {0}, .noise = false}).frames[0];
    Merge single = {.run = {.strength = 1.5f, .DiffTor = 10}}, staged = {.threadMode = QHDRP_staged};   // one threshold
    single({sharp, blurred(sharp, 1)});
    staged({sharp, blurred(sharp, 1)});
    EXPECT_LT(cv::mean(staged.support)[0], cv::mean(single.support)[0] - 5);
}

TEST(Merge, TheRegionWorkerChangesNoBit) {
    for (const cv::Size size : {cv::Size(1024, 768), cv::Size(200, 764), cv::Size(64, 64)}) {   // 32, 4 and no tiles
        const NightBurst burst = shoot({.size = size, .ev = {0, 0}, .moving_object = true});
        Merge without, with = {.run = {.strength = 1.5f, .extraWorker = true}};
        EXPECT_TRUE(same(with(burst.frames), without(burst.frames))) << size;
        // `support` belongs to the last call, so both merges must have run before it is compared.
        EXPECT_TRUE(same(with.support, without.support)) << size;
        EXPECT_EQ(with.status, 0);
    }
    Merge failed = {.Error_HVX = 4};
    failed({cv::Mat1w(64, 64, uint16_t(2000))});
    EXPECT_EQ(failed.status, -999);
}

TEST(Merge, ATileLargerThanItsWorkspaceIsAStatus) {
    TileWorkspace work(nullptr, {32, 32});
    // One tile is too wide by a sample, the other too high. The job is empty, so the answer has to
    // come from the size alone.
    for (const cv::Rect tile : {cv::Rect(0, 0, 33, 32), cv::Rect(0, 0, 4, 33)})
        EXPECT_EQ(QHDRP_MergeTile({}, tile, work), 4) << tile;
}

TEST(Merge, NoThreadOrImageIsLeftToRelease) {
    HDRPHandle* handle = nullptr;
    ASSERT_EQ(QHDRP_HDRPLUS_Init(nullptr, QHDRP_conv_standard, &handle), 0);
    EXPECT_EQ(QHDRP_SetThreadMode(handle, QHDRP_staged), 0);
    // No merge has run on this handle. Stopping threads that aren't there is answered with 5,
    // while freeing an absent registration counts as success.
    EXPECT_EQ(QHDRP_StopThreads(handle), 5);
    EXPECT_EQ(QHDRP_FreeRegistration(handle), 0);
    EXPECT_EQ(QHDRP_HDRPLUS_Uninit(handle), 0);
}

TEST(Merge, LeavesNoGhostOfWhatMoved) {
    const NightBurst burst = shoot({.ev = std::vector<float>(8), .shift = 0, .rotation = 0, .moving_object = true});
    // The object moves on by 24 samples a frame, so over eight frames the trail is 7 * 24 wider
    // than the object.
    const cv::Rect trail(burst.scene.object.tl(), burst.scene.object.size() + cv::Size(7 * 24, 0));
    const double alone = psnr(burst.frames[0], burst.clean[0], trail, 14);
    const cv::Mat merged = Merge()(burst.frames);
    EXPECT_GT(psnr(merged, burst.clean[0], trail, 14), alone + 3);
    // Where no frame helps.
    const cv::Rect only_here(burst.scene.object.tl() + cv::Point(4, 4), cv::Size(12, burst.scene.object.height - 8));
    EXPECT_LT(noise_between(merged, burst.clean[0], only_here),
              0.6 * noise_between(burst.frames[0], burst.clean[0], only_here));
    cv::Mat1f mean(burst.options.size, 0.0f);
    for (const cv::Mat1w& frame : burst.frames) mean += cv::Mat1f(frame) / 8;
    // The counter-check: a plain mean has to ghost badly, or the scene wouldn't prove anything.
    EXPECT_LT(psnr(cv::Mat1w(mean), burst.clean[0], trail, 14), alone - 10);
}

TEST(Merge, WhereNoFrameHelpsNoLineKeepsItsNoise) {
    const cv::Size size(130, 130);                 // the last tiles are one quad wide and high
    // The second frame is 6000 brighter throughout and must not count, so the noise of 300 can
    // only fall by filling from neighbours.
    const cv::Mat1w frame = flat_patch(size, 3000, 300), other(size, uint16_t(9000)), merged = Merge()({frame, other});
    for (const cv::Rect& place : {cv::Rect(0, 0, 130, 130), cv::Rect(128, 0, 2, 130), cv::Rect(0, 128, 130, 2)})
        EXPECT_LT(noise_between(merged, cv::Mat1w(size, uint16_t(3000)), place), 250) << place;
}

TEST(Merge, RefusesWhatItCannotMerge) {
    const std::vector frames(21, cv::Mat1w(64, 64, uint16_t(2000)));
    Merge merge;
    merge(frames);
    EXPECT_EQ(merge.status, 2);
    // The same object is used again: a refused merge mustn't spoil the next one, and a single
    // frame is enough.
    merge({frames[0]});
    EXPECT_EQ(merge.status, 0);
    merge.run.strength = -1;
    merge({frames[0], frames[1]});
    EXPECT_EQ(merge.status, 2);
}

TEST(Merge, FramesAndOutputMustBeAlikeAndWhole) {
    const cv::Mat1w in(64, 64, uint16_t(2000)), out(64, 64, uint16_t(0));
    // Bits that say which descriptors get spoiled; 7 spoils both frames and the output alike.
    enum Spoiled { last_frame = 1, other_frame = 2, output = 4, all = 7 };
    // Registration sees just the frames, so a spoiled output passes there and is refused by the
    // merge. A pitch of 64 bytes is too short for 64 samples of two bytes.
    const struct { int spoiled; void (*spoil)(KVIMOFFSCREEN&); int registered, merged; } cases[] = {
        {last_frame, [](KVIMOFFSCREEN& image) { image.i32Height = 32; }, 2, 2},
        {last_frame, [](KVIMOFFSCREEN& image) { ++image.u32PixelArrayFormat; }, 2, 2},
        {last_frame, [](KVIMOFFSCREEN& image) { image.pu8Plane[0] = nullptr; }, 2, 2},
        {last_frame, [](KVIMOFFSCREEN& image) { image.i32Pitch[0] = 64; }, 2, 2},
        {output, [](KVIMOFFSCREEN& image) { image.i32Width = 32; }, 0, 2},
        {output, [](KVIMOFFSCREEN& image) { image.u32PixelArrayFormat = 3337; }, 0, 2},
        {output, [](KVIMOFFSCREEN& image) { image.pu8Plane[0] = nullptr; }, 0, 2},
        {all, [](KVIMOFFSCREEN& image) { image.i32Height = 63; }, 2, 2},
        {all, [](KVIMOFFSCREEN& image) { image.i32Width = 63; }, 2, 2},
        {all, [](KVIMOFFSCREEN& image) { image.i32Width = 0; }, 2, 2},
        {all, [](KVIMOFFSCREEN& image) { image.u32PixelArrayFormat = 2050; }, 2, 2},   // without its chroma
        {all, [](KVIMOFFSCREEN& image) { image.u32PixelArrayFormat = 3361; }, 0, 3},   // 16 bits
        {all, [](KVIMOFFSCREEN& image) { image.u32PixelArrayFormat = 1793; }, 3, 3}};
    for (const auto& c : cases) {
        // Both frames describe the same pixels. The cases alter descriptors and never the samples,
        // so `in` and `out` serve all of them.
        std::vector<KVIMOFFSCREEN> images = describe({in, in, out}, QBP_RGGB, 14);
        if (c.spoiled & other_frame) c.spoil(images[0]);
        if (c.spoiled & last_frame) c.spoil(images[1]);
        if (c.spoiled & output) c.spoil(images[2]);
        Merge merge = {.align_to = as_they_lie};
        EXPECT_EQ(merge({images.data(), 2}, images[2]), c.merged) << &c - cases;
        EXPECT_EQ(merge.registered, c.registered) << &c - cases;
        // Each case is refused, and a refusal mustn't have written to the output.
        EXPECT_EQ(cv::countNonZero(out), 0);
    }
}
