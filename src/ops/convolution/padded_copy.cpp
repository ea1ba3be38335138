/*
 * Two entry points turn flat argument structs into views and leave the copying to
 * copy_with_border. They check their arguments first and return a status. Both leave the
 * destination untouched when there is no border to add, so the caller then has to go on with the
 * source.
 */
#include "ops/convolution/padded_copy.h"

#include <algorithm>

#include "ops/movement/rearrange.h"

namespace ops {
int deconv_pad_input_f32(const TarnPadArgs* a) {
    if (!a->src || !a->dst) return 100;
    const auto [least, most] = std::minmax({a->pad_top, a->pad_left, a->pad_bottom, a->pad_right});
    if (least < 0 || a->mode > 1) return tarn_bad_argument;
    if (most == 0) return tarn_ok;
    const BorderMode mode = a->mode ? BorderMode::replicate : BorderMode::constant;
    const int width = a->width + a->pad_left + a->pad_right, height = a->height + a->pad_top + a->pad_bottom;
    const int channels = int(a->channels);
    copy_with_border(planar_view(a->src, {1, channels, a->height, a->width}, a->width, a->src_plane),
                     planar_view(a->dst, {1, channels, height, width}, width, a->dst_plane),
                     {a->pad_top, a->pad_left, 0, mode, &a->border_value});
    return tarn_ok;
}

int deconv_pad_input_u8(const TarnPadArgsU8* a) {
    if (a->channels != a->dst_channels) return -1;
    // No pads are given for the bottom and right: the destination's size decides them. A height of
    // 4 with pad_top 1 and dst_height 7 leaves 2 rows below.
    if (a->mode > 1 || (a->height == a->dst_height && a->width == a->dst_width)) return tarn_ok;
    const Shape from = {1, a->channels, a->height, a->width}, to = {1, a->channels, a->dst_height, a->dst_width};
    copy_with_border(planar_view(a->src, from, a->src_row, ptrdiff_t{a->src_row} * from.h),
                     planar_view(a->dst, to, a->dst_row, ptrdiff_t{a->dst_row} * to.h),
                     {a->pad_top, a->pad_left, 0, a->mode ? BorderMode::replicate : BorderMode::constant,
                      &a->border_value});
    return tarn_ok;
}
}
