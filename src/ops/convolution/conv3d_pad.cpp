#include "ops/convolution/conv3d_pad.h"

#include "ops/convolution/conv3d_cpu.h"
#include "ops/convolution/padded_copy.h"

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
    out.row_pitch = int32_t(aligned(out.width, is_byte<T> ? 8 : 4));
    if (in.pad_mode >= std::size(cpu_pad_modes)) return out;

    const BorderMode mode = cpu_pad_modes[in.pad_mode];
    const ptrdiff_t in_slice = times(in.height, in.row_pitch), out_slice = times(out.height, out.row_pitch);
    for (int z = 0; z < depth; ++z) {
        const int slice = border_index(mode, z - in.pad_d_begin, in.depth);       // without one, a plane of no rows
        copy_with_border<T>(
            {in.data + std::max(slice, 0) * in_slice, slice < 0 ? 0 : in.height, in.width, in.row_pitch,
             in.depth * in_slice},
            {in.buffer + z * out_slice, height, width, out.row_pitch, out.depth * out_slice}, in.channels,
            in.pad_h_begin, in.pad_w_begin, mode, in.pad_value);
    }
    return out;
}
}

TarnConv3dView<float> tarn_conv3d_pad_fp32(TarnConv3dView<float> view) { return pad(view); }
TarnConv3dView<uint8_t> tarn_conv3d_pad_int8(TarnConv3dView<uint8_t> view) { return pad(view); }
}
