#include "ops/convolution/padded_copy.h"

#include <algorithm>

#include "engine/net_block.h"
#include "ops/frame/border.h"

namespace ops {
template <class T>
void copy_with_border(StridedPlanes<const T> from, StridedPlanes<T> to, ptrdiff_t channels, int top, int left,
                      BorderMode mode, T value) {
    const BorderedRow<T> row(from.width, -left, 1, 1, to.width, mode);
    for (ptrdiff_t c = 0; c < channels; ++c)
        for (int i = 0; i < to.height; ++i) {
            T* const place = to.data + c * to.plane + i * to.row;
            const int y = border_index(mode, i - top, from.height);
            if (mode == BorderMode::constant) std::fill_n(place, to.width, value);
            if (y >= 0) row.copy(from.data + c * from.plane + y * from.row, place);
        }
}
template void copy_with_border(StridedPlanes<const float>, StridedPlanes<float>, ptrdiff_t, int, int, BorderMode,
                               float);
template void copy_with_border(StridedPlanes<const Half>, StridedPlanes<Half>, ptrdiff_t, int, int, BorderMode, Half);
template void copy_with_border(StridedPlanes<const uint8_t>, StridedPlanes<uint8_t>, ptrdiff_t, int, int, BorderMode,
                               uint8_t);

int deconv_pad_input_f32(const TarnPadArgs* a) {
    if (!a->src || !a->dst) return 100;
    const auto [least, most] = std::minmax({a->pad_top, a->pad_left, a->pad_bottom, a->pad_right});
    if (least < 0 || a->mode > 1) return tarn_bad_argument;
    if (most == 0) return tarn_ok;
    const BorderMode mode = a->mode ? BorderMode::replicate : BorderMode::constant;
    const int width = a->width + a->pad_left + a->pad_right, height = a->height + a->pad_top + a->pad_bottom;
    copy_with_border<float>({a->src, a->height, a->width, a->width, a->src_plane},
                            {a->dst, height, width, width, a->dst_plane}, a->channels, a->pad_top, a->pad_left, mode,
                            a->border_value);
    return tarn_ok;
}

int deconv_pad_input_u8(const TarnPadArgsU8* a) {
    if (a->channels != a->dst_channels) return -1;
    if (a->mode > 1 || (a->height == a->dst_height && a->width == a->dst_width)) return tarn_ok;
    copy_with_border<uint8_t>({a->src, a->height, a->width, a->src_row, ptrdiff_t{a->src_row} * a->height},
                              {a->dst, a->dst_height, a->dst_width, a->dst_row, ptrdiff_t{a->dst_row} * a->dst_height},
                              a->channels, a->pad_top, a->pad_left,
                              a->mode ? BorderMode::replicate : BorderMode::constant, a->border_value);
    return tarn_ok;
}
}
