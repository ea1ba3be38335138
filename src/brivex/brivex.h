// The multi-frame denoise library: up to 16 RAW frames of one scene become one with less noise, in frame 0's buffer.
//
//     qm_brivex_param md;
//     qm_brivex_initialize(&md);                // every field at its default
//     md.count = 5;
//     for (int i = 0; i < 5; ++i) md.input[i] = ...;
//     md.stepmask = 1;                          // the fusion alone
//     const int status = qm_brivex_run(&md);    // 0 done, 2 bad argument, 4 out of memory
//     qm_brivex_release(&md);
//
// The result is as bright as the frames times the ISP gain. It lies inside croprect; around it frame 0 stays as it
// was. Frame 1 gets a copy of the fused frame, and the other frames are work memory: their samples are lost. A run
// that is refused, with status 2, leaves all frames alone; one that finds no memory for the fusion leaves frame 0.
#pragma once
#include <cstdint>

#include <opencv2/core.hpp>

#include "norvale_vrl.h"
#include "platform/memory.h"

constexpr int QM_BRIVEX_MaxInput = 16;

enum BrivexStep { step_fusion = 1, step_lens_shading = 2, step_ai_denoise = 4, step_tone = 8 };

// What an AI denoise between fusion and tone mapping is told.
struct qm_brivex_aiden_state {
    int32_t verbose = 0;
    int32_t mode = 0;                     // −1 in a run
    float gain = 0;                       // ISP gain × sensor gain
    cv::Mat image;                        // the whole of frame 0
    cv::Rect crop;
    void* scratch = nullptr;              // as large as a frame, or null
};

struct qm_brivex_param {
    MemMgrHandle memhandle = nullptr;     // where the large buffers come from; null: the heap
    int32_t verbose = 0;                  // bit 0: text, bit 1: times
    int32_t spatial = 1;                  // how tiles are merged. 0: by frequency, else by sample
    int32_t tilesize = 32;                // px of luminance: 16, 32 or 64
    int32_t stepmask = 15;                // BrivexStep
    float csvar = 8;                      // scales the noise variance: more of it, and more is merged
    float bdlarge = 1;                    // by how much more variance the corners have
    int32_t chkcount = 4;
    int32_t chktime = 60000;              // ms; after that no further frame is matched
    int32_t blacklevel[4] = {};
    int32_t whitelevel[4] = {};           // not above the black level: that of the bit depth
    float wbbgr[3] = {1, 1, 1};           // white-balance gains: blue, green, red
    float ispgain = 1;                    // the result's, too: some camera modes raise it
    float sensorgain = 1;
    float adrcgain = 1;
    float shutter = 0;
    float luxindex = 0;
    int32_t scenemode = 0;
    int32_t camerastate = 0;
    int32_t cameramode = 0;
    int32_t facecnt = 0;
    int32_t count = -4;                   // frames: 1 .. 16. Afterwards: how many were fused
    int32_t idxref = -4;                  // the reference; −k: the sharpest of the first k + 1 frames,
                                          // or the middle one when there are no more than k
    KVIMOFFSCREEN input[QM_BRIVEX_MaxInput] = {};
    __tag_rect croprect = {};
    KVIMOFFSCREEN lsctable = {};          // lens shading: a grid of float gains, planes R, G, G, B
    uint32_t stageidx = 0;
    int64_t tick_last = 0, tick_total = 0;
    qm_brivex_aiden_state* aiden = nullptr;
};

int qm_brivex_initialize(qm_brivex_param* md);
int qm_brivex_run(qm_brivex_param* md);
int qm_brivex_release(qm_brivex_param* md);
LibVersion qm_brivex_get_version();

// How many tasks a run may start; negative: one for each processor. It doesn't touch OpenCV's own thread count, which
// others rely on.
void qm_brivex_set_num_threads(int n);
