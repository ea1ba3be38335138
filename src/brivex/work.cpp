#include "brivex/work.h"

#include <bit>
#include <cmath>
#include <numbers>

#include "brivex/core.h"

double gamma_encoded(double linear) {
    return linear < 0.018 ? 4.513774668618915 * linear : 1.099 * std::pow(linear, 0.45) - 0.099;
}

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
    work.lutbits = 16 - std::countr_zero(unsigned(work.tilesize));
    work.lutmax = (1 << work.lutbits) - 1;

    const double iso = work.rawiso;
    work.noise_a = float(iso * 0.0005 + 0.0050057);
    work.noise_b = float(iso * 0.000394 + iso * iso * 7.06e-7 + 0.225);

    std::array<double, 16> w;
    for (size_t k = 0; k < 16; ++k) {
        const double s = std::sin(std::numbers::pi * (double(k) + 0.5) / 16);
        w[k] = s * s;
    }
    auto& window = work.window;
    for (size_t r = 0; r < 16; ++r)
        for (size_t c = 0; c < 16; ++c) window[r][c] = float(w[r] * w[c]);
    for (size_t k = 0; k < 8; ++k) window[16][k] = window[16][15 - k] = 1 / (window[0][k] + window[8][k]);

    work.gamma8.resize(size_t(work.lutmax) + 1);
    for (int i = 0; i <= work.lutmax; ++i) work.gamma8[size_t(i)] = uint8_t(255 * gamma_encoded(double(i) / work.lutmax) + 0.5);
}
