/*
 * Runs the stages of one fusion in a fixed order over a shared record, and fills in the record's
 * basics. Preparing comes first, as later stages such as the weighting read its noise model,
 * luminance scale, frame count and deadline.
 */
#include "brivex/work.h"

#include <bit>

#include "brivex/core.h"
#include "common/cells.h"
#include "common/gamma_curve.h"
#include "common/sensor_noise.h"

void brivex_stage_driver(qm_brivex_work& work) {
    constexpr struct { const char* label; void (*run)(qm_brivex_work&); } stages[] = {
        {"prepare", brivex_prepare},
        {"luminary", brivex_luminary},
        {"idxref", brivex_idxref},
        {"homography", brivex_homography},
        {"match", brivex_match},
        {"weight", brivex_weight},
        {"fusion", brivex_fusion},
        {"summary", brivex_summary},
        {"normalize", brivex_normalize},
    };
    for (const auto& stage : stages) {
        stage.run(work);
        finish_step(work, true, stage.label);
    }
}

void brivex_prepare(qm_brivex_work& work) {
    work.tick_last = cv::getTickCount();
    work.tick_total = 0;
    work.stageidx = 0;
    work.deadline = work.tick_last + int64_t(cv::getTickFrequency() * 0.001 * work.chktime);

    work.count = int32_t(work.input.size());
    work.brows = work.input[0].rows & ~15;
    work.bcols = work.input[0].cols & ~15;
    // The tile size has to be a power of two. 16 leaves 12 bits: 256 squares of 4095 add up to
    // 4292870400, just below 2^32.
    work.lutbits = 16 - std::countr_zero(unsigned(work.tilesize));
    work.lutmax = (1 << work.lutbits) - 1;

    work.noise_a = noise_by_light(work.rawiso);
    work.noise_b = noise_at_black(work.rawiso);

    std::array<double, 16> w;
    for (size_t k = 0; k < 16; ++k) w[k] = cell_window(int(k));
    auto& window = work.window;
    for (size_t r = 0; r < 16; ++r)
        for (size_t c = 0; c < 16; ++c) window[r][c] = float(w[r] * w[c]);
    // Row 16 holds the reciprocal of what two windows 8 rows apart add up to in column k, mirrored
    // for the right half.
    for (size_t k = 0; k < 8; ++k) window[16][k] = window[16][15 - k] = 1 / (window[0][k] + window[8][k]);

    work.gamma8 = gray_table(work.lutmax);
}
