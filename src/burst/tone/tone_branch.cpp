/*
 * Brightens a merged frame in place: it finds one gain for each Bayer cell, enlarges these to one
 * for each sample, and multiplies a sample's distance from black by its gain. The gains must be
 * complete before the first sample is overwritten, as they are computed from the same memory.
 */
#include "burst/tone/tone_branch.h"

#include <cstdio>

#include "burst/plane_buffer.h"
#include "burst/planes.h"
#include "burst/tone/tone_gains.h"
#include "common/bit_depth.h"
#include "common/fixed_point.h"
#include "common/parallel.h"

namespace {
// Between these two levels of green, at 12 bits, a gain fades to 1: what is clipped stays white.
constexpr int fade_from = 1792, fade_to = 3840;
// The two weights of the fade add up to this range, so a shift by 11 divides by it exactly.
static_assert(fade_to - fade_from == 1 << 11);

// The output may be the frame's own samples.
void apply_gains(const MergedFrame& frame, InS16 gains, int depth, Out16 out) {
    constexpr int white = (1 << MergedFrame::depth) - 1;
    const BitConversion to_depth(MergedFrame::depth, depth);
    const cv::Size cells = frame.cells();
    parallel_rows(cells.height, [&](int y) {
        for (int x = 0; x < cells.width; ++x) {
            // Taken once, before the cell's samples are written, since these may be the ones it is
            // summed from.
            const int green = std::clamp((frame.green_sum(y, x) + 1) >> 1, fade_from, fade_to);
            for (int site = 0; site < 4; ++site) {
                const int row = 2 * y + row_of(site), col = 2 * x + column_of(site);
                const int black = frame.params.blackLevel[channel_at(frame.format.pattern, site)];
                // At green 2816, halfway, both weights are 1024 and a gain of 256 becomes 160: 4
                // times turns into 2.5 times.
                const int gain = round_shift<11>((fade_to - green) * gains(row, col) + (green - fade_from) * unit_gain);
                const int level = black + mul_q<6>(gain, frame.samples(row, col) - black);
                out(row, col) = to_depth(uint16_t(std::clamp(level, 0, white)));
            }
        }
    });
}
}

void tone_map_merged(const HDRPHandle& handle, Out16 merged, RawFormat format, QHDRP_RunParams& run) {
    std::puts("Enter TonemappingBayerResultWithGuided");
    const MergedFrame frame(merged, format, handle.params);
    const PlaneBuffer<uint16_t> cell_gains(handle.memory, frame.cells());
    TonemappingBayerResultWithGuided(handle.memory, frame, QHDRP_SelectToneCurve(handle.convMode), run, cell_gains);

    const PlaneBuffer<uint16_t> padded(handle.memory, frame.cells() + cv::Size(4, 4));
    const PlaneBuffer<int16_t> gains(handle.memory, merged.size());
    QHDRP_PadPlane(cell_gains, padded);
    // Gains end at 8 * unit_gain = 512, so they read the same as signed samples.
    QHDRP_UpscalePlane(gains, {reinterpret_cast<const int16_t*>(padded.data), padded.rows, padded.cols}, nullptr, 1);
    apply_gains(frame, gains, format.depth, merged);
}
