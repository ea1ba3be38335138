/*
 * Checks the alignment of gray images against motions that are known because the tests make them.
 * texture() draws a picture, moved() warps it by a homography, and alignGray() has to find that
 * homography again through a tracker built on the reference. Further tests cover slots used in
 * parallel, input that can't be aligned, failing allocations, a reference that moves along, and
 * the fitting of brightness. All random seeds are fixed, so each run sees the same images.
 */
#include <gtest/gtest.h>

#include <future>
#include <random>

#include <opencv2/imgproc.hpp>

#include "OpticalFlow/OpticalFlow.h"
#include "common/match_histogram.h"
#include "corner_error.h"

namespace {
// Blobs of all sizes, with a margin for what a motion brings into view.
cv::Mat1b texture(cv::Size size) {
    std::mt19937 random(3);
    cv::Mat1b image(size, uint8_t(90));
    // One blob for every 500 pixels: 1500 at full size, but none at 2 x 16, which stays an even
    // 90.
    for (int i = 0; i < size.area() / 500; ++i) {
        const cv::Point at(int(random() % unsigned(size.width)), int(random() % unsigned(size.height)));
        cv::circle(image, at, int(random() % 20) + 2, cv::Scalar(double(random() % 200 + 20)), cv::FILLED);
    }
    cv::GaussianBlur(image, image, {}, 1);
    return image;
}

// The shift is added after turning and scaling, so it is the motion of the centre itself. The
// corners are 625 px from there: 1 degree moves them by about 11 px more.
Homography about_the_centre(double degrees, double scale, cv::Point2d shift) {
    const cv::Matx23d m = cv::getRotationMatrix2D(cv::Point2f(size) / 2, degrees, scale);
    return {.A = {m(0, 0), m(0, 1), m(1, 0), m(1, 1)}, .t = {m(0, 2) + shift.x, m(1, 2) + shift.y}};
}

cv::Mat1b moved(const cv::Mat1b& image, const Homography& motion, double gain = 1, double noise = 0) {
    cv::Mat1f seen, grain(image.size());
    // The matrix leads from the image to the result, the direction in which alignGray() reports
    // its homography. Working in float keeps noise below 0 or above 255 from being cut before the
    // final conversion to 8 bits.
    cv::warpPerspective(cv::Mat1f(image), seen, motion.matrix(), image.size(), cv::INTER_CUBIC, cv::BORDER_REFLECT);
    cv::RNG random(5);
    random.fill(grain, cv::RNG::NORMAL, 0, noise);
    return seen * gain + grain;
}
}

TEST(Alignment, FindsAKnownMotionUnderNoise) {
    const cv::Mat1b clean = texture(size), reference = moved(clean, identity, 1, 10);
    const auto tracker = initTracker(nullptr, reference, 16);
    ASSERT_TRUE(tracker);
    struct Case { double degrees, scale; cv::Point2d shift; double gain; };
    const Case cases[] = {{0, 1, {0, 0}, 1},
                          {0.3, 1.002, {3, 0}, 1},
                          {0.3, 1.002, {0, 15}, 1},
                          {-1, 0.99, {-12, 12}, 1},
                          {0.3, 1.002, {3, 15}, 0.6}};
    for (const Case& c : cases) {
        const Homography motion = about_the_centre(c.degrees, c.scale, c.shift);
        cv::Mat1b gray = moved(clean, motion, c.gain, 10 * c.gain);
        // Slot 15 is the last of the 16 asked for above.
        const Alignment found = alignGray(tracker.get(), 15, gray, reference);
        EXPECT_EQ(found.status, fit_done);
        EXPECT_GE(found.pairs, 60) << c.shift;
        EXPECT_LE(corner_error(found.homography, motion), 0.3) << c.shift;
        // alignGray() also fits the brightness of `gray` in place. At a gain of 0.6 the means
        // would otherwise be far apart.
        EXPECT_NEAR(cv::mean(gray)[0], cv::mean(reference)[0], 2);
    }
}

TEST(Alignment, SlotsAreTrackedSideBySide) {
    const cv::Mat1b reference = texture(size);
    const auto tracker = initTracker(nullptr, reference, 8);
    // Each slot gets a motion of its own, so results that got mixed up between slots would show.
    const auto align = [&](int slot) {
        cv::Mat1b gray = moved(reference, about_the_centre(0.1 * slot, 1, {2.0 * slot, 0}));
        return alignGray(tracker.get(), slot, gray, reference).homography;
    };
    std::vector<std::future<Homography>> found;
    // The async policy forces threads; the default one could put the work off until get() and run
    // it in sequence.
    for (int slot = 0; slot < 8; ++slot) found.push_back(std::async(std::launch::async, align, slot));
    for (int slot = 0; slot < 8; ++slot) {
        const Homography side_by_side = found[slot].get();   // before the slot is used again
        // Compared exactly: what the other slots do at the same time must not change even the last
        // bit.
        EXPECT_EQ(side_by_side.matrix(), align(slot).matrix()) << slot;
    }
}

TEST(Alignment, NothingToFollowLeavesTheIdentity) {
    const cv::Mat1b reference = texture(size), flat(size, uint8_t(80)), narrow = texture({2, 16});
    // The frame is cloned by the callers since alignGray() may write to it, and the reference
    // serves several cases.
    const auto refused = [](const cv::Mat1b& reference, cv::Mat1b gray, int slots, int slot) {
        const auto tracker = initTracker(nullptr, reference, slots);
        const Alignment found = alignGray(tracker.get(), slot, gray, reference);
        return found.status != fit_done && found.homography.matrix() == identity.matrix();
    };
    EXPECT_TRUE(refused(reference, flat.clone(), 1, 0));
    EXPECT_TRUE(refused(flat, reference.clone(), 1, 0));
    EXPECT_TRUE(refused(narrow, narrow.clone(), 1, 0));
    EXPECT_TRUE(refused(reference, reference.clone(), 17, 0));   // no tracker
    EXPECT_TRUE(refused(reference, reference.clone(), 1, 1));    // no such slot
}

TEST(Alignment, AFailedAllocationGivesNoTrackerAndTakesNoMemory) {
    const cv::Mat1b reference = texture({200, 150});
    const int held = host::blocks_held();
    host::fail_allocation(0);
    initTracker(nullptr, reference, 2);
    // Takes the number of allocations that one successful set-up makes. The loop then lets each of
    // them fail in turn, so every way out of a half-built tracker is taken.
    const int allocations = host::fail_allocation(0);
    EXPECT_GT(allocations, 0);
    for (int n = 1; n <= allocations; ++n) {
        host::fail_allocation(n);
        EXPECT_FALSE(initTracker(nullptr, reference, 2)) << n;
    }
    host::fail_allocation(0);
    // The trackers were dropped at once, so any block still held here was leaked.
    EXPECT_EQ(host::blocks_held(), held);
}

TEST(Tracker, TheFrameBecomesTheNextReferenceOnRequest) {
    const cv::Mat1b first = texture(size);
    const auto tracker = initTracker(nullptr, first, 1);
    const float x = tracker->refX[40], y = tracker->refY[40];
    // Each frame is moved from the first by the whole distance so far, but from the one before by
    // only 12 and 5 px. Point 40 can end 48 and 20 px away only if the reference follows.
    for (int step = 1; step <= 4; ++step)   // 48 px in all, more than one frame may move
        EXPECT_GT(trackFrame(*tracker, 0, moved(first, about_the_centre(0, 1, {12.0 * step, 5.0 * step})), true), 60);
    EXPECT_NEAR(tracker->refX[40], x + 48, 0.5);
    EXPECT_NEAR(tracker->refY[40], y + 20, 0.5);
}

TEST(MatchHistogram, BringsEachTenthOfThePixelsToItsPlace) {
    const cv::Mat1b reference = texture(size);
    cv::Mat1b same = reference.clone();
    matchHistogram(same, reference, 10);
    EXPECT_EQ(cv::norm(same, reference, cv::NORM_INF), 0);

    const struct { double gain, offset; int segments; } cases[] = {{0.3, 0, 10}, {0.3, 0, 20}, {0.8, 40, 10}};
    for (const auto& c : cases) {
        cv::Mat1b dim = reference * c.gain + c.offset;
        matchHistogram(dim, reference, c.segments);
        // The mean error per pixel. At a gain of 0.3 about 3.3 levels fall into one and can't be
        // told apart again, so that much is allowed; at 0.8 it is 1.25.
        EXPECT_LT(cv::norm(dim, reference, cv::NORM_L1) / size.area(), 1 / c.gain) << c.gain;   // what a level is wide
    }
    cv::Mat1b dark = reference * 0.03, halves(size, uint8_t(0));   // all within the lowest levels; nothing between two
    halves.rowRange(0, size.height / 2) = uint8_t(255);
    for (cv::Mat1b* const extreme : {&dark, &halves}) {
        const auto lut = histogram_match_lut(getHist(*extreme), getHist(reference), 10);
        // No level may come out darker than one below it; equal ones are fine.
        EXPECT_TRUE(std::ranges::is_sorted(lut));
    }
}
