/*
 * Compares raw_sharp with a plain calculation of the same filter, then pins its tables, its effect
 * on flats and edges, and its refusals. PlainSharpening works tile by tile: it makes luminance and
 * its local mean, pulls dark samples towards grey, and adds back a limited part of each sample's
 * difference from its neighbours. The share depends on brightness, detail and the place in the
 * frame. It uses the SharpTables of the tested code, so the tables have a test of their own.
 */
#include "isp/raw_sharp.h"

#include <gtest/gtest.h>

#include <span>

#include "common/raw_format.h"
#include "isp/sharp_tables.h"
#include "support/rows.h"

namespace {
// Wraps both matrices as images of the same format. Passing one matrix twice sharpens a frame onto
// itself, which several tests do.
int sharpen(const cv::Mat1w& in, cv::Mat1w& out, const SharpSettings& settings, int bits = 12, int pattern = QBP_RGGB) {
    KVIMOFFSCREEN source = {}, destination = {};
    convertRaw2Kvim(in, &source, pattern, bits);
    convertRaw2Kvim(out, &destination, pattern, bits);
    return raw_sharp(nullptr, &source, &destination, settings);
}

// A bright disc with a soft edge on a slope, with noise: detail of every size and brightness.
cv::Mat1w disc(cv::Size size) {
    cv::Mat1w image(size);
    cv::RNG random(2);
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x) {
            const double away =
                std::hypot(x - size.width / 2, y - size.height / 2) - std::min(size.width, size.height) / 3.0;
            const double level =
                100 + 700.0 * x / size.width + 2400 / (1 + std::exp(away / 2)) + 20 * ((x & 1) + (y & 1));
            image(y, x) = cv::saturate_cast<uint16_t>(level + random.gaussian(25));
        }
    return image;
}

// The definition, sample by sample and tile after tile.
struct PlainSharpening {
    const SharpSettings& settings;
    const SharpTables& t;
    // Tiles read from in and write to out, so no tile sees what another has sharpened. in has to
    // stay declared first, because out is copied from it.
    cv::Mat1w in, out = in.clone();

    int sample(int y, int x) const {
        // Outside samples come from the outermost two of the same parity: -1 reads 1, and with a
        // size of 130, 131 reads 129. This keeps the colour only for even sizes.
        const auto inside = [](int i, int size) { return i < 0 ? i & 1 : i >= size ? size - 2 + (i & 1) : i; };
        return in(inside(y, in.rows), inside(x, in.cols));
    }

    void tile(int col, int row) {
        // The last tile is moved back to end at the frame's edge, and 4 samples of margin lie
        // before each tile. At a width of 1400, column 10 starts at 1272 rather than 1280, so its
        // window starts at 1268.
        const int W = in.cols, H = in.rows, x0 = std::min(128 * col, W - 128) - 4,
                  y0 = std::min(128 * row, H - 128) - 4;
        cv::Mat1i p(136, 136), luma(68, 68), mean(68, 68), sharp;
        for (int y = 0; y < 136; ++y)
            for (int x = 0; x < 136; ++x) p(y, x) = sample(y0 + y, x0 + x);
        for (int y = 0; y < 68; ++y)
            for (int x = 0; x < 68; ++x) {
                // Half of the 18 fraction bits that the sum loses below, for rounding.
                uint32_t sum = 131072;
                for (int s = 0; s < 4; ++s) sum += t.luma[s][p(2 * y + s / 2, 2 * x + s % 2)];
                luma(y, x) = std::min(t.green_black + int(sum >> 18), 4095);
            }
        for (int y = 0; y < 68; ++y)
            for (int x = 0; x < 68; ++x) {
                int sum = 0;
                for (int i = 0; i < 25; ++i)
                    sum += luma(std::clamp(y + i / 5 - 2, 0, 67), std::clamp(x + i % 5 - 2, 0, 67));
                // 163 / 4096 is slightly less than 1 / 25, so a flat luminance of 1000 has a mean
                // of 995 and a detail of 5. An exact division here would change the gains.
                mean(y, x) = std::min((sum * 163 + 2048) >> 12, 4095);
            }
        // The margin is changed too, because the 3 x 3 mean below reads it. Luminance and mean
        // keep the values from before this step.
        if (settings.shadow_strength > 0)
            for (int y = 0; y < 136; ++y)
                for (int x = 0; x < 136; ++x) {
                    const int L = luma(y / 2, x / 2), s = 2 * (y % 2) + x % 2,
                              q9 = int(512 / settings.channel_gain[s] + 0.5f);
                    // Grey for this site is the luminance above black divided by the channel's
                    // gain. At a gain of 1.9 q9 is 269, so 1000 above black becomes 525.
                    const int grey = int(settings.black_level[s]) + (((L - t.green_black) * q9 + 256) >> 9);
                    // A weight of 1024 replaces the sample with grey, and 512 goes half the way.
                    p(y, x) += ((grey - p(y, x)) * t.shadow_weight[L] + 512) >> 10;
                }
        sharp = p.clone();
        for (int y = 4; y < 132; ++y)
            for (int x = 4; x < 132; ++x) {
                int sum = 0;
                // Steps of two stay within one colour.
                for (int i = 0; i < 9; ++i) sum += p(y + i / 3 * 2 - 2, x + i % 3 * 2 - 2);
                // Channels with a larger gain get a smaller limit, since the gain enlarges the
                // correction later: 150 at a gain of 1, 79 at 1.9.
                const int limit = int(150 / settings.channel_gain[2 * (y % 2) + x % 2] + 0.5f);
                const int away = std::clamp(p(y, x) - std::min((sum * 455 + 2048) >> 12, 4095), -limit, limit);
                const int level = mean(y / 2, x / 2), detail = std::abs(luma(y / 2, x / 2) - level);
                const int gain = gain_of(col, row, x0, y0, x / 2, y / 2, level, detail);
                // A gain of 128 adds the whole difference. With a sample of 1000, a difference of
                // 40 and a gain of 64 the result is 1020.
                out(y0 + y, x0 + x) = uint16_t(std::clamp(((p(y, x) << 7) + away * gain) >> 7, 0, 4095));
            }
    }

    // Gives the gain of one cell, with x and y counted in cells of the window. Tiles inside the
    // ring at one eighth of each side use the centre table, tiles outside it the border table, and
    // tiles on the ring blend the two.
    int gain_of(int col, int row, int x0, int y0, int x, int y, int level, int detail) const {
        // At a width of 1400 the ring lies at 175 and 1225, in tile columns 1 and 9: columns 2 to
        // 8 are inside, 0 and 10 outside.
        const int W = in.cols, H = in.rows, Lp = W / 8, Rp = W / 8 * 8 - W / 8, Tp = H / 8, Bp = H / 8 * 8 - H / 8;
        const int Lt = Lp / 128, Rt = Rp / 128, Tt = Tp / 128, Bt = Bp / 128;
        const int q = detail * t.detail_weight[level], i = std::min((q + 2) >> 2, 127);
        // The boost for brightness applies only up to index 59, so strong detail gets the table
        // value alone.
        const int boost = (q + 2) >> 2 <= 59 ? t.boost[level] : 0, centre = t.gain_centre[i], border = t.gain_border[i];
        const auto blend = [&](float w, int one, int two) {
            return int((1 - w) * float(one) + w * float(two)) + boost;
        };
        const auto ramp = [](int v, int s, int e) {
            // Equal ends make a step, which avoids a division by zero.
            return s == e ? float(v >= s) : std::clamp(float(v - s) / float(e - s), 0.0f, 1.0f);
        };

        if (!settings.centre_weighting || (Tt < row && row < Bt && Lt < col && col < Rt)) return centre + boost;
        if (row > Bt || col < Lt || col > Rt || row < Tt) return border + boost;
        // The blend reaches 64 samples across and 48 down, cut at the tile and halved into cells.
        // For column 1 at a width of 1400 it runs from cell 0 to cell 25.
        const int left = std::max(Lp - x0 - 64, 0) / 2, left_end = (Lp - x0) / 2;
        const int top = std::max(Tp - y0 - 48, 0) / 2, top_end = (Tp - y0) / 2;
        const int right = std::min(Rp - x0, 128) / 2, right_end = std::min(Rp - x0 + 64, 128) / 2;
        const int bottom = std::min(Bp - y0, 128) / 2, bottom_end = std::min(Bp - y0 + 48, 128) / 2;
        // Left and top are tested first. In a 130 x 128 frame all four ring tiles are 0, so tile 0
        // matches every corner and must count as 3.
        const int corner = col == Lt && row == Tt ? 3 : col == Rt && row == Tt ? 4
                         : col == Lt && row == Bt ? 5 : col == Rt && row == Bt ? 6 : 0;
        if (!corner) {
            if (col == Lt) return blend(ramp(x, left, left_end), border, centre);
            if (col == Rt) return blend(ramp(x, right, right_end), centre, border);
            if (row == Tt) return blend(ramp(y, top, top_end), border, centre);
            return blend(ramp(y, bottom, bottom_end), centre, border);
        }
        // Odd corners are on the left, and those below 5 at the top.
        const int xs = corner % 2 ? left : right, xe = corner % 2 ? left_end : right_end;
        const int ys = corner < 5 ? top : bottom, ye = corner < 5 ? top_end : bottom_end;
        const float tx = ramp(x, xs, xe), ty = ramp(y, ys, ye);
        float w = 0;
        // w is the share of the border table. The factors 3 and 4 stem from the 48 by 64 reach and
        // choose which direction decides. In corner 3 with both starts at 0, ends at 25 and 11,
        // cell (10, 6) has 30 against 24, so the rows decide and w is 1 - 6 / 11.
        switch (corner) {
        case 3:
            w = y <= ys || x <= xs ? 1 : y > ye && x > xe ? 0 : 3 * (x - xs) <= 4 * (y - ys) ? 1 - tx : 1 - ty;
            break;
        case 4: w = y <= ys || x >= xe ? 1 : y > ye && x < xs ? 0 : 3 * (xe - x) > 4 * (y - ys) ? 1 - ty : tx; break;
        case 5: w = y >= ye || x <= xs ? 1 : y < ys && x > xe ? 0 : 3 * (x - xs) > 4 * (ye - y) ? ty : 1 - tx; break;
        case 6: w = y >= ye || x >= xe ? 1 : y < ys && x < xs ? 0 : 4 * (ye - y) >= 3 * (xe - x) ? tx : ty; break;
        }
        return blend(w, centre, border);
    }
};
}

TEST(RawSharp, AgreesWithTheDefinitionWhereverATileLies) {
    const SharpSettings plain = {.strength = 60, .strength_base = 30};
    const SharpSettings everywhere = {.strength = 90, .strength_base = 90, .centre_weighting = false};
    const SharpSettings all = {.strength = 60,
                               .strength_base = 90,
                               .gain_length = 30,
                               .channel_gain = {1.9f, 1, 1.1f, 1.6f},
                               .black_level = {64, 60, 66, 70},
                               .white_level = {4000, 4050, 4095, 4095},
                               .curve_level = 96,
                               .shadow_strength = 85};
    const struct { cv::Size size; const SharpSettings& settings; int pattern; } cases[] = {
        {{1400, 1170}, plain, QBP_RGGB}, {{1400, 1170}, all, QBP_RGGB}, {{960, 1180}, plain, QBP_GBRG},
        {{390, 260}, everywhere, QBP_BGGR}, {{130, 128}, plain, QBP_GRBG}};
    for (const auto& c : cases) {
        const SharpTables tables(c.settings, c.pattern);
        PlainSharpening expected{c.settings, tables, disc(c.size)};
        // The order matters where the last tile overlaps the one before it, since the later one
        // overwrites.
        for (int row = 0; row < (c.size.height + 127) / 128; ++row)
            for (int col = 0; col < (c.size.width + 127) / 128; ++col) expected.tile(col, row);
        cv::Mat1w out(c.size), frame = expected.in.clone();
        EXPECT_EQ(sharpen(expected.in, out, c.settings, 12, c.pattern), ok);
        EXPECT_EQ(cv::norm(out, expected.out, cv::NORM_INF), 0) << c.size;
        const ShuffledRows shuffled;
        EXPECT_EQ(sharpen(frame, frame, c.settings, 12, c.pattern), ok);      // a frame onto itself, on one thread
        EXPECT_EQ(cv::norm(frame, expected.out, cv::NORM_INF), 0) << c.size;
    }
}

TEST(RawSharp, FlatFramesStayAndEdgesGetSteeper) {
    // A flat 3000 has a 3 x 3 mean of 2999 after rounding, but a difference of 1 is lost in the
    // shift for gains below 128. The expected 14-bit values are four times a 12-bit level plus 2:
    // 2250 gives 9002.
    const struct { int bits, in, out; } flat[] = {
        {10, 1023, 1023}, {10, 77, 77}, {12, 3000, 3000}, {12, 5000, 4095}, {14, 9000, 9002}, {14, 16383, 16382}};
    for (const auto& c : flat) {
        cv::Mat1w frame(200, 300, uint16_t(c.in));
        EXPECT_EQ(sharpen(frame, frame, {.strength = 100, .strength_base = 100}, c.bits), ok);
        EXPECT_EQ(cv::countNonZero(frame != c.out), 0) << c.bits << ' ' << c.in << ' ' << frame(0, 0);
    }
    int steepness = 0;
    for (const int strength : {0, 20, 60, 100, 200}) {
        cv::Mat1w frame(200, 300);
        // Over ten cells.
        for (int x = 0; x < frame.cols; ++x) frame.col(x) = 500 + std::clamp(40 * (x / 2 - 75), -200, 200);
        EXPECT_EQ(sharpen(frame, frame, {.strength = strength, .strength_base = strength}), ok);
        const int now = frame(100, 160) - frame(100, 140);
        if (strength == 0) EXPECT_EQ(now, 400);
        else if (strength == 200) EXPECT_GE(now, steepness);
        else EXPECT_GT(now, steepness) << strength;
        steepness = now;
    }
}

TEST(RawSharp, TablesHoldWhatTheirLevelsSay) {
    // With black at 0 and white at 4095, the gain climbs from 1024 to 1536, a factor of 1.5,
    // between levels 720 and 1293.
    const LevelTables levels = build_level_tables(0, 4095, 1);
    const struct { int level, gain; } gains[] = {
        {0, 1024}, {720, 1024}, {721, 1025}, {1292, 1535}, {1293, 1536}, {4095, 1536}};
    for (const auto& g : gains) EXPECT_EQ(levels.level_gain[g.level], g.gain) << g.level;

    const SharpTables weak({.strength = 60, .strength_base = 60}, QBP_RGGB);
    const SharpTables strong({.strength = 200, .strength_base = 200}, QBP_RGGB);
    // The border table reaches full strength only at index 59, the centre table by 20, so weak
    // detail is sharpened less near the edges.
    const struct { int detail, centre, border; } details[] = {
        {0, 0, 0}, {5, 24, 2}, {20, 60, 24}, {58, 60, 59}, {59, 60, 60}, {127, 60, 60}};
    for (const auto& d : details) {
        EXPECT_EQ(weak.gain_centre[d.detail], d.centre) << d.detail;
        EXPECT_EQ(weak.gain_border[d.detail], d.border) << d.detail;
    }
    EXPECT_TRUE(std::ranges::is_sorted(strong.gain_border));     // nothing wraps around
    EXPECT_EQ(strong.gain_border[127], 255);

    const LevelTables lifted = build_level_tables(64, 4000, 1.3f);
    EXPECT_TRUE(std::ranges::is_sorted(std::span(lifted.level_map).first(4001)));
    EXPECT_GT(lifted.level_map[1000], 1050);
    // 614 of 1024 moves the darkest samples 60 % of the way to grey. More strength also reaches
    // brighter levels.
    const struct { int strength, darkest, last; } shadows[] = {{40, 614, 104}, {85, 1024, 119}, {107, 1024, 125}};
    for (const auto& s : shadows) {
        uint16_t weight[4096];
        build_shadow_table(levels, weight, 0, 4095, s.strength);
        EXPECT_EQ(weight[0], s.darkest) << s.strength;
        EXPECT_GT(weight[s.last], 0) << s.strength;
        EXPECT_EQ(weight[s.last + 1], 0) << s.strength;
    }
}

TEST(RawSharp, RefusesWithoutWriting) {
    const cv::Mat1w before = disc({300, 200});
    // Clones, so that a stray write could not reach before, which they are compared with.
    cv::Mat1w frame = before.clone(), narrow = before.colRange(0, 126).clone(), odd = before.colRange(0, 201).clone();
    EXPECT_EQ(sharpen(narrow, narrow, {.strength = 50}), bad_argument);
    EXPECT_EQ(sharpen(odd, odd, {.strength = 50}), bad_argument);
    EXPECT_EQ(sharpen(frame, frame, {.strength = 50, .gain_length = 129}), bad_argument);
    EXPECT_EQ(sharpen(frame, frame, {.strength = 50, .black_level = {0, 4095, 0, 0}}), bad_argument);
    KVIMOFFSCREEN gray = {};
    convertRaw2Kvim(frame, &gray, QBP_RGGB, 12);
    gray.u32PixelArrayFormat = 1793;
    EXPECT_EQ(raw_sharp(nullptr, &gray, &gray, {}), unsupported_format);

    const int held = host::blocks_held();
    int n = 1;
    for (; n < 100; ++n) {
        host::fail_allocation(n);
        const int status = sharpen(frame, frame, {.strength = 50, .strength_base = 50});
        if (status == ok) break;
        ASSERT_EQ(status, no_memory);
        // The first round also covers the refusals above that were given this frame.
        ASSERT_EQ(cv::norm(frame, before, cv::NORM_INF), 0);
    }
    host::fail_allocation(0);
    EXPECT_GT(n, 3);
    // Counted once for all rounds, so a block lost in any of them shows here.
    EXPECT_EQ(host::blocks_held(), held);
    EXPECT_EQ(cv::norm(narrow, before.colRange(0, 126), cv::NORM_INF), 0);
}
