/*
 * Tests tile matching from the bottom up: the block distances, the plan of image levels, then
 * whole matches on shifted noise. Squares and Absolutes are the two sets of rules that TileMatcher
 * is instantiated with here. found() builds a pair of images with a known shift and returns the
 * share of cells in which the matcher reports exactly that shift.
 */
#include "common/tile_matcher.h"

#include <random>

#include <gtest/gtest.h>

namespace {
struct Squares {
    template <int tile>
    static uint32_t distance(const int16_t* a, ptrdiff_t a_pitch, const int16_t* b, ptrdiff_t b_pitch) {
        return squared_difference<tile>(a, a_pitch, b, b_pitch);
    }
    // For a tile of 32 px this gives 32 / 8 - 1 = 3, and 4 in Absolutes.
    static int cells_given(int tile) { return tile / 8 - 1; }
    static constexpr bool rows_adjoin = true;
};
// Each member hides the one of the same name in Squares, so a matcher with these rules uses none
// of the squared versions.
struct Absolutes : Squares {
    template <int tile>
    static uint32_t distance(const int16_t* a, ptrdiff_t a_pitch, const int16_t* b, ptrdiff_t b_pitch) {
        return absolute_difference<tile>(a, a_pitch, b, b_pitch);
    }
    static int cells_given(int tile) { return tile / 8; }
    static constexpr bool rows_adjoin = false;
};

// The mask gives 0 to most evenly only if most is a power of two less one, such as 1023. The seed
// is fixed, so each call yields the same samples for the same size.
cv::Mat1s noise(cv::Size size, int most) {
    std::mt19937 random(3);
    cv::Mat1s image(size);
    for (int16_t& sample : image) sample = int16_t(int(random()) & most);
    return image;
}

template <class Rules> double found(cv::Size size, cv::Point shift, int tile) {
    cv::Mat scene = noise(size + cv::Size(160, 160), 1023), wide;
    cv::GaussianBlur(scene, wide, {}, 2);
    // What the reference shows at p, the frame shows at p + shift. The 80 px border on each side
    // keeps both cuts inside the scene as long as no shift exceeds 80.
    const cv::Mat reference = wide({{80, 80}, size}).clone(), frame = wide({cv::Point(80, 80) - shift, size}).clone();
    const TileMatcher<Rules> matcher(reference, tile);
    cv::Mat shifts(matcher.cells(), CV_32SC2);
    matcher.match(frame, shifts, matcher.first_direction());

    int inside = 0, right = 0;
    // Counts only cells whose 16 px square still lies in the frame once shifted: with a width of
    // 300, x may be 284 at most, and 284 + 16 = 300. For the others there is nothing to find.
    const cv::Rect whole({}, size - cv::Size(15, 15));
    for (int r = 0; r < shifts.rows; ++r)
        for (int c = 0; c < shifts.cols; ++c)
            if (whole.contains(cv::Point(8 * c, 8 * r) + shift)) {
                ++inside;
                right += shifts.at<cv::Point>(r, c) == shift;
            }
    return double(right) / inside;
}
}

// The largest samples for each tile size bring the sum close to 2^32 = 4294967296: 64 * 64 *
// 1023^2 = 4286582784. A signed sum would overflow, and so would samples of 2047 in a 64 px tile.
TEST(BlockDistance, ReachesTheTopOfItsRange) {
    const cv::Mat1s a(64, 64, int16_t(0)), b(64, 64, int16_t(1023)), c(32, 32, int16_t(2047)), d(16, 16, int16_t(4095));
    EXPECT_EQ(squared_difference<64>(a[0], 64, b[0], 64), 4286582784u);
    EXPECT_EQ(squared_difference<32>(a[0], 64, c[0], 32), 4290774016u);
    EXPECT_EQ(squared_difference<16>(d[0], 16, a[0], 64), 4292870400u);
    EXPECT_EQ(absolute_difference<64>(a[0], 64, b[0], 64), 64u * 64 * 1023);
    const cv::Mat1s x = noise({24, 24}, 4095);
    uint32_t sum = 0;
    for (int i = 0; i < 64; ++i) {
        const int difference = x(i / 8, i % 8) - x(3 + i / 8, 5 + i % 8);
        sum += uint32_t(difference * difference);
    }
    // Pitches count samples, not bytes. x(3, 5) is row 3, column 5, the same place as the
    // rectangle at {5, 3} below.
    EXPECT_EQ(squared_difference<8>(x[0], 24, &x(3, 5), 24), sum);
    EXPECT_EQ(absolute_difference<16>(x[0], 24, &x(3, 5), 24),
              cv::norm(x({0, 0, 16, 16}), x({5, 3, 16, 16}), cv::NORM_L1));
}

// Levels run from the full size down. 1496 rows halve to 748 and 374, where it stops; 512 is not
// below 512 and is halved once more. Where there are several levels, the smallest searches 10 px
// around and the others 3; a single level searches 3. Tiles that do not fit whole are not counted:
// 1496 / 16 = 93.5 gives 93.
TEST(TileMatcher, LevelsHalveUntilTheShortSideIsBelow512) {
    // Of each level: rows, radius, tile, tiles_y.
    const struct { cv::Size size; int tile; std::vector<std::array<int, 4>> levels; } cases[] = {
        {{1992, 1496}, 16, {{1496, 3, 16, 93}, {748, 3, 16, 46}, {374, 10, 8, 46}}},
        {{1992, 1496}, 32, {{1496, 3, 32, 46}, {748, 3, 16, 46}, {374, 10, 8, 46}}},
        {{1992, 1496}, 64, {{1496, 3, 64, 23}, {748, 3, 32, 23}, {374, 10, 16, 23}}},
        {{512, 512}, 64, {{512, 3, 64, 8}, {256, 10, 32, 8}}},
        {{400, 256}, 32, {{256, 3, 32, 8}}},
        {{400, 100}, 32, {{100, 3, 32, 3}}},
    };
    for (const auto& c : cases) {
        const std::vector<MatchLevel> levels = match_levels(c.size, c.tile);
        ASSERT_EQ(levels.size(), c.levels.size());
        for (size_t i = 0; i < levels.size(); ++i)
            EXPECT_EQ((std::array{levels[i].rows, levels[i].radius, levels[i].tile, levels[i].tiles_y}), c.levels[i])
                << c.size << c.tile;
    }
}

TEST(TileMatcher, FindsHowFarAFrameMoved) {
    // The shifts test the reach of the levels: 31 px is 7.75 px at a quarter of the size, within a
    // radius of 10, while the 136 px high images have one level and a radius of 3, which {3, -2}
    // just meets.
    const struct { cv::Size size; cv::Point shift; } cases[] = {
        {{648, 520}, {-12, 8}}, {{1096, 1032}, {31, -29}}, {{300, 136}, {3, -2}}, {{300, 136}, {0, 0}}};
    for (const auto& c : cases)
        for (const int tile : {16, 32, 64}) {
            EXPECT_GT(found<Squares>(c.size, c.shift, tile), 0.99) << c.size << c.shift << tile;
            EXPECT_GT(found<Absolutes>(c.size, c.shift, tile), 0.99) << c.size << c.shift << tile;
        }
}
