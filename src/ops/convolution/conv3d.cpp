// Convolution of a volume, along D, H and W.
//
// The constants are the weights, the bias if there is one, and PReLU's slopes.
#include "ops/frame/shape_rules.h"
#include "ops/frame/window.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct Conv3dLayer {
    TarnLayer head;
    uint32_t reserved = 0;
    uint32_t pad_type = 0;                    // 0 and 3: pads as stored, 1: the output covers the input, 2: none
    float pad_value = 0;                      // 8-bit data: the word's low byte
    uint32_t pad_mode = 0;                    // GPU: BorderMode; CPU: 0 constant, 1 replicate, 2 reflect, 3 symmetric
    int32_t group = 1;
    int32_t num_output = 1;
    int32_t kernel_d = 0, kernel_h = 1, kernel_w = 1;
    int32_t stride_d = 0, stride_h = 1, stride_w = 1;
    int32_t dilation_d = 0, dilation_h = 1, dilation_w = 1;
    int32_t pad_h_begin = 0, pad_w_begin = 0, pad_d_begin = 0;
    int32_t pad_h_end = 0, pad_w_end = 0, pad_d_end = 0;
    uint32_t bias_term = 0;
    uint32_t reserved2[4] = {1};
    int32_t int8_multiplier = 0;
    uint8_t reserved3[3] = {};
    uint8_t int8_shift = 0;
    uint32_t reserved4[3] = {};
    uint32_t activation = 0;                  // Act
    uint32_t reserved5[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(Conv3dLayer) == 192 && offsetof(Conv3dLayer, int8_shift) == 143 &&
              offsetof(Conv3dLayer, activation) == 156);

int shape(Conv3dLayer& l, const Dims& in, TarnTensor& out) {
    if (l.pad_type > 3) return tarn_bad_argument;
    const WindowAxis deep = {in.d, l.kernel_d, l.stride_d, l.dilation_d},
                     down = {in.h, l.kernel_h, l.stride_h, l.dilation_h},
                     across = {in.w, l.kernel_w, l.stride_w, l.dilation_w};
    const AxisPads slices = deep.pads(l.pad_type, {l.pad_d_begin, l.pad_d_end}),
                   rows = down.pads(l.pad_type, {l.pad_h_begin, l.pad_h_end}),
                   columns = across.pads(l.pad_type, {l.pad_w_begin, l.pad_w_end});
    l.pad_d_begin = slices.begin, l.pad_d_end = slices.end;
    l.pad_h_begin = rows.begin, l.pad_h_end = rows.end;
    l.pad_w_begin = columns.begin, l.pad_w_end = columns.end;
    const auto extent = [](const WindowAxis& axis, AxisPads pads) {
        return axis.fits(axis.in, pads.begin, pads.end) ? axis.outputs(pads.begin, pads.end) : 0;
    };
    return set_five(out, {in.n, l.num_output, extent(down, rows), extent(across, columns), extent(deep, slices)});
}
}

const TarnOpTypeDescriptor op_desc_conv3d = op_type<Conv3dLayer, 0x1ba>(57, one_to_one<shape>);
const Operator op_conv3d = {"Conv3D", &op_desc_conv3d};
}
