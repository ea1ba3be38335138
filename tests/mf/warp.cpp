/*
 * Checks three ways of moving pixels: raw frames by maps of a quarter of their size, raw frames by
 * a coarse grid of offsets, and 8-bit images by absolute positions. The maps say where an output
 * pixel reads from. Constant offsets are compared exactly, while turns and fades use ramps, on
 * which a sample's value gives away its place.
 */
#include <gtest/gtest.h>

#include <random>

#include "mf/raw_warp.h"
#include "mf/warp_bilinear.h"
#include "support/night_burst.h"
#include "support/rows.h"

namespace {
struct Offsets {
    explicit Offsets(cv::Size frame, float dx = 0, float dy = 0) : x(frame / 4, dx), y(frame / 4, dy) {}
    cv::Mat1f x, y;
};

bool same(const cv::Mat& a, const cv::Mat& b) { return cv::norm(a, b, cv::NORM_INF) == 0; }

cv::Mat1w warped(const cv::Mat1w& frame, const Offsets& by) {
    cv::Mat out(frame.size(), CV_16UC1);
    warp_rawimage_by_maps(frame, out, by.x, by.y);
    return out;
}
}

TEST(RawWarp, WholeFrameShifts) {
    for (const cv::Size size : {cv::Size(640, 480), cv::Size(650, 486), cv::Size(20, 34), cv::Size(14, 480)}) {
        const cv::Mat1w frame = shoot({.size = {650, 486}, .ev = {0}}).frames[0](cv::Rect({}, size));   // padded rows
        EXPECT_TRUE(same(warped(frame, Offsets(size)), frame)) << size;
        // A shift of up to 4 px reads past the right and bottom edges, so 20 px are left out
        // there. The two narrow sizes have nothing left and are tested with zero offsets only.
        const cv::Rect inside(0, 0, size.width - 20, size.height - 20);
        if (inside.width <= 0) continue;
        // In quarters of a px: 0.95 goes to 4, 0.6 to 2.
        EXPECT_TRUE(same(warped(frame, Offsets(size, 0.95f, 0.6f))(inside), frame(inside + cv::Point(4, 2)))) << size;
    }
}

TEST(RawWarp, NeverMixesColours) {
    cv::Mat1w frame(102, 154);
    // Each of the four sites of a cell has one value throughout: 1000, 21000, 41000 or 61000. Any
    // whole-cell move leaves such a frame as it is, and a mix of two colours shows at once.
    for (int y = 0; y < frame.rows; ++y)
        for (int x = 0; x < frame.cols; ++x) frame(y, x) = uint16_t(1000 + 20000 * (2 * (y & 1) + (x & 1)));
    std::mt19937 random(5);
    for (const float most : {1.0f, 10.0f, 1e3f, 1e30f}) {   // a horizon in sight sends offsets anywhere
        Offsets offsets(frame.size());
        for (cv::Mat1f* const to : {&offsets.x, &offsets.y})
            for (float& v : *to) v = most * (float(random() % 2001) / 1000 - 1);
        const ShuffledRows shuffled;
        EXPECT_TRUE(same(warped(frame, offsets), frame)) << most;
    }
}

TEST(RawWarp, FollowsATurn) {
    const cv::Size size(640, 480);
    cv::Mat1w ramp(size);
    // The largest value is 64 * 639 + 30 * 479 = 55266, which still fits into 16 bits.
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x) ramp(y, x) = uint16_t(64 * x + 30 * y);
    const Homography turn = {.A = {1, -0.02, 0.02, 1}, .t = {3, -2}, .p = {1e-5, 0}};   // of the quarter
    cv::Mat offset_x = cv::Mat1f::zeros(size / 4), offset_y = offset_x.clone(), out(size, CV_16UC1);
    get_homo_offset(turn, offset_x, offset_y);
    warp_rawimage_by_maps(ramp, out, offset_x, offset_y);
    // The maps were made in quarter coordinates, but the check walks over full pixels, so the same
    // turn is needed in their scale.
    const Homography full = turn.scaled(4);
    double worst = 0;
    for (int y = 40; y < size.height - 40; ++y)
        for (int x = 40; x < size.width - 40; ++x) {
            const cv::Point2d place = full(cv::Point2d(x, y));
            worst = std::max(worst, std::abs(out.at<uint16_t>(y, x) - (64 * place.x + 30 * place.y)));
        }
    // One px off both ways costs 64 + 30 = 94 on this ramp, and two are allowed.
    EXPECT_LT(worst, 94 * 2);   // whole cells: at most a px off each way, and the middle of a cell isn't on a sample
}

TEST(RawWarp, AnOffsetFadesTowardsTheNextBlocks) {
    cv::Mat1w ramp(80, 80), out(ramp.size());
    for (int x = 0; x < ramp.cols; ++x) ramp.col(x).setTo(64 * x);
    cv::Mat1i grid_x = cv::Mat1i::zeros(5, 5), grid_y = grid_x.clone();
    grid_x(2, 2) = 4;                            // around (40, 40)
    warp_rawimage(ramp, out, grid_x, grid_y);
    // Of a whole cell.
    const auto share = [](int at) { return std::max(1 - std::abs(at / 2 * 2 + 1 - 40) / 16.0, 0.0); };
    double worst = 0;
    for (int y = 0; y < out.rows; ++y)
        for (int x = 0; x < out.cols; ++x)
            worst = std::max(worst, std::abs(out(y, x) - ramp(y, x) - 4 * 64 * share(y) * share(x)));
    // The full offset is worth 4 * 64 = 256, so one step of a weight is 4 levels.
    EXPECT_LT(worst, 8);                         // weights count in 1/64
}

TEST(WarpBilinear, BetweenFourPixels) {
    const cv::Mat1b image = (cv::Mat1b(3, 4) << 10, 20, 30, 40, 50, 60, 70, 80, 90, 100, 110, 120);
    const struct { float x, y; int level; } cases[] = {
        {0, 0, 10}, {0.5f, 0, 15}, {0, 0.5f, 30}, {1.25f, 1.5f, 82}, {-7, -3, 10}, {90, 90, 70}};
    for (const auto& c : cases) {
        cv::Mat out = image.clone();
        // Source and target are the same matrix, so pixels already written must not feed the later
        // ones.
        pmx::warpBilinear(out, out, cv::Mat1f(3, 4, c.x), cv::Mat1f(3, 4, c.y));
        EXPECT_TRUE(same(out, cv::Mat1b(3, 4, uint8_t(c.level)))) << c.x << ' ' << c.y << '\n' << out;
    }
}
