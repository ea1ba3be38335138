// Frames of one textured scene, each moved a little further, with the noise that the library expects at a gain.
//
//     Shots shots({.count = 5, .step = {-6, 4}});
//     shots.md.stepmask = step_fusion;
//     EXPECT_EQ(qm_brivex_run(&shots.md), 0);
//     EXPECT_GT(shots.gained(), 6.5);
#pragma once
#include <cmath>
#include <random>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "brivex/brivex.h"
#include "brivex/work.h"
#include "common/raw_format.h"
#include "support/night_burst.h"

struct ShotOptions {
    int count = 5;
    cv::Size size = {1296, 1040};
    int pattern = QBP_RGGB;
    int depth = 14;
    cv::Point step = {0, 0};      // px from frame to frame
    double turn = 0;              // degrees, likewise
    float gain = 4;               // the sensor's
    float light = 0.25f;          // of full scale, on average
    int patch = 0;                // counts: a square that much brighter stands somewhere else in each frame but the first
    MemMgrHandle memory = nullptr;
};

struct Shots {
    explicit Shots(const ShotOptions& options) : options(options), black(1 << (options.depth - 4)), white((1 << options.depth) - 1) {
        std::mt19937 random(5);
        cv::Mat1f scene(options.size + cv::Size(2 * margin, 2 * margin));
        for (float& light : scene) light = float(random() % 65536) / 65536;
        cv::Mat1f coarse;
        cv::resize(scene({0, 0, scene.cols / 24, scene.rows / 24}), coarse, scene.size(), 0, 0, cv::INTER_CUBIC);
        cv::GaussianBlur(scene, scene, {}, 2.5);
        scene = options.light * (1 + 4 * (scene - 0.5f) + (coarse - 0.5f));

        const double iso = 100 * double(options.gain), a = iso * 0.0005 + 0.0050057, b = iso * 0.000394 + iso * iso * 7.06e-7 + 0.225;
        const double to_ten_bits = 1023.0 / (white - black);
        for (int i = 0; i < options.count; ++i) {
            const cv::Matx23d to_frame = motion(i) * cv::Matx33d(1, 0, -margin, 0, 1, -margin, 0, 0, 1);
            cv::Mat1f seen;
            cv::warpAffine(scene, seen, to_frame, options.size, cv::INTER_CUBIC);
            cv::Mat1w frame(options.size), still(options.size);
            std::normal_distribution<double> normal;
            if (i && options.patch) seen(patch(i)) += float(options.patch) / float(white - black);
            for (int y = 0; y < frame.rows; ++y)
                for (int x = 0; x < frame.cols; ++x) {
                    const double level = std::max(double(seen(y, x)), 0.0) * (white - black);
                    const double noise = normal(random) * std::sqrt(a * level * to_ten_bits + b) / to_ten_bits;
                    const auto count = [&](double v) { return uint16_t(std::clamp(std::lrint(v) + black, 0l, long(white))); };
                    still(y, x) = count(level);
                    frame(y, x) = count(level + noise);
                }
            frames.push_back(frame);
            clean.push_back(still);
        }
        taken = frames[0].clone();

        md.memhandle = options.memory;
        qm_brivex_initialize(&md);
        md.count = options.count;
        md.idxref = 0;
        md.stepmask = step_fusion;
        md.csvar = 1;
        md.sensorgain = options.gain;
        for (int c = 0; c < 4; ++c) {
            md.blacklevel[c] = black;
            md.whitelevel[c] = white;
        }
        for (int i = 0; i < std::min(options.count, QM_BRIVEX_MaxInput); ++i)
            convertRaw2Kvim(frames[size_t(i)], &md.input[i], options.pattern, options.depth);
    }
    ~Shots() { qm_brivex_release(&md); }
    Shots(const Shots&) = delete;

    // From a place in frame 0 to the same thing in frame i.
    cv::Matx23d motion(int i) const {
        cv::Matx23d m = cv::getRotationMatrix2D(cv::Point2f(options.size) / 2, i * options.turn, 1);
        m(0, 2) += i * options.step.x;
        m(1, 2) += i * options.step.y;
        return m;
    }

    static cv::Rect patch(int i) { return {200 + 150 * i, 300 + 100 * i, 160, 160}; }

    // dB by which frame 0 came nearer to the scene, away from what moved out of sight.
    double gained() const {
        const cv::Rect middle(100, 100, options.size.width - 200, options.size.height - 200);
        return psnr(frames[0], clean[0], middle, options.depth) - psnr(taken, clean[0], middle, options.depth);
    }

    // The frames on their way into the stages, which a run would call.
    qm_brivex_work work() const {
        qm_brivex_work work;
        work.tilesize = md.tilesize;
        work.csvar = md.csvar;
        work.bdlarge = md.bdlarge;
        work.rawiso = 100 * md.sensorgain;
        work.blacklevel = black;
        work.whitelevel = white;
        std::copy(md.wbbgr, md.wbbgr + 3, work.wbgain);
        for (const cv::Mat& frame : frames) work.input.push_back(retyped(frame, CV_16SC1)({0, frame.rows & ~15}, {0, frame.cols & ~15}));
        return work;
    }

    static constexpr int margin = 128;
    ShotOptions options;
    int black, white;
    std::vector<cv::Mat1w> frames, clean;
    cv::Mat1w taken;              // frame 0 before the run
    qm_brivex_param md;
};
