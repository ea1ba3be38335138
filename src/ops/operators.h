// The operators, by the folder that defines them.
#pragma once
#include "engine/registry.h"

namespace ops {
// edges/
extern const Operator op_input, op_output, op_layout_export, op_layout_convert, op_subnet;
// convolution/
extern const Operator op_convolution, op_deconvolution, op_conv3d;
// windows/
extern const Operator op_pooling, op_resize_bilinear, op_pooling3d, op_unpooling, op_resize_nearest, op_grid_sample,
    op_bilateral_slice, op_cost_volume;
// elements/
extern const Operator op_eltwise, op_scale, op_relu, op_relu6, op_prelu, op_sigmoid, op_tanh, op_hardswish,
    op_hard_sigmoid, op_elu, op_gelu, op_softplus, op_clamp, op_math, op_compare, op_equal_select, op_gman, op_cast,
    op_dequantize, op_normalize, op_unnormalize, op_channel_scale;
// movement/
extern const Operator op_concat, op_depth_to_space, op_shufflechannel, op_identity, op_flatten, op_permute,
    op_transpose, op_reshape, op_slice, op_strided_slice, op_tile, op_space_to_depth, op_space_to_batch,
    op_batch_to_space, op_pad, op_pad3d, op_crop, op_interleave, op_const_expand, op_gather, op_upsample, op_upsample3d;
// normalisation/
extern const Operator op_softmax, op_instance_norm, op_instance_norm_mad, op_group_norm, op_layer_norm, op_lp_normalize,
    op_max_sum_norm, op_max_mask, op_reduction, op_argmax, op_argmin, op_top_k;
// matrix/
extern const Operator op_inner_product, op_matmul, op_inverse, op_lstm;
// detection/
extern const Operator op_prior_box, op_detection_output;
// camera/
extern const Operator op_nv21_to_rgb, op_i420_to_rgb, op_yv12_to_rgb, op_yuv422_to_rgb, op_yuyv_to_rgb,
    op_nv21_resize_to_rgb, op_i420_resize_to_rgb, op_yv12_resize_to_rgb, op_yuv422_resize_to_rgb, op_yuyv_resize_to_rgb,
    op_planes_resize, op_nv21_resize_to_planes, op_uyvy_resize_to_planes, op_nv21_warp_to_rgb, op_i420_warp_to_rgb,
    op_yv12_warp_to_rgb, op_yuv422_warp_to_rgb, op_yuyv_warp_to_rgb, op_planes_warp, op_rgb_warp_to_grey,
    op_luma_warp_to_grey, op_yuyv_warp_to_grey, op_rgb_to_nv21, op_rgb_to_i420, op_rgb_to_yv12, op_rgb_to_yuv422,
    op_rgb_to_yuyv, op_type84, op_type95, op_type96, op_type97, op_type117, op_type118, op_type120, op_type122,
    op_type123, op_type124, op_type125, op_type126;
// shape_only.cpp
extern const Operator op_type12, op_type24, op_type30, op_type31, op_type32, op_type39, op_type62, op_type72,
    op_type103, op_type106, op_type110, op_type114, op_type127, op_type129, op_type131, op_type133;

// This is a bare descriptor with no Operator around it, so the table in registry.cpp cannot reach
// it and fill_registry adds its record by name. The extern matters here and on the lines above: in
// C++ a const at namespace scope stays private to its file unless an earlier declaration makes it
// extern. A file that defines one of these therefore has to see this header first, as
// shape_only.cpp does, or the table will not link. The descriptors op_desc_type12 to
// op_desc_type133 are not declared here, so they stay private to shape_only.cpp and are reached
// through the type pointer of their Operator.
extern const TarnOpTypeDescriptor op_desc_generic;      // what a layer is before it has a type of its own
}
