// A hand-held burst of a dark scene, drawn from a seed: what tests and examples feed to a stage.
//
//     const NightBurst burst = shoot({.depth = 12, .moving_object = true});
//     merge(burst.frames, out);
//     EXPECT_GT(psnr(out, burst.clean[0], burst.scene.texture, 12), 38);
//
// The scene holds texture and edges to track, six flat gray patches, a lamp that is clipped at full exposure, and a
// dark corner; on request a face, and a square that moves 24 px from frame to frame. Frame 0 isn't moved: the places
// in `scene` are right for it, and within a few pixels for all others.
#pragma once
#include <vector>

#include <opencv2/core.hpp>

#include "common/bayer.h"
#include "common/records.h"

struct ShootOptions {
    cv::Size size = {1024, 768};
    int pattern = QBP_RGGB;
    int depth = 14;                             // 10, 12 or 14 bits
    std::vector<float> ev = {0, 0, 0, 0, -2, -4};   // needs three levels, two frames or more at the brightest
    float sensor_gain = 16;                     // scales the noise too
    float isp_gain = 1;                         // left to the pipeline: samples are darker by it
    float shift = 5;                            // px, the largest one; 0 is a tripod
    float rotation = 0.15f;                     // degrees, likewise
    bool shading = true;                        // a vignette, and the table that takes it out again
    bool noise = true;
    bool face = false;
    bool moving_object = false;
    unsigned seed = 1;
    cv::Mat3f picture = {};                     // another scene: linear R, G, B, 1 is white, plus scene_margin around
};
constexpr int scene_margin = 64;                // px, for what the motion brings into view

struct ScenePlaces {
    cv::Rect texture, lamp, dark, face, object;   // object: where it is in frame 0
    std::vector<cv::Rect> patches;                // from dark to bright: 0.02 … 0.64 of full scale
};

struct NightBurst {
    ShootOptions options;
    ScenePlaces scene;
    std::vector<cv::Mat1w> frames;
    std::vector<cv::Mat1w> clean;      // the same without noise
    std::vector<cv::Matx23d> motion;   // from a place in frame 0 to the same thing in frame i
    std::vector<VrlInputInfo> info;

    VrlInputImages images();                       // as a caller hands them over; it borrows the frames
    _tag_RAWImage raw(size_t i);                   // as the pipeline keeps them
    _tag_NOR_LenshadingTable lens_shading() const;
};

NightBurst shoot(const ShootOptions& options = {});

// dB, against the full scale of the bit depth. Images of one size and type.
double psnr(const cv::Mat& a, const cv::Mat& b, cv::Rect where, int depth);
// Standard deviation of a − b inside the rectangle.
double noise_between(const cv::Mat& a, const cv::Mat& b, cv::Rect where);
