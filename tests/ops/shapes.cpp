// The shape rules of all operators. lone_layer.h tells how tensors and fields are written.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <set>

#include "lone_layer.h"
#include "ops/movement/strided_slice.h"
#include "ops/windows/resize_nearest.h"

using namespace ops;

namespace {
// One case of a shape rule, shared by the operators in ops. The tests below use the table in
// several ways: to compare results, to count tensors, to pick out the camera operators, and as
// valid starting points for random fields. The first row of an operator matters most, as the test
// of tensor counts takes its tensors and fields from there and expects them to be accepted.
struct Row {
    std::vector<const Operator*> ops;
    // One word for each input, with the extents in the order N, C, H, W and then depth. The volume
    // 2x3x20x30x9 thus has 20 rows, 30 columns and 9 slices.
    const char* tensors;
    // A byte offset in the record, then the values stored from there on. In the first row of
    // op_convolution, 52 begins with 8 output channels, then come kernel 3x5, stride 2x3, dilation
    // 2x1 and the pads 1 2 3 6. The dilated kernel spans 5 rows and 5 columns, which gives (20 + 1
    // + 2 - 5) / 2 + 1 = 10 rows and (30 + 3 + 6 - 5) / 3 + 1 = 12 columns, the second division
    // rounded down.
    const char* fields;
    // The first row of op_deconvolution shows margins on top of the usual sum. Its 10 rows become
    // 9 * 2 + 3 - 1 = 20 with stride 2, kernel 3 and one row of padding, and the bytes 1 and 2 at
    // 139 make them 23. Its 12 columns become 11 * 3 + 3 - 2 - 4 = 30, and the bytes 4 and 8 make
    // them 42.
    const char* outputs;                      // their shapes; of a refusal, "!" and its status for each
    // For instance, op_softmax over the channels of 2x3x5x7 stores 5 * 7 = 35, the elements behind
    // the axis, and 2, those before it. For a volume of depth 4 the first number is 5 * 7 * 4 =
    // 140.
    const char* written = "";                 // the fields that the rule changes: no others do
};

// The first row of each operator is one that it accepts.
const Row rows[] = {
    // Edges.
    {{&op_output}, "2x3x5x7x4", "", "", "68: 2 3 5 7 4"},
    {{&op_input}, "", "68: 2 3 5 7 4", "2x3x5x7x4"},
    {{&op_input}, "", "76: 0", "!2"},
    {{&op_type12, &op_subnet}, "2x3x5x7", "", "0x0x0x0"},
    {{&op_layout_export, &op_layout_convert}, "2x3x5x7x4", "36: 3 0x04030201", "2x3x5x7x4"},
    {{&op_layout_export}, "1x3x20x30", "36: 4 0x08040201", "1x3x23x42x1"},
    {{&op_layout_convert}, "1x3x20x30", "36: 4 0x08040201", "1x3x17x18x1"},
    {{&op_layout_convert}, "1x3x3x30", "36: 4 0x08040201", "!2"},

    // Shapes that stay.
    {{&op_identity, &op_shufflechannel, &op_type24, &op_type31, &op_instance_norm, &op_normalize, &op_unnormalize,
      &op_tanh, &op_clamp, &op_softplus, &op_hardswish, &op_gman, &op_max_sum_norm, &op_gelu},
     "2x3x5x7x4", "", "2x3x5x7"},
    {{&op_relu, &op_sigmoid, &op_dequantize, &op_prelu, &op_scale, &op_relu6, &op_type39, &op_math, &op_group_norm,
      &op_max_mask, &op_type62, &op_lp_normalize, &op_cast, &op_type72, &op_type106, &op_elu, &op_layer_norm,
      &op_hard_sigmoid, &op_type127},
     "2x3x5x7x4", "", "2x3x5x7x4"},
    {{&op_equal_select, &op_type110, &op_compare}, "2x3x5x7x4 1x1x9x9", "", "2x3x5x7x4"},
    {{&op_instance_norm_mad}, "2x3x5x7x4 1x1x9x9 1x1x1x1", "", "2x3x5x7x4"},
    {{&op_inverse}, "2x3x4x4", "", "2x3x4x4"},
    {{&op_inverse}, "2x3x4x5", "", "!2"},
    {{&op_clamp, &op_inverse}, "2x3x4x4", "", "2x3x4x4 0x0x0x0"},

    // Eltwise and channel scale.
    {{&op_eltwise}, "2x8x4x5x3 1x8x4x5", "", "2x8x4x5x3"},
    {{&op_eltwise}, "1x8x1x1 1x8x4x5", "", "1x8x4x5x1"},
    {{&op_eltwise}, "1x8x4x4 1x9x4x5", "32: 2", "1x9x4x5x1"},
    {{&op_eltwise}, "1x8x4x5 =1x8x1x1", "", "1x8x4x5x1"},
    {{&op_eltwise}, "1x8x4x4 1x8x4x5", "", "!4"},
    {{&op_eltwise}, "1x8x4x4 1x8x5x4", "32: 5", "!4"},
    {{&op_eltwise}, "1x8x4x4 2x8x4x4", "", "!4"},
    {{&op_eltwise}, "1x8x4x4 1x8x4x4x2", "", "!4"},
    {{&op_channel_scale}, "2x8x1x9 1x4x16x1", "", "2x8x16x9"},

    // Softmax.
    {{&op_softmax}, "2x3x5x7", "", "2x3x5x7", "36: 35 2"},
    {{&op_softmax}, "2x3x5x7", "32: 0", "2x3x5x7", "36: 105 1"},
    {{&op_softmax}, "2x3x5x7", "32: 3", "2x3x5x7", "36: 1 30"},
    {{&op_softmax}, "2x3x5x7", "32: 4", "2x3x5x7", "36: 1 210"},
    {{&op_softmax}, "2x3x5x7", "32: 5", "!2"},
    {{&op_softmax}, "2x3x5x7x4", "", "2x3x5x7x4", "36: 140 2"},
    {{&op_softmax}, "2x3x5x7x4", "32: 2", "2x3x5x7x4", "36: 7 24"},
    {{&op_softmax}, "2x3x5x7x4", "32: 3", "2x3x5x7x4", "36: 1 120"},
    {{&op_softmax}, "2x3x5x7x4", "32: 4", "2x3x5x7x4", "36: 35 6"},
    {{&op_softmax}, "2x3x5x7x4", "32: 0", "!101"},

    // Convolutions.
    {{&op_convolution}, "2x3x20x30", "52: 8 3 5 2 3 2 1 1 2 3 6", "2x8x10x12"},
    {{&op_convolution}, "1x3x6x7", "36: 1 56: 3 3 2 2", "1x1x3x4", "80: 0 1 1 1"},
    {{&op_convolution}, "1x3x6x6", "36: 1 64: 2 2 80: 1 1 1 1", "1x1x3x3", "80: 0 0 0 0"},
    {{&op_convolution}, "1x3x6x7", "36: 2 56: 3 3 80: 1 1 1 1", "1x1x4x5", "80: 0 0 0 0"},
    {{&op_convolution}, "1x3x2x2", "36: 3 56: 5 5 4 0", "1x1x1x1"},
    {{&op_convolution}, "1x3x2x2", "56: 5 5", "!2"},
    {{&op_deconvolution}, "2x3x10x12", "52: 8 3 2 2 3 1 2 1 0 2 4 139: 0x08040201", "2x8x23x42"},
    {{&op_deconvolution}, "1x3x10x11", "36: 1 56: 3 3 2 2", "1x1x20x21", "80: 0 1 1 1"},
    {{&op_deconvolution}, "1x3x48x64", "36: 2 56: 2 2 2 2 80: 1 1 1 1", "1x1x96x128", "80: 0 0 0 0"},
    {{&op_deconvolution}, "1x3x2x2", "80: 1 1 1 1", "!2"},
    {{&op_conv3d}, "2x3x20x30x9", "52: 8 2 3 5 1 2 3 3 2 1 1 2 0 3 6 1", "2x8x10x12x7"},
    {{&op_conv3d}, "1x3x5x7x8", "", "1x1x5x7x1"},
    {{&op_conv3d}, "1x3x6x7x4", "36: 1 56: 4 3 3 1 2 2 1", "1x1x3x4x4", "92: 0 1 1 1 1 2"},
    {{&op_conv3d}, "1x3x6x7x4", "36: 2 56: 3 3 3 1 1 1 1 92: 1 1 1 1 1 1", "1x1x4x5x2", "92: 0 0 0 0 0 0"},
    {{&op_conv3d}, "1x3x6x7x2", "56: 4 1 1 1 1 1 1", "!2"},
    {{&op_convolution, &op_deconvolution, &op_conv3d}, "1x3x6x7", "36: 4", "!2"},

    // Pooling.
    {{&op_pooling}, "2x3x7x8", "48: 3 3 2 2", "2x3x3x4"},
    {{&op_pooling}, "1x3x7x5", "48: 3 2 2 2 1 1 1 1", "1x3x4x3"},             // no window starts in the end pad
    {{&op_pooling}, "1x3x7x5", "32: 3 48: 3 2 2 2 1 1 1 1 88: 1", "1x3x4x4"},  // here one does
    {{&op_pooling}, "1x3x7x9", "32: 2 48: 2 2 2 3", "1x3x3x3"},
    {{&op_pooling}, "1x3x7x9", "32: 1 3 48: 2 2 2 3 1 0 0 2", "1x3x4x4"},
    {{&op_pooling}, "1x3x7x8", "32: 1 1 48: 3 3 2 2", "1x3x4x4", "64: 1 0 1 1"},
    {{&op_pooling}, "1x3x7x8", "32: 9 2 48: 2 2 2 2 1 1 1 1", "1x3x3x4", "64: 0 0 0 0"},
    {{&op_pooling}, "1x3x13x17", "80: 1", "1x3x1x1 1x3x1x1", "48: 13 17"},
    {{&op_pooling}, "1x3x2x2", "48: 4 4", "!2"},
    {{&op_pooling3d}, "2x3x7x8x6", "48: 3 3 3 2 2 2", "2x3x3x4x3"},
    {{&op_pooling3d}, "1x3x7x5x5", "48: 2 3 2 2 2 2 1 1 1 1 1 1", "1x3x4x3x3"},
    {{&op_pooling3d}, "1x3x4x4x4", "48: 1 1 1 2 2 2 92: 1", "1x3x2x2x2"},     // one pad counts for all axes
    {{&op_pooling3d}, "1x3x7x5x5", "32: 4 48: 2 3 2 2 2 2 1 1 1 1 1 1 104: 1", "1x3x4x4x4"},
    {{&op_pooling3d}, "1x3x10x20x30", "32: 2 48: 2 3 4 1 2 3 1 2 4 8 16 32", "1x3x9x13x62"},
    {{&op_pooling3d}, "1x3x8x7x5", "32: 1 1 48: 3 3 4 2 2 2", "1x3x4x4x3", "72: 1 0 1 1 2 1"},
    {{&op_pooling3d}, "1x8x16x16x4", "32: 1 2 48: 2 2 2 2 2 2 1 1 1 1 1 1", "1x8x8x8x2", "72: 0 0 0 0 0 0"},
    {{&op_pooling3d}, "1x3x13x17x4", "96: 1", "1x3x1x1x1 1x3x1x1x1", "48: 4 13 17"},
    {{&op_pooling3d}, "1x3x4x4x2", "48: 4 1 1 1 1 1", "!2"},
    {{&op_pooling, &op_pooling3d}, "1x3x7x8", "32: 1 5", "!2"},
    {{&op_unpooling}, "2x3x5x7 2x3x5x7", "32: 2 3 1 4", "2x3x9x17"},
    {{&op_unpooling}, "2x3x5x7 2x3x5x7", "32: 2 3 1 4 11 12", "2x3x11x12"},
    {{&op_unpooling}, "2x3x5x7 2x3x5x7", "32: 2 3 1 4 11 0", "2x3x9x17"},
    {{&op_unpooling}, "2x3x5x7 2x3x5x7", "", "!2"},

    // Resizing and sampling.
    {{&op_resize_bilinear}, "1x2x16x16", "40: 32 48 61: 0", "1x2x32x48x1"},
    {{&op_resize_bilinear}, "1x2x16x16", "40: 32 48 61: 3", "1x2x32x48x3"},
    {{&op_resize_bilinear}, "1x2x10x10x4", "49: 0.5 3.0 2.0", "1x2x20x3x2"},
    {{&op_resize_bilinear}, "1x2x10x10x4", "49: 0.5 3.0", "1x2x20x3x1"},
    {{&op_resize_bilinear}, "1x2x10x10 3x4x5x6", "61: 0", "3x4x5x6x0"},
    {{&op_resize_nearest}, "1x2x10x10", "32: 1 0 19 30", "1x2x19x30"},
    {{&op_resize_nearest}, "1x2x10x10", "32: 1 48: 0.5 3.0", "1x2x20x3"},
    {{&op_resize_nearest}, "1x2x10x10", "48: 0.5 3.0 2.0 0.25", "1x2x5x40"},
    {{&op_resize_nearest}, "1x2x10x10", "48: 0.5 3.0 2.0 0.0", "!2"},
    {{&op_resize_bilinear, &op_resize_nearest}, "1x2x10x10", "44: 64", "!2"},
    {{&op_resize_bilinear, &op_resize_nearest}, "1x2x10x10", "", "!2"},
    {{&op_upsample}, "2x3x5x7", "36: 3", "2x3x15x21"},
    {{&op_upsample}, "2x3x5x7", "36: 0x40000000", "!2"},
    {{&op_upsample3d}, "2x3x5x7x4", "32: 2 3 4", "2x3x20x21x8"},
    {{&op_grid_sample}, "2x3x5x7 2x8x9x2", "", "2x3x8x9"},
    {{&op_grid_sample}, "2x3x5x7x4 =2x8x9x3x6", "", "2x3x6x9x8"},
    {{&op_grid_sample}, "2x3x5x7 2x8x9x4", "", "!2"},
    {{&op_grid_sample}, "2x3x5x7", "", "!2"},
    {{&op_bilateral_slice}, "1x96x4x4 1x1x9x9 1x20x5x7", "32: 1 2 52: 84", "2x4x5x7"},
    {{&op_bilateral_slice}, "1x96x4x4 1x1x9x9 1x3x5x7", "32: 0 2 52: 10", "2x3x5x7"},
    {{&op_bilateral_slice}, "1x96x4x4 1x1x9x9 1x3x5x7", "", "!2"},
    {{&op_cost_volume}, "2x3x5x7 1x1x9x9", "40: 12", "2x12x5x7"},

    // Other orders of the axes.
    {{&op_permute}, "2x3x5x7", "", "2x5x7x3", "48: 105 35 7 1 105 21 3 1 210"},
    {{&op_permute}, "2x3x5x7", "32: 3 0 1 2", "7x2x3x5", "48: 105 35 7 1 30 15 5 1 210"},
    {{&op_permute}, "2x3x5x7", "44: 4", "!2"},
    {{&op_permute}, "2x3x5x7", "32: -1", "!2"},
    {{&op_permute}, "2x3x5x7", "84: 5", "!2"},
    {{&op_transpose}, "2x3x5x7", "40: 0 2 3 1", "2x5x7x3"},
    {{&op_transpose}, "2x3x5x7x4", "40: 0 2 1 4 3", "2x4x7x5x3"},
    {{&op_transpose}, "2x3x5x7x4", "40: 1 2 3 4 0", "3x4x7x2x5"},
    {{&op_transpose}, "2x3x5x7", "", "!2"},
    {{&op_transpose}, "2x3x5x7", "40: 1 2 3 4 1", "!2"},
    {{&op_transpose}, "2x3x5x7", "40: 0 2 4 1", "!2"},
    {{&op_transpose}, "2x3x5x7x4", "40: 0 2 1 5 3", "!2"},

    // Reshape: targets, squeeze, unsqueeze.
    {{&op_reshape}, "2x16x4x4", "32: 0 -1 1 1", "2x256x1x1"},
    {{&op_reshape}, "2x16x4x4", "32: 0 4 -1 0 0 2", "2x8x8x4"},
    {{&op_reshape}, "2x16x4x4", "32: 0 4 2 0 18 -1", "2x4x2x4x8"},
    {{&op_reshape}, "2x16x4x4", "32: 0 4 -1 0 19 2", "2x4x8x4x2"},
    {{&op_reshape}, "2x16x4x4x3", "32: 0 4 -1 0 18 0", "2x4x16x4"},
    {{&op_reshape}, "2x16x4x4", "32: 0 -2 1 1", "!2"},
    {{&op_reshape}, "2x16x4x4", "32: 0 -1 300 1", "!2"},
    {{&op_reshape}, "2x1x5x7x4", "32: -1 -2 -3 -4 0 1", "2x4x5x7x1"},
    {{&op_reshape}, "2x3x1x7x4", "32: -1 -2 -3 -4 0 3", "2x3x4x7x1"},
    {{&op_reshape}, "2x3x5x7x4", "32: -1 -2 -3 -4 0 2", "!2"},
    {{&op_reshape}, "2x1x5x7", "32: -1 -2 -3 -4 0 1", "2x5x7x1x1"},
    {{&op_reshape}, "2x3x5x7", "32: -1 -2 -3 -4 0 2", "2x3x5x7x1"},
    {{&op_reshape}, "2x3x5x7", "32: -1 -2 -3 -4 0 3", "!2"},
    {{&op_reshape}, "2x3x5x7", "32: -1 -2 -3 -4 0 5", "!2"},
    {{&op_reshape}, "2x3x5x7", "32: -4 -3 -2 -1 0 1", "2x1x5x7x3"},
    {{&op_reshape}, "2x3x5x7", "32: -4 -3 -2 -1 0 4", "2x3x7x1x5"},
    {{&op_reshape}, "2x3x5x1", "32: -4 -3 -2 -1 0 1", "2x1x3x5x1"},
    {{&op_reshape}, "2x3x5x1", "32: -4 -3 -2 -1 0 4", "2x3x5x1x1"},
    {{&op_reshape}, "2x3x5x7x4", "32: -4 -3 -2 -1 0 1", "!2"},
    {{&op_reshape}, "2x3x5x7", "32: -4 -3 -2 -1 0 -1", "!2"},
    {{&op_flatten}, "2x3x5x7", "", "2x105x1x1"},
    {{&op_flatten}, "1x65536x65536x1", "", "!2"},

    // Cutting.
    {{&op_slice}, "2x10x5x7", "32: 1 124: 3", "2x3x5x7 2x3x5x7 2x3x5x7", "76: 3 3 3 116: 2 35"},
    {{&op_slice}, "2x3x10x7", "32: 2 2 7 124: 3", "2x3x2x7 2x3x5x7 2x3x3x7", "76: 2 5 3 116: 6 7"},
    {{&op_slice}, "2x3x5x7x4", "32: 2 1 124: 2", "2x3x5x7x1 2x3x5x7x3", "76: 1 3 116: 6 35"},
    {{&op_slice}, "2x3x5x8x4", "32: 4 124: 2", "2x3x5x4x4", "76: 4 4 116: 120 1"},
    {{&op_slice}, "2x3x5x7", "32: 4 124: 1", "!101"},
    {{&op_slice}, "2x3x5x7x4", "32: 5 124: 1", "!101"},
    {{&op_slice}, "2x3x5x7", "32: -1 124: 1", "!101"},
    {{&op_slice}, "2x3x5x7", "32: 1", "!2"},
    {{&op_slice}, "2x22x5x7", "32: 1 124: 11", "!2"},
    {{&op_slice}, "2x3x5x7", "32: 1 3 124: 2", "!2 !2"},
    {{&op_strided_slice}, "2x3x10x20", "32: 3 2 60: 1 -5 80: -2 99 100: 3 2", "2x3x3x3x1"},
    {{&op_strided_slice}, "2x3x10x20x6", "48: 2 60: 1 80: -1 100: 2", "2x3x10x20x2"},
    {{&op_strided_slice}, "2x3x10x20", "48: 2 60: 1 80: -1 100: 2", "2x3x10x20x1"},  // the fifth entry is for volumes
    {{&op_strided_slice}, "2x3x10x20x0", "32: 3 84: 5", "2x3x10x20x1"},
    {{&op_strided_slice}, "2x3x10x20", "32: 5", "!2"},
    {{&op_strided_slice}, "2x3x10x20", "32: 3 64: -5", "!2"},
    {{&op_strided_slice}, "2x3x10x20", "32: 3 84: 20 104: 0", "!2"},
    {{&op_crop}, "2x3x10x20", "40: 6 99", "2x3x6x20"},
    {{&op_crop}, "2x1x10x20@39 2x2x5x10@42", "40: 99 8", "2x3x10x8"},
    {{&op_crop}, "2x1x10x20@39 2x1x5x10@41 2x1x5x10@40", "40: 6 8", "2x3x6x8"},
    {{&op_crop}, "2x1x10x20@39 2x1x5x10@40 2x1x5x10@41", "40: 6 8", "2x3x6x8"},
    {{&op_crop}, "2x1x10x20@39 2x1x5x10@40 2x1x5x10@40", "40: 6 8", "!2"},
    {{&op_crop}, "2x1x10x20@39 2x1x5x10@40", "40: 6 8", "!2"},
    {{&op_gather}, "2x3x10x20 1x1x1x7", "32: 3", "2x3x10x7x1"},
    {{&op_gather}, "2x3x10x20 1x1x1x7", "32: 3 4", "2x7x3x10x1"},
    {{&op_gather}, "2x3x10x20 1x1x1x7", "32: 5", "!2"},
    {{&op_gather}, "2x3x10x20x2 1x1x1x7", "", "!2"},
    {{&op_gather}, "2x3x10x20 1x1x1x7x2", "", "!2"},

    // Joining and growing.
    {{&op_concat}, "2x16x5x7 2x8x5x7 2x1x5x7", "", "2x25x5x7x1"},
    {{&op_concat}, "2x3x5x7x4 2x3x5x7x2", "32: 2", "2x3x5x7x6"},
    {{&op_concat}, "2x3x5x7x4 =2x3x8x7x4", "32: 2", "2x3x13x7x4"},
    {{&op_concat}, "1x16x5x7 1x8x5x7 =1x4x5x7", "84: 1", "1x28x5x7x1"},
    {{&op_concat}, "1x16x5x7 1x8x5x7", "84: 1", "!2"},
    {{&op_interleave}, "2x16x5x7 2x8x5x7 2x1x5x7", "", "2x25x5x7"},
    {{&op_interleave}, "2x3x5x7x4 2x3x6x7x2", "32: 2", "2x3x11x7"},
    {{&op_interleave}, "2x3x5x7x4 2x3x5x7x2", "32: 4", "2x3x5x7x6"},
    {{&op_concat, &op_interleave}, "2x3x5x7 2x3x5x7", "32: 5", "!2"},
    {{&op_concat, &op_interleave}, "2x3x5x7 2x3x5x7", "32: -1", "!2"},
    {{&op_const_expand}, "2x3x5x7x4", "36: 6 1", "2x9x5x7x4"},
    {{&op_const_expand}, "2x3x5x7", "", "!101"},
    {{&op_pad3d}, "2x3x5x7x4", "36: 1 2 4 8 16 32 64 128 72: 256 512", "5x195x17x55x772"},
    {{&op_pad}, "2x3x5x7x4", "40: 1 2 4 8 16 32 64 128", "5x15x53x199"},
    {{&op_pad3d, &op_pad}, "2x3x5x7", "56: -7", "!2"},
    {{&op_tile}, "2x3x5x7x4", "52: 1 2 3 4", "2x6x15x28"},
    {{&op_tile}, "2x3x5x7x4", "52: 1 2 3 4 5", "2x6x15x28x20"},
    {{&op_tile}, "2x3x5x7", "32: 4 6 8 9", "4x6x8x9x1"},
    {{&op_tile}, "2x3x5x7", "32: 4 6 8 9 72: 3", "4x6x8x9x3"},
    {{&op_tile}, "2x3x5x7", "52: 1 0 3 4", "!2"},

    // Blocks.
    {{&op_depth_to_space}, "2x18x5x7", "36: 3 1", "2x2x15x21"},
    {{&op_depth_to_space}, "2x10x5x7", "36: 2", "!2"},
    {{&op_depth_to_space}, "2x8x5x7", "36: 2 2", "!2"},
    {{&op_space_to_depth}, "2x3x8x6", "36: 2", "2x12x4x3"},
    {{&op_space_to_depth}, "2x3x8x5", "36: 2", "!2"},
    {{&op_space_to_depth}, "2x3x8x6", "36: 2 1", "!2"},
    {{&op_depth_to_space, &op_space_to_depth}, "2x4x8x6", "36: 0", "!2"},
    {{&op_space_to_batch}, "2x3x6x4", "32: 2", "8x3x3x2"},
    {{&op_batch_to_space}, "8x3x3x2", "32: 2", "2x3x6x4"},
    {{&op_batch_to_space, &op_space_to_batch}, "2x3x5x6", "32: 2", "!2"},
    {{&op_batch_to_space, &op_space_to_batch}, "4x3x6x4", "32: 0", "!2"},

    // Reductions.
    {{&op_reduction}, "2x3x5x7", "40: 1", "2x1x5x7x1"},
    {{&op_reduction}, "2x3x5x7", "44: 1 1", "2x3x1x1x1"},
    {{&op_reduction}, "2x3x5x7", "44: 1", "2x3x1x7x1"},
    {{&op_reduction}, "2x3x5x7", "48: 1", "2x3x5x1x1"},
    {{&op_reduction}, "2x3x5x7x4", "40: 1", "2x1x5x7x4"},
    {{&op_reduction}, "2x3x5x7x4", "48: 1 1", "2x3x1x1x4"},
    {{&op_reduction}, "2x3x5x7x4", "48: 1", "2x3x1x7x4"},
    {{&op_reduction}, "2x3x5x7x4", "52: 1", "2x3x5x1x4"},
    {{&op_reduction}, "2x3x5x7", "36: 1 1", "!2"},
    {{&op_reduction}, "2x3x5x7", "40: 1 0 1", "!2"},
    {{&op_reduction}, "2x3x5x7", "40: 2", "!2"},
    {{&op_reduction}, "2x3x5x7", "48: 1 1", "!2"},
    {{&op_reduction}, "2x3x5x7x4", "44: 1 1", "!2"},
    {{&op_argmax, &op_argmin}, "2x3x5x7x4", "32: 1", "2x1x5x7x4"},
    {{&op_argmax, &op_argmin}, "2x3x5x7x4", "32: 3", "2x3x5x1x4"},
    {{&op_argmax, &op_argmin}, "2x3x5x7x4", "32: 7", "2x3x1x3x1"},
    {{&op_argmax, &op_argmin}, "2x3x5x7", "32: 2", "!2"},
    {{&op_reduction, &op_argmax, &op_argmin}, "2x3x5x7", "", "!2"},
    {{&op_top_k}, "2x3x5x7x4", "32: 2 3", "2x3x3x7x4 2x3x3x7x4"},
    {{&op_top_k}, "2x3x5x7", "32: 5 3", "!2 !2"},
    {{&op_top_k}, "2x3x5x7", "32: 2 0", "!2 !2"},

    // Matrices.
    {{&op_inner_product}, "2x3x10x64", "40: 16 52: 4 5 6 68: 64", "2x3x10x16"},
    {{&op_inner_product}, "2x3x10x64", "40: 16 52: 4 5 6", "2x4x5x6"},
    {{&op_matmul}, "2x3x32x64 2x3x64x16", "", "2x3x32x16"},
    {{&op_matmul}, "2x3x4x4", "", "2x3x4x4"},
    {{&op_matmul}, "2x8x16x1 1x16x5x1", "", "2x1x8x5"},
    {{&op_matmul}, "2x8x16x1 1x16x1x1", "", "2x1x8x1"},
    {{&op_matmul}, "2x8x16x1 1x16x1x5", "", "2x8x16x5"},
    {{&op_matmul}, "2x8x16x1 1x15x5x1", "", "!2"},
    {{&op_matmul}, "2x3x32x64 2x3x63x16", "", "!2"},
    {{&op_matmul}, "2x3x7x32", "36: 1 10", "2x3x10x32"},
    {{&op_matmul}, "2x1x7x32", "36: 2 10", "2x1x7x10"},
    {{&op_matmul}, "2x4x1x1", "36: 2 10", "2x1x1x10"},
    {{&op_matmul}, "2x4x2x1", "36: 2 10", "!2"},
    {{&op_matmul}, "2x3x4x4", "36: 3 10", "!2"},
    {{&op_lstm}, "2x1x5x7", "36: 12", "2x1x5x12"},

    // Detection.
    {{&op_prior_box}, "2x8x10x5 2x3x300x300", "444: 6", "1x2x1200x1"},
    {{&op_prior_box}, "2x8x10x5 2x3x300x300", "", "!2"},
    {{&op_detection_output}, "1x40x1x1 1x30x1x1 1x2x40x1", "68: 20", "1x1x20x7"},
    {{&op_detection_output}, "1x40x1x1 1x30x1x1 1x2x40x1", "", "!2"},

    // Camera images in one tensor.
    {{&op_nv21_to_rgb, &op_type117}, "2x1x30x40", "", "2x3x20x40"},
    {{&op_nv21_to_rgb, &op_type117}, "2x2x30x40", "", "2x3x30x40"},
    {{&op_yv12_to_rgb, &op_i420_to_rgb, &op_yuv422_to_rgb}, "2x1x30x40", "", "2x3x30x40"},
    {{&op_yuyv_to_rgb, &op_type120, &op_type124}, "2x1x30x41", "", "2x3x30x20"},
    {{&op_type97, &op_type122}, "2x2x30x41", "", "2x1x30x20"},
    {{&op_type95, &op_type96}, "2x3x30x40", "", "2x1x30x40"},
    {{&op_rgb_to_nv21, &op_rgb_to_yv12, &op_rgb_to_i420, &op_rgb_to_yuv422}, "2x3x30x40", "", "2x2x30x40"},
    {{&op_rgb_to_yuyv}, "2x3x30x40", "", "2x1x30x80"},
    {{&op_type118}, "2x1x30x40", "40: 12 99", "2x3x12x40"},
    {{&op_yv12_resize_to_rgb, &op_i420_resize_to_rgb, &op_nv21_resize_to_rgb, &op_yuv422_resize_to_rgb,
      &op_yuyv_resize_to_rgb, &op_type125},
     "2x2x30x40", "56: 16 12", "2x3x12x16"},
    {{&op_nv21_resize_to_planes, &op_uyvy_resize_to_planes}, "2x2x30x40", "52: 16 12", "2x3x12x16"},
    {{&op_planes_resize}, "2x4x30x40", "52: 16 12", "2x4x12x16"},
    {{&op_type84}, "2x4x30x40", "60: 12 16", "2x4x12x16"},
    {{&op_yv12_warp_to_rgb, &op_nv21_warp_to_rgb, &op_yuv422_warp_to_rgb, &op_yuyv_warp_to_rgb, &op_i420_warp_to_rgb,
      &op_type126},
     "2x2x30x40", "76: 12 16", "2x3x12x16"},
    {{&op_rgb_warp_to_grey, &op_luma_warp_to_grey, &op_yuyv_warp_to_grey, &op_type123}, "2x2x30x40", "76: 12 16",
     "2x1x12x16"},
    {{&op_planes_warp}, "2x4x30x40", "76: 12 16", "2x4x12x16"},
    {{&op_yv12_resize_to_rgb, &op_planes_resize, &op_type84, &op_planes_warp, &op_yv12_warp_to_rgb,
      &op_luma_warp_to_grey, &op_type118},
     "2x2x30x40", "", "!2"},

    // Op types that nothing runs.
    {{&op_type30}, "2x3x5x7", "32: 4 6 8 9", "4x6x8x9"},
    {{&op_type32}, "2x3x5x7", "52: 4 6 8 9", "4x6x8x9"},
    {{&op_type133}, "2x3x5x7", "68: 6 8 9", "2x6x8x9"},
    {{&op_type103}, "1x256x50x50 20x5x1x1", "32: 7 9", "20x256x7x9"},
    {{&op_type114}, "2x3x5x7x4", "32: 1", "2x1x5x7x4 2x1x5x7x4"},
    {{&op_type114}, "2x3x5x7", "", "!2 !2"},
    {{&op_type129}, "2x3x20x30", "32: 3 5 2 3 2 1 1 2 3 6", "2x45x120x1"},
    {{&op_type129}, "2x3x20x30", "32: 3 5 2 3 2 1 1 2 3 6 1", "2x45x10x12"},
    {{&op_type129}, "2x3x2x2", "32: 5 5", "!2"},
    {{&op_type131}, "2x3x5x7", "64: 9", "2x3x7x9x5"},
    {{&op_type131}, "2x3x5x7", "40: 1 0 4 6 0 8 9", "4x6x9x7x8"},
    {{&op_type131}, "2x3x5x7x4", "64: 9", "!2"},
};

// Safe for the row of op_output too, whose outputs are an empty text: the first character is then
// the terminating zero.
bool is_refusal(const Row& row) { return row.outputs[0] == '!'; }
// Counts refusals as well, which is why a refusal is written once for each output: "!2 !2" makes a
// layer with two.
size_t output_count(const Row& row) { return words_of(row.outputs).size(); }

// Calls check for each pair of row and operator, in the order of the table, so an operator's first
// row is the first that check sees. A return or a failed ASSERT inside check ends that one pair
// and the loop goes on.
template <class Check> void each_row(Check&& check) {
    for (const Row& row : rows)
        for (const Operator* op : row.ops) {
            // Lives until the end of this pass, so a failure in a helper such as expect_row also
            // names the operator, the tensors and the fields.
            SCOPED_TRACE(testing::Message() << op->name << ": " << row.tensors << ", " << row.fields);
            check(row, *op);
        }
}

// Runs the shape rule once and compares all it leaves behind. The parameter record holds the bytes
// expected afterwards, and the caller has to prepare them before the first run.
void expect_row(LoneLayer& layer, const Row& row, const std::vector<uint8_t>& record) {
    const int status = layer.shape();
    if (is_refusal(row)) {
        // Skips the "!" and reads up to the next space, so "!2 !2" gives 2 and "!101" gives 101.
        EXPECT_EQ(status, std::stoi(row.outputs + 1));
        // After a refusal neither the outputs nor the record are compared: the table says nothing
        // about them.
        return;
    }
    EXPECT_EQ(status, tarn_ok);
    EXPECT_EQ(layer.outputs(), row.outputs);
    // Compares the record as a whole, so a rule that changes a field missing from row.written
    // fails here, even if its shapes are right.
    EXPECT_EQ(layer.stored(), record);
}

// Planes of one sample keep their meaning.
void grow(TarnTensor& tensor) {
    // An extent of 1 stays 1, since inputs of one row or column are often spread over others, and
    // 3 would no longer fit them. Batch, channels and depth don't change.
    for (const int k : {dim_h, dim_w}) tensor.dims[k] *= tensor.dims[k] > 1 ? 3 : 1;
}
// Takes back what grow did and is meant only for grown tensors. There an extent above 1 is a
// multiple of 3, so 5 goes to 15 and returns to 5, whereas 7 on its own would become 2.
void shrink(TarnTensor& tensor) {
    for (const int k : {dim_h, dim_w}) tensor.dims[k] /= tensor.dims[k] > 1 ? 3 : 1;
}
}

// A layer is shaped again whenever its inputs change, and some rules store results in their own
// record. Each row therefore goes through one layer four times: twice as written, once with larger
// planes, once with the old ones. A convolution that derives its pads shows the risk: on 6x7 it
// stores the pads 0 1 1 1, and these must neither pass for pads of the model later on nor survive
// from the larger plane.
TEST(Shapes, EveryRowHoldsWhateverTheLayerHasSeenBefore) {
    std::set<const Operator*> accepting;
    each_row([&](const Row& row, const Operator& op) {
        if (!is_refusal(row)) accepting.insert(&op);
        LoneLayer layer(op, row.tensors, output_count(row), row.fields);
        // Copied before the rule has run. Taken later, it would already hold the rule's own
        // changes, and a wrong one would be compared with itself.
        std::vector<uint8_t> record = layer.stored();
        write_fields(record, row.written);
        expect_row(layer, row, record);
        // The second run finds the stored fields and the output shape of the first. A rule that
        // builds on its own results, instead of on the model's fields, gives itself away here.
        expect_row(layer, row, record);

        // A layer without a past, shaped for the first time at the larger size. It supplies the
        // expected result there, so the table needs no rows for grown planes.
        LoneLayer fresh(op, row.tensors, output_count(row), row.fields);
        layer.each_input(grow);
        fresh.each_input(grow);
        const int status = fresh.shape();
        // The larger planes may change the verdict, and then both layers have to agree on it. A
        // 5x5 kernel is refused on 2x2 but fits once the plane is 6x6.
        EXPECT_EQ(layer.shape(), status);
        // The shapes count only if the status is 0. After a refusal the used layer may still hold
        // those of its earlier run.
        EXPECT_TRUE(status || layer.outputs() == fresh.outputs()) << layer.outputs() << " for " << fresh.outputs();

        layer.each_input(shrink);
        // Back at the first size, the row has to hold to the byte, with nothing left over from the
        // larger planes.
        expect_row(layer, row, record);
    });
    // Makes the table complete: a newly registered operator fails here until it has a row that it
    // accepts. Empty places in the registry are skipped.
    for (const Operator* op : tarn_op_registry()->operators)
        EXPECT_TRUE(!op || accepting.contains(op)) << "rows in shapes.cpp has none that " << op->name << " accepts";
}

// Tries each operator with 0 to 5 inputs and 0 to 5 outputs, 36 layers in all. Counts within its
// limits must be accepted and all others refused with tarn_bad_argument, whatever the shapes are.
TEST(Shapes, OnlyTheRightCountsOfTensorsAreTaken) {
    // Also stands for "no limit" in the table below, because the loops go no further.
    constexpr size_t many = 5;
    // Both ends of each range are included.
    struct Counts {
        std::vector<const Operator*> ops;
        size_t least_inputs, most_inputs, least_outputs, most_outputs;
    };
    // Operators that aren't listed take exactly one input and one output, so a new operator needs
    // an entry only if it differs from that.
    const Counts unusual[] = {
        {{&op_output, &op_input, &op_type12, &op_subnet}, 0, many, 0, many},
        {{&op_layout_export, &op_layout_convert}, 1, many, 1, many},
        {{&op_convolution}, 1, 3, 1, 1},
        {{&op_deconvolution, &op_resize_bilinear, &op_matmul}, 1, 2, 1, 1},
        {{&op_interleave, &op_const_expand, &op_compare}, 1, many, 1, 1},
        {{&op_concat, &op_eltwise}, 2, many, 1, 1},     // without a constant, like grid samples
        {{&op_prior_box, &op_equal_select, &op_type103, &op_grid_sample, &op_type110, &op_gather, &op_cost_volume},
         2, 2, 1, 1},
        {{&op_channel_scale}, 2, 3, 1, 1},
        {{&op_detection_output, &op_instance_norm_mad}, 3, 3, 1, 1},
        {{&op_pooling, &op_clamp, &op_strided_slice, &op_pooling3d, &op_inverse}, 1, 1, 1, many},
        {{&op_slice}, 1, 1, 1, 3},            // as many as its row has pieces
        {{&op_unpooling}, 2, 2, 1, many},
        {{&op_bilateral_slice}, 3, 3, 1, many},
        {{&op_top_k, &op_type114}, 1, 1, 2, 2},
    };
    std::set<const Operator*> seen;
    each_row([&](const Row& row, const Operator& op) {
        // Uses just the first row of each operator. insert reports false for one that was there
        // before.
        if (!seen.insert(&op).second) return;
        // The default of one and one, which stays unless the loop finds the operator in the list.
        Counts counts = {{}, 1, 1, 1, 1};
        for (const Counts& each : unusual)
            if (std::ranges::count(each.ops, &op)) counts = each;
        // A single input of a matrix product stands for both.
        const bool takes_square = &op == &op_matmul || &op == &op_input;
        const std::vector<std::string> given = words_of(takes_square ? "1x1x4x4" : row.tensors);
        std::string tensors;
        // The text grows by one tensor after each pass, so the first pass has no inputs. Once the
        // row's own tensors are used up, the last one repeats: for op_concat five inputs have 16,
        // 8, 1, 1 and 1 channels, which still fit together.
        for (size_t inputs = 0; inputs <= many; tensors += given[std::min(inputs++, given.size() - 1)] + ' ')
            for (size_t outputs = 0; outputs <= many; ++outputs) {
                const bool right = inputs >= counts.least_inputs && inputs <= counts.most_inputs &&
                                   outputs >= counts.least_outputs && outputs <= counts.most_outputs;
                // A new layer for each pair of counts, so no attempt can profit from what an
                // earlier one stored. The row's fields are kept, because many operators refuse
                // their defaults; op_slice has its limit of 3 outputs from them.
                EXPECT_EQ(LoneLayer(op, tensors, outputs, row.fields).shape(), right ? tarn_ok : tarn_bad_argument)
                    << inputs << " inputs, " << outputs << " outputs";
            }
    });
}

// An image may also come as separate tensors for luma and chroma. Each camera operator has to
// accept the sets made for it and refuse the rest, whether the chroma has the wrong format, the
// planes are in the wrong order or the luma isn't marked as such.
TEST(Shapes, CameraOperatorsTakeOnlyTheirOwnPlanes) {
    using Takers = std::set<const Operator*>;
    // These take one chroma plane of full width and half the height, and accept it with either
    // mark, 42 or 43.
    const Takers semi_planar = {&op_nv21_to_rgb, &op_nv21_resize_to_rgb, &op_nv21_warp_to_rgb, &op_type117, &op_type118,
                                &op_nv21_resize_to_planes};
    // These and v_first read the same two small planes and differ only in the order they expect,
    // 40 before 41 here. Swapped planes must be refused, since the shapes alone can't tell them
    // apart.
    const Takers u_first = {&op_i420_to_rgb, &op_yuv422_to_rgb, &op_i420_resize_to_rgb, &op_yuv422_resize_to_rgb,
                            &op_yuv422_warp_to_rgb, &op_i420_warp_to_rgb};
    const Takers v_first = {&op_yv12_to_rgb, &op_yv12_resize_to_rgb, &op_yv12_warp_to_rgb};
    // An empty set of takers means that every operator has to refuse these planes. In the last
    // three the luma lacks its mark, 39, and the rest is as in a set that is accepted.
    const std::pair<const char*, Takers> plane_sets[] = {
        {"2x1x30x40@39 2x1x15x40@42", semi_planar},
        {"2x1x30x40@39 2x1x15x40@43", semi_planar},
        {"2x1x30x40@39 2x1x15x20@40 2x1x15x20@41", u_first},
        {"2x1x30x40@39 2x1x15x20@41 2x1x15x20@40", v_first},
        {"2x1x30x40@39 2x1x15x40@41", {}},
        {"2x1x30x40 2x1x15x40@42", {}},
        {"2x1x30x40 2x1x15x20@40 2x1x15x20@41", {}},
        {"2x1x30x40 2x1x15x20@41 2x1x15x20@40", {}},
    };
    // Operators that start from RGB or from four planes also have rows that end in 30x40. They
    // belong to no set of takers, so they are tested for refusing all of them.
    each_row([&](const Row& row, const Operator& op) {
        // The rows of camera images: what an operator makes of one tensor, it makes of the planes too.
        if (is_refusal(row) || !std::string(row.tensors).ends_with("x30x40")) return;
        for (const auto& [planes, takers] : plane_sets) {
            LoneLayer layer(op, planes, 1, row.fields);
            // A wrong verdict ends this pair of row and operator, as the output shape would mean
            // nothing after it.
            ASSERT_EQ(layer.shape(), takers.contains(&op) ? tarn_ok : tarn_bad_argument) << planes;
            const bool keeps_size = !*row.fields;             // a luma plane of its own holds no chroma
            // One tensor of 30 rows holds 20 of luma and 10 of chroma for op_nv21_to_rgb, so its
            // row says 2x3x20x40. With chroma apart, all 30 rows are luma and the image is
            // 2x3x30x40. Operators with fields take their size from those, so their rows hold
            // unchanged.
            EXPECT_TRUE(!takers.contains(&op) || layer.outputs() == (keeps_size ? "2x3x30x40" : row.outputs))
                << planes << " gives " << layer.outputs();
        }
    });
}

// The sanitizers are the other judge.
TEST(Shapes, NoFieldOfAModelLeadsToAnExtentBelowOne) {
    // Values at which extents, sums and products tend to go wrong: both ends of the int32 range,
    // the numbers around zero, and 0x10000, whose square no longer fits in 32 bits.
    const int32_t extremes[] = {INT32_MIN, -5, -1, 0, 1, 2, 5, 11, 0x10000, INT32_MAX};
    // The fixed seed, with plain remainders in place of a library distribution, gives the same
    // sequence on every platform, so a failure can be repeated.
    std::mt19937 random(1);
    each_row([&](const Row& row, const Operator& op) {
        if (is_refusal(row) || &op == &op_output || &op == &op_type12 || &op == &op_subnet) return;     // no output
        for (int round = 0; round < 20; ++round) {
            // Each round starts from a row that is accepted and spoils a few fields. Were all of
            // them random, nearly every layer would be refused by the first check and the
            // arithmetic behind it never reached.
            LoneLayer layer(op, row.tensors, output_count(row), row.fields);
            // Counts the four-byte words behind the common TarnLayer part, at most 24 of them, so
            // up to byte 96 of the operator's own fields. The common part is left alone, as it
            // holds the links to the tensors that the test itself needs.
            const size_t words = std::min<size_t>((layer.record().size() - sizeof(TarnLayer)) / 4, 24);
            // Rounds 0 to 5 overwrite one to six words, then it starts over. The same word may be
            // hit twice.
            for (int i = 0; i <= round % 6; ++i) {
                const int32_t value = extremes[random() % std::size(extremes)];
                std::memcpy(&layer.record()[sizeof(TarnLayer) + 4 * (random() % words)], &value, sizeof value);
            }
            // In rounds 3, 7, 11, 15 and 19 each input also gets one enormous extent, so that
            // fields and shapes are extreme together.
            if (round % 4 == 3) layer.each_input([&](TarnTensor& t) { t.dims[random() % dimensions] = INT32_MAX; });
            // A refusal is a good answer to nonsense. Only a layer that is accepted has to prove
            // its output.
            if (layer.shape() != tarn_ok) continue;
            // Stops before the depth, which may be 0 in an accepted layer: op_resize_bilinear has
            // a row that gives 3x4x5x6x0.
            for (int k = 0; k < 4; ++k) EXPECT_GE(int32_t{layer.first_output().dims[k]}, 1) << layer.outputs();
        }
    });
}

// Checks how far a nearest resize moves in the input for each output row and column. All cases
// start from a plane of 10x10, and the third and fourth field give the size of the output.
TEST(Shapes, ANearestResizeStepsByItsShapes) {
    struct Steps {
        const char* fields;
        float down, across;
    };
    // Mode 0 divides the extents: 10 / 20 = 0.5 and 10 / 4 = 2.5. Mode 1 joins the corners and
    // divides the gaps between samples: 9 / 18 = 0.5 and 9 / 3 = 3. In the last case the factors
    // of 7.0 change nothing, since the steps follow the two shapes.
    const Steps cases[] = {
        {"32: 0 0 20 4", 0.5f, 2.5f},
        {"32: 1 0 19 4", 0.5f, 3},
        {"32: 1 0 19 1", 0.5f, 10},           // a single column has no corners to join
        {"32: 2 0 20 4 7.0 7.0", 0.5f, 2.5f},
    };
    for (const Steps& expected : cases) {
        LoneLayer layer(op_resize_nearest, "1x2x10x10", 1, expected.fields);
        // Comes first because the steps depend on the output's extents, and these exist only after
        // the rule has run.
        ASSERT_EQ(layer.shape(), tarn_ok);
        const ops::NearestSteps steps = ops::nearest_steps(layer.net, layer.offset);
        // Compared exactly, which works because 0.5, 2.5, 3 and 10 are all exact as floats.
        EXPECT_EQ(std::pair(steps.down, steps.across), std::pair(expected.down, expected.across)) << expected.fields;
    }
}

// A begin of -5 means five from the end, so its place depends on the input. The test asks for the
// cuts, runs the shape rule, enlarges the input and asks again, to see that the record still holds
// the -5 and not a place worked out for the old size.
TEST(Shapes, AStridedSliceCountsFromTheEndOfTheInputAsItIsNow) {
    // Cuts D and W of a volume. The begin and step of H belong to no entry.
    LoneLayer layer(op_strided_slice, "2x3x10x20x6", 1, "32: 2 4 60: 1 7 -5 80: -1 0 99 100: 2 7 3");
    // Works the cuts out anew from the record and the present input shape on each call. The
    // entries are begin, step and count for N, C, H, W and D in turn.
    const auto cuts = [&] {
        std::vector<std::array<int64_t, 3>> all;
        const ops::SliceAxes axes = ops::slice_axes(layer.net, layer.offset).value();
        for (const ops::SliceAxis& axis : axes) all.push_back({axis.begin, axis.step, axis.count});
        return all;
    };
    using Cuts = decltype(cuts());
    // W has 20 columns: -5 becomes 15, the end 99 is cut to 20, and step 3 takes columns 15 and
    // 18. D has 6 slices: from 1 up to 6 - 1 = 5 in steps of 2 it takes 1 and 3. N, C and H stay
    // whole.
    EXPECT_EQ(cuts(), (Cuts{{0, 1, 2}, {0, 1, 3}, {0, 1, 10}, {15, 3, 2}, {1, 2, 2}}));
    // Stands between the two looks at the cuts on purpose: a rule that stored its resolved numbers
    // would do so here.
    ASSERT_EQ(layer.shape(), tarn_ok);
    layer.each_input(grow);
    // W has grown to 60, so the cut begins at 55 and takes 55 and 58. A begin kept from the first
    // size would still be 15. H is whole again with its 30 rows, and D, which grow leaves alone,
    // is cut as before.
    EXPECT_EQ(cuts(), (Cuts{{0, 1, 2}, {0, 1, 3}, {0, 1, 30}, {55, 3, 2}, {1, 2, 2}}));
}
