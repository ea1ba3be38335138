// Frames of one textured scene, each moved a little further, with the noise that the tile merges expect at a gain.
//
//     TexturedBurst burst({.count = 5, .step = {-6, 4}});
//     merge(burst.frames);
//     EXPECT_GT(burst.gained(), 6.5);
#pragma once
#include <vector>

#include <opencv2/core.hpp>

#include "common/bayer.h"

struct ShotOptions {
    int count = 5;
    cv::Size size = {1296, 1040};
    int pattern = QBP_RGGB;
    int depth = 14;
    cv::Point step = {0, 0};      // px from frame to frame
    double turn = 0;              // degrees, likewise
    float gain = 4;               // the sensor's
    float light = 0.25f;          // of full scale, on average
};

struct TexturedBurst {
    explicit TexturedBurst(const ShotOptions& options);

    // From a place in frame 0 to the same thing in frame i.
    cv::Matx23d motion(int i) const;

    // A place of its own for each frame but the first, where a test may let something appear.
    cv::Rect patch(int i) const {
        const int unit = options.size.height / 104;
        return {(20 + 15 * i) * unit, (30 + 10 * i) * unit, 16 * unit, 16 * unit};
    }

    // Away from what moved out of sight.
    cv::Rect middle() const { return {100, 100, options.size.width - 200, options.size.height - 200}; }

    // dB by which frame 0 came nearer to the scene there.
    double gained() const;

    ShotOptions options;
    int black, white;
    std::vector<cv::Mat1w> frames, clean;
    cv::Mat1w taken;              // frame 0 before the run
};
