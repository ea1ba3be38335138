// One fusion: what its stages read and write, and the stages in their order.
//
// Frames are views of 16-bit signed samples on the library's own scale (scale.h), whose cells read blue, green /
// green, red. Each stage leaves its results in the record; "half size" is one sample for each 2 x 2.
#pragma once
#include <array>
#include <cstdint>
#include <vector>

#include "brivex/scale.h"

struct qm_brivex_work {
    int32_t verbose = 0;
    int32_t spatial = 1;
    int32_t tilesize = 16;
    float csvar = 0.5f;
    float bdlarge = 8;
    float rawiso = 0;                     // ISP gain × sensor gain × 100
    float noise_a = 0, noise_b = 0;       // variance = a × level + b, on a scale of 10 bits
    int32_t blacklevel = 0, whitelevel = 0;
    float wbgain[3] = {};                 // blue, green, red, with the ISP gain
    int32_t count = 0;                    // frames that take part: the first ones
    int32_t idxref = 0;
    int32_t brows = 0, bcols = 0;         // multiples of 16
    int32_t chktime = INT32_MAX;          // ms
    std::vector<cv::Mat> input;
    uint32_t stageidx = 0;
    int32_t lutbits = 0, lutmax = 0;      // luminance is 0 … lutmax, so that squares over a tile fit into 32 bits
    int64_t tick_last = 0, tick_total = 0;
    int64_t deadline = 0;

    std::vector<cv::Mat> planes;          // of each frame: its four colour planes (common/bayer_planes.h)
    cv::Mat accum;                        // the fused planes, as float, times count
    std::vector<cv::Matx33d> homography;  // from the reference to the frame, half size; (2, 2) is −1 without one
    std::vector<cv::Mat> luma;            // half size, 16 bits
    std::vector<cv::Mat> matchgrid;       // for each cell (common/cells.h) at half size: where it lies in the frame
    std::vector<cv::Mat> weightmap;       // and how much it counts there. Of frame 0: its mean luminance
    std::array<std::array<float, 16>, 17> window = {};   // a tile's window, and what mends it where fewer tiles meet
    std::vector<uint8_t> gamma8;          // from luminance to gray
};

void brivex_stage_driver(qm_brivex_work& work);

void brivex_prepare(qm_brivex_work& work);
void brivex_luminary(qm_brivex_work& work);
void brivex_idxref(qm_brivex_work& work);       // the reference moves to place 0
void brivex_homography(qm_brivex_work& work);
void brivex_match(qm_brivex_work& work);
void brivex_weight(qm_brivex_work& work);
void brivex_fusion(qm_brivex_work& work);
void brivex_summary(qm_brivex_work& work);
void brivex_normalize(qm_brivex_work& work);    // into frame 0's view

// Of a frame's samples.
brivex_clamp_body to_working_scale(const qm_brivex_work& work);
