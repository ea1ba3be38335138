/*
 * Checks which frame of a burst select_frames moves to the front, and which frames it overwrites
 * with a better one. Frames builds a burst without noise or motion, so that only blur, contrast or
 * brightness set the frames apart. It keeps a copy of each frame, and a test then asks which
 * original lies at which place.
 */
#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "mf/select_frames.h"
#include "support/night_burst.h"

namespace {
// Frames of one view, each blurred by its own σ in px; the samples tell them apart afterwards.
struct Frames {
    NightBurst burst;
    std::vector<_tag_RAWImage> raw;
    std::vector<cv::Mat1w> before;

    explicit Frames(const std::vector<double>& blur)
        : burst(shoot(
              {.size = {320, 240}, .ev = std::vector<float>(blur.size()), .shift = 0, .rotation = 0, .noise = false})) {
        for (size_t i = 0; i < blur.size(); ++i) {
            if (blur[i] > 0) cv::GaussianBlur(burst.frames[i], burst.frames[i], {}, blur[i]);
            // The copy has to come after the blur, since holds() compares samples exactly.
            before.push_back(burst.frames[i].clone());
            raw.push_back(burst.raw(i));
        }
    }
    bool holds(size_t place, size_t frame) const {
        return cv::norm(samples(raw[place]), before[frame], cv::NORM_INF) == 0;
    }
};
const faceInfo no_faces = {};
}

TEST(SelectFrames, TheSharpestOfTheRangeComesFirst) {
    // The sharpest frame of all is the last, outside the range of 3, so it must not win. Frame 1
    // swaps places with frame 0.
    Frames frames({3, 1, 2, 0});
    EXPECT_EQ(select_frames(frames.raw, 3, 4, no_faces), 1);
    for (const auto& [place, frame] : {std::pair(0, 1), {1, 0}, {2, 2}, {3, 3}})
        EXPECT_TRUE(frames.holds(size_t(place), size_t(frame)));
}

TEST(SelectFrames, BlurredOnesBecomeTheBestOfTheRestUpToALimit) {
    Frames frames({5, 0, 0.3, 5, 5});
    EXPECT_EQ(select_frames(frames.raw, 5, 3, no_faces), 1);
    // Frames 0 and 1 swap first. Frame 2 then replaces the blurred ones at places 1 and 3, while
    // place 4 is past the limit and keeps its own.
    for (const auto& [place, frame] : {std::pair(0, 1), {1, 2}, {2, 2}, {3, 2}, {4, 4}})
        EXPECT_TRUE(frames.holds(size_t(place), size_t(frame))) << place;
}

TEST(SelectFrames, ATenthLessSharpIsTheLimit) {
    for (const auto& [contrast, holds] : {std::pair(0.93, 1), {0.87, 2}}) {
        Frames frames({0, 0, 0});
        const int black = frames.raw[1].blackLevel[0];
        // Scaling around the black level weakens the detail without blurring it. The reference
        // copy changes first and is then written to the burst, so both stay equal.
        frames.before[1] = (frames.before[1] - black) * contrast + black;
        frames.before[1].copyTo(frames.burst.frames[1]);
        // With a range of 1, frame 0 stays the reference, and only the fate of frame 1 is in
        // question.
        select_frames(frames.raw, 1, 1, no_faces);
        EXPECT_TRUE(frames.holds(1, size_t(holds))) << contrast;
    }
}

// The second frame is the sharpest, and too bright but for a part.
TEST(SelectFrames, AFaceOfAnotherBrightnessDisqualifies) {
    const struct { __tag_rect face; size_t held[2]; } cases[] = {
        {{40, 40, 280, 200}, {0, 2}}, {{80, 80, 160, 160}, {1, 0}},
        {{400, 300, 500, 400}, {0, 1}}};       // beyond the frame there is nothing to compare
    for (auto [face, held] : cases) {
        Frames frames({0.35, 0, 0.35, 0.35});
        cv::Mat1w& second = frames.burst.frames[1];
        second += 450;
        const cv::Rect part(80, 80, 80, 80);
        // This square keeps its normal brightness. The second face lies exactly on it, so there
        // the frame passes and wins; the first face reaches beyond it.
        frames.burst.clean[1](part).copyTo(second(part));
        second.copyTo(frames.before[1]);
        EXPECT_EQ(select_frames(frames.raw, 4, 2, {1, &face, nullptr}), held[0]) << face.left;
        for (const size_t place : {0, 1}) EXPECT_TRUE(frames.holds(place, held[place])) << face.left << ' ' << place;
    }
}
