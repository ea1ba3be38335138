/*
 * Checks a transform fitted to point pairs, the statuses that turn bad input down, and the planned
 * number of rounds. Points draws positions from a fixed seed and carries them through a known
 * transform, so a test can spoil some pairs and still measure the fit against the truth with
 * corner_error.
 */
#include <gtest/gtest.h>

#include <random>

#include "OpticalFlow/ransac.h"
#include "corner_error.h"

namespace {
struct Points {
    std::mt19937 random{11};
    double between(double from, double to) { return from + (to - from) * (random() % 100000) / 100000; }

    std::vector<PointPair> pairs(const Homography& transform, int count) {
        std::vector<PointPair> pairs;
        for (int i = 0; i < count; ++i) {
            const cv::Point2d at(between(10, 990), between(10, 740));
            pairs.push_back({at, transform(at)});
        }
        return pairs;
    }
};

Homography turned(double degrees) {
    const double c = std::cos(degrees * CV_PI / 180), s = std::sin(degrees * CV_PI / 180);
    return {.A = {c, -s, s, c}};
}
}

TEST(Ransac, SeesThroughWrongPairs) {
    const Homography tilted = {.A = {1.003, 0.004, -0.005, 0.998}, .t = {-7, 12}, .p = {4e-6, -3e-6}};
    for (const Homography& truth : {identity, Homography{.t = {5, -3}}, turned(3), tilted}) {
        Points points;
        std::vector<PointPair> pairs = points.pairs(truth, 90);
        for (int i = 0; i < 36; ++i) {
            const double angle = points.between(0, 2 * CV_PI), far = points.between(5, 30);
            // The index i * 5 / 2 gives 0, 2, 5, 7 and so on up to 87 without repeats, so 36 of
            // the 90 pairs, 40 %, are wrong by 5 to 30.
            pairs[i * 5 / 2].frame += cv::Point2f(float(far * std::cos(angle)), float(far * std::sin(angle)));
        }
        Homography found, again;
        EXPECT_EQ(calcPerspectiveMatrixRANSAC(size, pairs, found), fit_done);
        EXPECT_LE(corner_error(found, truth), 0.1);
        // The same pairs must give exactly the same matrix again, so sampling may not carry state
        // over from an earlier call.
        calcPerspectiveMatrixRANSAC(size, pairs, again);
        EXPECT_EQ(found.matrix(), again.matrix());
    }
}

TEST(Ransac, RefusesWhatNoHandWouldDo) {
    Points points;
    std::vector<PointPair> scattered = points.pairs(identity, 60), line, four = points.pairs({.t = {4, 1}}, 4);
    for (PointPair& pair : scattered) pair.frame = cv::Point2d(points.between(0, 1000), points.between(0, 750));
    for (int i = 0; i < 40; ++i)
        line.push_back({cv::Point2f(20.0f * i, 10.0f * i), cv::Point2f(20.0f * i + 3, 10.0f * i)});
    const struct { const char* what; std::vector<PointPair> pairs; int status; Homography left; } cases[] = {
        {"turned by 5 degrees", points.pairs(turned(5), 90), fit_implausible, identity},
        {"larger by 6 %", points.pairs({.A = {1.06, 0, 0, 1.06}}, 90), fit_implausible, identity},
        {"pairs that disagree", scattered, fit_implausible, identity},
        {"pairs on a line", line, fit_too_few, identity},
        {"four pairs", four, fit_too_few, {.t = {4, 1}}},
        {"none", {}, fit_too_few, identity},
    };
    for (const auto& c : cases) {
        // Starts away from both wanted results, so a call that leaves its output untouched is
        // noticed.
        Homography found = turned(1);
        EXPECT_EQ(calcPerspectiveMatrixRANSAC(size, c.pairs, found), c.status) << c.what;
        EXPECT_LT(corner_error(found, c.left), 1e-3) << c.what;
    }
}

TEST(Ransac, RoundsFallWithTheShareOfRightPairs) {
    const struct { double share; int rounds; } rows[] = {
        {0.1, 1000}, {0.34, 1000}, {0.345, 939}, {0.4, 447}, {0.5, 145},
        {0.6, 56}, {0.75, 16}, {0.9, 5}, {0.995, 1}, {1, 0}};
    // The rows agree with ln(0.01) / ln(1 - share^5), cut to a whole number and held to at most
    // 1000. For a share of 0.5 that is 4.605 / 0.03175 = 145.05, so 145.
    for (const auto& row : rows) EXPECT_EQ(updateIterNum5(row.share), row.rounds) << row.share;
}
