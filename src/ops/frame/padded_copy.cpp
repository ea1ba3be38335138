/*
 * Writes each plane row by row: border_index picks the source row, and one BorderedRow, the same
 * for all rows, places the samples between the left and right pads.
 */
#include "ops/frame/padded_copy.h"

#include <algorithm>

#include "engine/net_block.h"
#include "ops/frame/border.h"

namespace ops {
int deconv_pad_input_f32(const TarnPadArgs* a) {
    if (!a->src || !a->dst) return 100;
    const auto [least, most] = std::minmax({a->pad_top, a->pad_left, a->pad_bottom, a->pad_right});
    if (least < 0 || a->mode > 1) return tarn_bad_argument;
    if (most == 0) return tarn_ok;
    const BorderMode mode = a->mode ? BorderMode::replicate : BorderMode::constant;
    const int width = a->width + a->pad_left + a->pad_right, height = a->height + a->pad_top + a->pad_bottom;
    const BorderedRow<float> row(a->width, -a->pad_left, 1, 1, width, mode);
    for (ptrdiff_t c = 0; c < ptrdiff_t{a->channels}; ++c)
        for (int i = 0; i < height; ++i) {
            float* const to = a->dst + c * a->dst_plane + ptrdiff_t{i} * width;
            const int y = border_index(mode, i - a->pad_top, a->height);
            // Comes before the copy, which overwrites the samples' part; a row with a negative y
            // keeps just this value.
            if (mode == BorderMode::constant) std::fill_n(to, width, a->border_value);
            if (y >= 0) row.copy(a->src + c * a->src_plane + ptrdiff_t{y} * a->width, to);
        }
    return tarn_ok;
}
}
