/*
 * Blends two exposures with a Laplacian pyramid, from the coarsest scale up. fuse_two_exposures
 * widens the planes to 12 bits, with the dark exposure in `fused`, which fuse_scale then turns
 * into the result. The weight is widened the same way: 128 becomes 2056, close to the 2048 at
 * which blend_q11 takes the first exposure alone.
 */
#include "burst/tone/exposure_fusion.h"

#include "burst/plane_buffer.h"
#include "burst/tone/half_scale.h"
#include "common/parallel.h"

namespace {
void widen(In8 in, OutS16 out) {
    parallel_rows(in.rows, [&](int y) { std::ranges::transform(in.row(y), out.row(y).begin(), at_12_bits); });
}

void add(OutS16 plane, InS16 other, int sign) {
    parallel_rows(plane.rows, [&](int y) {
        for (int x = 0; x < plane.cols; ++x) plane(y, x) = int16_t(plane(y, x) + sign * other(y, x));
    });
}

// Each exposure keeps its own detail of this scale, on top of what the coarser scales have fused. The result takes the
// place of the dark one. The scratch is at least as large.
void fuse_scale(MemMgrHandle memory, OutS16 dark, OutS16 bright, InS16 weight, OutS16 scratch) {
    // A length of 9 goes to 5, 3 and 2, where it ends. Without this the recursion wouldn't stop,
    // as 1 halves to 1.
    if (std::max(dark.rows, dark.cols) > 2) {
        const cv::Size half = half_size(dark.size());
        const PlaneBuffer<int16_t> coarse_dark(memory, half), coarse_bright(memory, half), coarse_weight(memory, half);
        const OutS16 enlarged = scratch.part({{0, 0}, dark.size()});
        const auto split = [&](OutS16 exposure, OutS16 coarse) {
            QHDRP_Downsample2x(exposure, coarse);
            QHDRP_Upsample2x(enlarged, coarse);
            add(exposure, enlarged, -1);
        };
        split(dark, coarse_dark);
        split(bright, coarse_bright);
        QHDRP_Downsample2x(weight, coarse_weight);

        fuse_scale(memory, coarse_dark, coarse_bright, coarse_weight, scratch);
        // The deeper call has drawn over the shared scratch, so `enlarged` is made anew. Both
        // exposures get the same fused base: at 1000, with details of 40 and -20, a weight of 1024
        // gives 1010.
        QHDRP_Upsample2x(enlarged, coarse_dark);
        add(dark, enlarged, 1);
        add(bright, enlarged, 1);
    }
    parallel_rows(dark.rows, [&](int y) {
        for (int x = 0; x < dark.cols; ++x) dark(y, x) = blend_q11(dark(y, x), bright(y, x), weight(y, x));
    });
}
}

void fuse_two_exposures(MemMgrHandle memory, In8 dark, In8 bright, In8 weight, OutS16 fused) {
    const cv::Size size = fused.size();
    const PlaneBuffer<int16_t> wide_bright(memory, size), wide_weight(memory, size), scratch(memory, size);
    widen(dark, fused);
    widen(bright, wide_bright);
    widen(weight, wide_weight);
    fuse_scale(memory, fused, wide_bright, wide_weight, scratch);
}
