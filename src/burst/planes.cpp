/*
 * Enlarges planes by a power of two with bilinear interpolation in whole numbers, and pads a plane
 * so that the enlargement finds neighbours beyond its edges. Both enlarging paths hand single rows
 * to between_rows, which weighs four source samples; they differ in where a result row falls in
 * the source and in rounding. Result rows depend on the source alone, so they can run in parallel.
 */
#include "burst/planes.h"

#include <algorithm>

#include "burst/byte_channels.h"
#include "common/parallel.h"

namespace {
__tag_rect rect_or_whole(const __tag_rect* rect, int width, int height) {
    return rect ? *rect : __tag_rect{0, 0, width, height};
}

// One row between two source rows. Columns at and beyond the last whole step repeat the one before.
// Column x lies `offset` further on in the source, the row `fy` below the upper one, both in steps of the result;
// `half` is added before the sum is cut off.
template <class Sample>
void between_rows(Sample* out, const Sample* upper, const Sample* lower, int width, int left, int right, int shift,
                  int offset, int fy, int half) {
    const int step = 1 << shift;
    // From `whole` on, x is held at whole - 1. With 4 source columns and shift 1 that is column 5,
    // which columns 6 and 7 repeat. The 1 keeps x from going negative when the source has a single
    // column.
    const int whole = std::max(std::min((width << shift) - step, right), 1);
    for (int x = left; x < right; ++x) {
        const int at = std::min(x, whole - 1) + offset, sx = at >> shift;
        const int next = std::min(sx + 1, width - 1), fx = at & (step - 1);
        const int32_t top = upper[sx] * (step - fx) + upper[next] * fx;
        const int32_t bottom = lower[sx] * (step - fx) + lower[next] * fx;
        out[x] = Sample((top * (step - fy) + bottom * fy + half) >> (2 * shift));
    }
}
}

int QHDRP_PadPlane(In16 source, Out16 destination) {
    INVARIANT(destination.cols > source.cols && destination.rows > source.rows);
    for (int y = 0; y < destination.rows; ++y) {
        // Rows 0 and 1 both take source row 0. Across, samples a, b, c become a, a, b, c, c in a
        // destination of five.
        const auto from = source.row(std::clamp(y - 1, 0, source.rows - 1));
        const auto to = destination.row(y);
        to[0] = from.front();
        std::ranges::copy(from, to.begin() + 1);
        std::ranges::fill(to.subspan(from.size() + 1), from.back());
    }
    return 0;
}

void QHDRP_UpscaleRow(OutS16 destination, InS16 source, int y, int left, int right, int shift) {
    int16_t* const out = &destination(y, 0);
    // Must come before half_step, which would shift by -1.
    if (shift == 0) {
        std::copy(&source(y, left), &source(y, left) + (right - left), out + left);
        return;
    }
    const int half_step = 1 << (shift - 1), at = y + half_step, sy = at >> shift;
    // Row sy + 1 isn't clamped as the columns are, so the source must have it. At shift 1, y = 3
    // gives at = 4: row 2 with no share of row 3.
    between_rows(out, &source(sy, 0), &source(sy + 1, 0), source.cols, left, right, shift, half_step,
                 at & ((1 << shift) - 1), 1 << (2 * shift - 1));
}

int QHDRP_UpscalePlane(OutS16 destination, InS16 source, const __tag_rect* rect, int shift) {
    const __tag_rect r = rect_or_whole(rect, destination.cols, destination.rows);
    parallel_rows(r.bottom - r.top, [&](int y) {
        QHDRP_UpscaleRow(destination, source, r.top + y, r.left, r.right, shift);
    });
    return 0;
}

int QHDRP_UpscaleGrayImage(const KVIMOFFSCREEN* source, KVIMOFFSCREEN* destination, const __tag_rect* rect, int shift) {
    if (source->u32PixelArrayFormat != layout_gray) return 0;
    const auto view = [](const KVIMOFFSCREEN& map) {
        return View<int8_t>(reinterpret_cast<int8_t*>(map.pu8Plane[0]), map.i32Height, map.i32Width, map.i32Pitch[0]);
    };
    const View<int8_t> in = view(*source), out = view(*destination);
    const __tag_rect r = rect_or_whole(rect, out.cols, out.rows);
    parallel_rows(r.bottom - r.top, [&](int row) {
        const int y = r.top + row, sy = y >> shift, last = in.rows - 1;
        if (shift == 0) {
            std::copy(&in(sy, r.left), &in(sy, r.left) + (r.right - r.left), &out(y, r.left));
            return;
        }
        const int lower = std::min(sy, last), upper = sy >= last ? last : std::max(sy - 1, 0);
        // Nothing is added before the shift, so sums are rounded down, negative ones too: -0.5
        // becomes -1.
        between_rows(&out(y, 0), &in(upper, 0), &in(lower, 0), in.cols, r.left, r.right, shift, 0,
                     y & ((1 << shift) - 1), 0);
    });
    return 0;
}
