// From frames to colour planes and luminance, the choice of the reference, and back from fused planes to a frame.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "brivex/core.h"
#include "brivex/scale.h"
#include "brivex/work.h"
#include "common/bayer_planes.h"
#include "common/strongest_steps.h"

namespace {
// The frame's four planes, and its luminance: their sum, within 0 … lutmax.
void split(const qm_brivex_work& work, const brivex_clamp_body& scaled, InS16 frame, OutS16 planes, OutS16 luma) {
    const int shift = 16 - work.lutbits;
    each_in_turn(0, luma.rows, [&](int r) {
        const int16_t* const top = &frame(2 * r, 0);
        const int16_t* const bottom = &frame(2 * r + 1, 0);
        int16_t* p[4];
        for (int k = 0; k < 4; ++k) p[k] = &plane_of(planes, k)(r, 0);
        int16_t* const light = &luma(r, 0);
        for (int c = 0; c < luma.cols; ++c) {
            p[0][c] = scaled(0, top[2 * c]);
            p[1][c] = scaled(1, top[2 * c + 1]);
            p[2][c] = scaled(1, bottom[2 * c]);
            p[3][c] = scaled(2, bottom[2 * c + 1]);
        }
        for (int c = 0; c < luma.cols; ++c)
            light[c] = int16_t(std::clamp((p[0][c] + p[1][c] + p[2][c] + p[3][c]) >> shift, 0, work.lutmax));
    });
}

// How much detail the middle of the image shows: the sum of the strongest steps between neighbours, 5 % of them.
int64_t sharpness(const qm_brivex_work& work, InS16 luma) {
    const int top = luma.rows / 8, left = luma.cols / 8, height = luma.rows - 2 * top, width = luma.cols - 2 * left;
    const InS16 middle = luma.part({left, top, width, height});
    const auto gray = [&](int y, int x) { return int(work.gamma8[size_t(middle(y, x))]); };

    StepHistogram histogram = {};
    for (int y = 1; y < height; ++y)
        for (int x = 1; x < width; ++x) {
            const int here = gray(y, x);
            ++histogram[size_t(std::abs(here - gray(y, x - 1)) + std::abs(here - gray(y - 1, x)))];
        }
    return sum_of_strongest(histogram, int64_t(0.05 * double(int64_t{width} * height)));
}

int sharpest_of(const qm_brivex_work& work, int frames) {
    std::vector<int64_t> score(static_cast<size_t>(frames));
    each_in_turn(0, frames, [&](int i) { score[size_t(i)] = sharpness(work, work.luma[size_t(i)]); });
    return int(std::ranges::max_element(score) - score.begin());   // the first of equals
}
}

brivex_clamp_body to_working_scale(const qm_brivex_work& work) {
    const double scale = double(working_white) / (work.whitelevel - work.blacklevel);
    const double gains[] = {scale * work.wbgain[0], scale * work.wbgain[1], scale * work.wbgain[2]};
    return {work.blacklevel, gains, -working_white, working_white};
}

void brivex_luminary(qm_brivex_work& work) {
    const int hrows = work.brows / 2, hcols = work.bcols / 2;
    const brivex_clamp_body scaled = to_working_scale(work);

    // The other frames keep their planes in their own buffers, from the first sample of the view on. Frame 0's
    // samples around the view are still needed: it gets the memory through which the others went.
    const cv::Mat planes = qm::matrix(4 * hrows, hcols, CV_16SC1);
    work.planes.resize(size_t(work.count));
    work.luma.resize(size_t(work.count));
    for (size_t i = size_t(work.count); i-- > 0;) {
        work.luma[i] = qm::matrix(hrows, hcols, CV_16SC1);
        split(work, scaled, work.input[i], planes, work.luma[i]);
        work.planes[i] = i ? cv::Mat(planes.size(), planes.type(), work.input[i].data) : planes;
        if (i) std::memcpy(work.planes[i].data, planes.data, planes.total() * planes.elemSize());
    }
}

void brivex_idxref(qm_brivex_work& work) {
    const int n = work.count;
    int reference = work.idxref;
    if (reference >= n) reference = n - 1;
    else if (reference <= -n) reference = n / 2;
    else if (reference < 0) reference = sharpest_of(work, std::min(n, 1 - reference));
    work.idxref = reference;
    if (reference == 0) return;
    std::swap(work.planes[0], work.planes[size_t(reference)]);
    std::swap(work.luma[0], work.luma[size_t(reference)]);
    if (work.verbose & 1) qm::printf(0, "%-40sidxref = %d\n", "│ │", reference);
}

// Tiles meet in fours and their windows add up to 1, except along the borders.
void brivex_summary(qm_brivex_work& work) {
    const auto& window = work.window;
    const auto& beside = window[16];
    const View<float> accum = work.accum;
    const int hrows = accum.rows / 4, hcols = accum.cols;
    each_in_turn(0, accum.rows, [&](int row) {
        const int y = row % hrows, far = hcols - 16;   // columns 8 … 15 of the window are the last ones of the image
        const int edge = y < 8 ? y : y >= hrows - 8 ? y - (hrows - 16) : -1;
        float* const a = &accum(row, 0);
        for (int k = 0; k < 16; ++k) {
            float& sample = a[k < 8 ? k : far + k];
            if (edge < 0) sample *= beside[size_t(k)];
            else sample /= window[size_t(edge)][size_t(k)];
        }
        if (edge >= 0)
            for (int x = 8; x < hcols - 8; ++x) a[x] *= beside[size_t(edge)];
    });
}

void brivex_normalize(qm_brivex_work& work) {
    const View<float> accum = work.accum;
    const OutS16 frame = work.input[0];
    const float scale = 1 / float(work.count);
    each_in_turn(0, work.brows, [&](int y) {
        const float* const left = &plane_of(accum, 2 * (y & 1))(y / 2, 0);
        const float* const right = &plane_of(accum, 2 * (y & 1) + 1)(y / 2, 0);
        const auto level = [&](float sum) { return int16_t(std::clamp(std::rint(sum * scale), -32768.0f, 32767.0f)); };
        int16_t* const row = &frame(y, 0);
        for (int x = 0; x < accum.cols; ++x) {
            row[2 * x] = level(left[x]);
            row[2 * x + 1] = level(right[x]);
        }
    });
    work.accum.release();
}
