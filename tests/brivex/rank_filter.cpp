/*
 * Checks the minimum and maximum filter against a direct search of the window, for seven sample
 * types. The expected image is worked out once from a random input and serves two calls, first
 * into a separate output and then in place. The call in place has to come last, since it
 * overwrites the input.
 */
#include "brivex/rank_filter.h"

#include <limits>
#include <random>

#include <gtest/gtest.h>

template <class Sample> struct RankFilter : testing::Test {};
using Samples = testing::Types<uint8_t, int8_t, uint16_t, int16_t, int32_t, float, double>;
TYPED_TEST_SUITE(RankFilter, Samples);

TYPED_TEST(RankFilter, AgreesWithThePlainWindow) {
    using Cell = cv::Vec<TypeParam, 2>;   // two channels, which mustn't mix
    // Across, then down. A zero in either turns the whole filter into a copy, while a negative
    // radius merely switches off its own direction: {-1, 2} searches one column of five rows.
    constexpr int radii[][2] = {{1, 1}, {10, 3}, {0, 5}, {5, 0}, {-1, 2}, {2, -1}};
    std::mt19937 random(1);
    for (const cv::Size size : {cv::Size(1, 1), cv::Size(1, 9), cv::Size(23, 4), cv::Size(31, 17)})
        for (const auto& radius : radii)
            for (const int flags : {0, 1, 2, 3}) {
                cv::Mat_<Cell> larger(size + cv::Size(4, 4)), in = larger({2, 2, size.width, size.height});
                cv::Mat_<Cell> out, expected(size);
                // Not min(), which for floating point is the smallest positive number.
                constexpr double least = std::numeric_limits<TypeParam>::lowest();
                constexpr double most = std::numeric_limits<TypeParam>::max();
                for (Cell& cell : larger)   // what lies around the image doesn't count
                    for (int c = 0; c < 2; ++c) {   // the whole range: signs matter
                        const double share = double(random() % 1001) / 1000;
                        // Blending the two ends avoids `most - least`, which would overflow a
                        // double. For int8_t a share of 0.25 gives -96 + 31.75, cut to -64.
                        cell[c] = TypeParam(least * (1 - share) + most * share);
                    }
                const bool copied = radius[0] == 0 || radius[1] == 0;
                const int rx = copied ? 0 : std::max(radius[0], 0), ry = copied ? 0 : std::max(radius[1], 0);
                for (int y = 0; y < size.height; ++y)
                    for (int x = 0; x < size.width; ++x) {
                        Cell best = in(y, x);
                        // The window is clipped at the edges, so radii larger than the image are
                        // fine.
                        for (int v = std::max(y - ry, 0); v <= std::min(y + ry, size.height - 1); ++v)
                            for (int u = std::max(x - rx, 0); u <= std::min(x + rx, size.width - 1); ++u)
                                for (int c = 0; c < 2; ++c)
                                    best[c] = flags & 1 ? std::min(best[c], in(v, u)[c])
                                                        : std::max(best[c], in(v, u)[c]);
                        expected(y, x) = best;
                    }
                qm::minMaxFilter(in, out, radius, flags);
                EXPECT_EQ(cv::norm(out, expected, cv::NORM_INF), 0)
                    << size << ' ' << radius[0] << ' ' << radius[1] << ' ' << flags;
                const void* const buffer = in.data;
                qm::minMaxFilter(in, in, radius, flags);
                EXPECT_EQ(cv::norm(in, expected, cv::NORM_INF), 0);
                // The result must land in the caller's pixels, not in a new buffer.
                EXPECT_EQ(in.data, buffer);
            }
}
