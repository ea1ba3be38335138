/*
 * Builds a repeatable burst of raw frames from one random texture. The constructor draws a scene
 * larger than a frame, warps it by motion(i) for each frame, and stores a noisy and a noiseless
 * version side by side. gained() then compares frame 0, as a merge left it, with the copy kept in
 * taken.
 */
#include "support/textured_burst.h"

#include <algorithm>
#include <cmath>
#include <random>

#include <opencv2/imgproc.hpp>

#include "support/night_burst.h"

namespace {
constexpr int margin = 128;   // px, for what the motion brings into view

cv::Mat1f draw_scene(const ShotOptions& options, std::mt19937& random) {
    cv::Mat1f scene(options.size + cv::Size(2 * margin, 2 * margin));
    for (float& light : scene) light = float(random() % 65536) / 65536;
    cv::Mat1f coarse;
    // Must come before the blur, which overwrites scene: the corner's raw pixels, stretched about
    // 24 times, become broad patches of light.
    cv::resize(scene({0, 0, scene.cols / 24, scene.rows / 24}), coarse, scene.size(), 0, 0, cv::INTER_CUBIC);
    cv::GaussianBlur(scene, scene, {}, 2.5);
    return options.light * (1 + 4 * (scene - 0.5f) + (coarse - 0.5f));
}
}

TexturedBurst::TexturedBurst(const ShotOptions& options)
    : options(options), black(1 << (options.depth - 4)), white((1 << options.depth) - 1) {
    std::mt19937 random(5);
    const cv::Mat1f scene = draw_scene(options, random);
    const double iso = 100 * double(options.gain);
    const double a = iso * 0.0005 + 0.0050057, b = iso * 0.000394 + iso * iso * 7.06e-7 + 0.225;
    const double to_ten_bits = 1023.0 / (white - black);
    // Black is added before clamping, so negative noise survives below the black level instead of
    // being cut off there.
    const auto count = [&](double v) { return uint16_t(std::clamp(std::lrint(v) + black, 0l, long(white))); };
    for (int i = 0; i < options.count; ++i) {
        const cv::Matx23d to_frame = motion(i) * cv::Matx33d(1, 0, -margin, 0, 1, -margin, 0, 0, 1);
        cv::Mat1f seen;
        cv::warpAffine(scene, seen, to_frame, options.size, cv::INTER_CUBIC);
        cv::Mat1w frame(options.size), still(options.size);
        std::normal_distribution<double> normal;
        for (int y = 0; y < frame.rows; ++y)
            for (int x = 0; x < frame.cols; ++x) {
                const double level = std::max(double(seen(y, x)), 0.0) * (white - black);
                // The variance a * level + b is in ten-bit units, hence the scaling there and
                // back; at depth 14 one such unit is 15359 / 1023, about 15 counts.
                const double noise = normal(random) * std::sqrt(a * level * to_ten_bits + b) / to_ten_bits;
                still(y, x) = count(level);
                frame(y, x) = count(level + noise);
            }
        frames.push_back(frame);
        clean.push_back(still);
    }
    // A plain cv::Mat copy would share pixels with frames[0] and change with it.
    taken = frames[0].clone();
}

cv::Matx23d TexturedBurst::motion(int i) const {
    cv::Matx23d m = cv::getRotationMatrix2D(cv::Point2f(options.size) / 2, i * options.turn, 1);
    // Added after the rotation, so the step follows the frame's axes: step {-6, 4} puts frame 2 at
    // (-12, 8).
    m(0, 2) += i * options.step.x;
    m(1, 2) += i * options.step.y;
    return m;
}

double TexturedBurst::gained() const {
    return psnr(frames[0], clean[0], middle(), options.depth) - psnr(taken, clean[0], middle(), options.depth);
}
