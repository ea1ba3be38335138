/*
 * Works out the padded size, lays the volumes of all channels into the caller's buffer and returns
 * a view of them. The extra sizes of bytes enlarge the view and its rows, but the copy and its
 * border stop before them.
 */
#include "ops/convolution/conv3d_pad.h"

#include "ops/convolution/conv3d_cpu.h"
#include "ops/movement/rearrange.h"

namespace ops {
namespace {
template <class T> TarnConv3dView<T> pad(const TarnConv3dView<T>& in) {
    const int depth = in.depth + in.pad_d_begin + in.pad_d_end, height = in.height + in.pad_h_begin + in.pad_h_end,
              width = in.width + in.pad_w_begin + in.pad_w_end;
    TarnConv3dView<T> out = in;
    out.depth = depth, out.height = height, out.width = width;
    if (is_byte<T>) out.depth += in.extra_d, out.height += in.extra_h, out.width += in.extra_w;
    if (out.depth == in.depth && out.height == in.height && out.width == in.width) return in;
    out.data = in.buffer;
    // Ten bytes take a row of 16, ten floats one of 12.
    out.row_pitch = int32_t(aligned(out.width, is_byte<T> ? 8 : 4));
    // The view still describes the buffer, though nothing has been copied into it.
    if (in.pad_mode >= std::size(cpu_pad_modes)) return out;

    const auto volume = [&](const TarnConv3dView<T>& v) {
        // A channel's slices lie one behind the other, so the step to the next channel is depth x
        // height x row pitch.
        return planar_view(v.data, {1, v.channels, v.height, v.width, v.depth}, v.row_pitch,
                           v.depth * times(v.height, v.row_pitch));
    };
    const TensorView padded = volume(out).part(dim_d, 0, depth).part(dim_h, 0, height).part(dim_w, 0, width);
    copy_with_border(volume(in), padded,
                     {in.pad_h_begin, in.pad_w_begin, in.pad_d_begin, cpu_pad_modes[in.pad_mode], &in.pad_value});
    return out;
}
}

TarnConv3dView<float> tarn_conv3d_pad_fp32(TarnConv3dView<float> view) { return pad(view); }
TarnConv3dView<uint8_t> tarn_conv3d_pad_int8(TarnConv3dView<uint8_t> view) { return pad(view); }
}
