// All OpenCL kernels of this engine. A new one is a new row.
#include "ops/opencl_kernels.h"

#include <algorithm>
#include <sstream>

#include "engine/opencl/programs.h"

namespace ops {
namespace {
// Produces the OpenCL source text for a kernel asked for by name. The table rows links each name
// to a shared source, some defines and up to three launch records, its variants. tarn_cl_source
// finds the row and checks the variant, then compose writes the defines taken from the record, the
// name and the row, and puts them before the common, shared and own text. cl_kernel_names lists
// what can be asked for. The kernel texts are built into the program, so no file is read at run
// time.
struct Source {
    const char* text;
    const char* shared = "";                   // stands before it
};

// Goes into the text of each kernel, ahead of its shared and own parts, so a change here reaches
// all rows. Since the defines come first, it can use ITEM_W and the like.
constexpr const char* common =
#include "ops/frame/opencl/common.cl.inc"
;
// Must stay above the sources that name it as their shared part: grid_sample, bilateral_slice and
// reindex.
constexpr const char* bounded =
#include "ops/frame/opencl/bounded.cl.inc"
;
// BORDER picks the kind of padding, and VOLUME is defined for the padding3d rows alone. Removal of
// padding is a BORDER value too, without a volume row.
constexpr Source padding = {
#include "ops/frame/opencl/padding.cl.inc"
};
// One text for all conversions: FROM and TO name the element types on either side.
constexpr Source conversions = {
#include "ops/edges/conversions.cl.inc"
};
// Shared by convolution, pointwise, depthwise and deconvolution, so an edit has to suit all four.
constexpr const char* window_layer =
#include "ops/convolution/layer.cl.inc"
;
// The included file supplies the first member, and the text after the comma becomes shared, which
// compose puts before it.
constexpr Source convolution = {
#include "ops/convolution/convolution.cl.inc"
, window_layer};
// Serves the rows with a 1x1 or 1x1x1 window, plain and grouped. Their strides still come from the
// name.
constexpr Source pointwise = {
#include "ops/convolution/pointwise.cl.inc"
, window_layer};
// Most of its rows carry their pads in the name. depthwise_full_conv has no window piece at all,
// so it gets no KERNEL_, STRIDE_, DILATION_ or PAD_ define.
constexpr Source depthwise = {
#include "ops/convolution/depthwise.cl.inc"
, window_layer};
constexpr Source dense_weights = {
#include "ops/convolution/dense_weights.cl.inc"
};
// STEP selects one of four stages, each a row and a program of its own. The 4x4 and 3x3 in these
// names begin with a digit, so window_defines passes over them.
constexpr Source winograd = {
#include "ops/convolution/winograd.cl.inc"
};
constexpr Source deconvolution = {
#include "ops/convolution/deconvolution.cl.inc"
, window_layer};
constexpr Source pooling = {
#include "ops/windows/pooling.cl.inc"
};
// reduction.cpp also asks for rows of this source by name, for reductions over places and along
// rows.
constexpr Source global_pooling = {
#include "ops/windows/global_pooling.cl.inc"
};
constexpr Source resize_bilinear = {
#include "ops/windows/resize_bilinear.cl.inc"
};
constexpr Source pooling3d = {
#include "ops/windows/pooling3d.cl.inc"
};
constexpr Source grid_sample = {
#include "ops/windows/grid_sample.cl.inc"
, bounded};
constexpr Source bilateral_slice = {
#include "ops/windows/bilateral_slice.cl.inc"
, bounded};
constexpr Source colour = {
#include "ops/camera/colour.cl.inc"
};
constexpr Source eltwise = {
#include "ops/elements/eltwise.cl.inc"
};
constexpr Source map = {
#include "ops/elements/map.cl.inc"
};
constexpr Source scale = {
#include "ops/elements/scale.cl.inc"
};
constexpr const char* seam =
#include "ops/movement/seam.cl.inc"
;
// Its two rows have no defines of their own and differ only in the work item, 4 elements wide or
// 1, which the text learns from ITEM_W.
constexpr Source concat = {
#include "ops/movement/concat.cl.inc"
, seam};
constexpr Source slice = {
#include "ops/movement/slice.cl.inc"
, seam};
constexpr Source interleave = {
#include "ops/movement/interleave.cl.inc"
};
// Rows of several groups use this text, from permute and gather to resize_nearest. Each row's
// define chooses the mapping, so an edit for one of them can touch all the others.
constexpr Source reindex = {
#include "ops/movement/reindex.cl.inc"
, bounded};
constexpr Source depth_to_space = {
#include "ops/movement/depth_to_space.cl.inc"
};
constexpr Source shuffle_channel = {
#include "ops/movement/shuffle_channel.cl.inc"
};
constexpr Source softmax = {
#include "ops/normalisation/softmax.cl.inc"
};
// Holds the first step of instance and layer normalisation; the second step is in norms. OF_ROWS
// has to be set in both steps of the layer_norm_w pair.
constexpr Source statistics = {
#include "ops/normalisation/statistics.cl.inc"
};
constexpr Source norms = {
#include "ops/normalisation/norms.cl.inc"
};
constexpr const char* across_channels =
#include "ops/normalisation/channels.cl.inc"
;
// SIGN tells the three reductions apart: 0 for the mean, 1 for the largest and -1 for the
// smallest.
constexpr Source reduction = {
#include "ops/normalisation/reduction.cl.inc"
, across_channels};
constexpr Source lp_normalize = {
#include "ops/normalisation/lp_normalize.cl.inc"
, across_channels};
constexpr Source max_mask = {
#include "ops/normalisation/max_mask.cl.inc"
, across_channels};
constexpr Source max_sum_norm = {
#include "ops/normalisation/max_sum_norm.cl.inc"
, across_channels};
// Shared by argmax and top_k, the two sources that write indices.
constexpr const char* indices =
#include "ops/normalisation/indices.cl.inc"
;
constexpr Source argmax = {
#include "ops/normalisation/argmax.cl.inc"
, indices};
constexpr Source top_k = {
#include "ops/normalisation/top_k.cl.inc"
, indices};
// Shared by inner_product and lstm. matmul has a text of its own and does not include it.
constexpr const char* dot =
#include "ops/matrix/dot.cl.inc"
;
constexpr Source inner_product = {
#include "ops/matrix/inner_product.cl.inc"
, dot};
constexpr Source lstm = {
#include "ops/matrix/lstm.cl.inc"
, dot};
constexpr Source matmul = {
#include "ops/matrix/matmul.cl.inc"
};
constexpr Source inverse = {
#include "ops/matrix/inverse.cl.inc"
};
constexpr Source prior_box = {
#include "ops/detection/prior_box.cl.inc"
};
constexpr Source cost_volume = {
#include "ops/windows/cost_volume.cl.inc"
};

// A source learns more from the name: "_k3x5_s2x2_d1x1_p0x1x0x1" defines KERNEL_H as 3 and KERNEL_W as 5, and likewise
// STRIDE_, DILATION_ and PAD_.
struct Row {
    // Matched whole and exactly, so it must be spelt as callers pass it to l.pass, as with "topk"
    // or "softmax_axis_w_reduce".
    const char* name;
    // A reference, since many rows share one source. It has to name one of the constants above,
    // which last as long as the program.
    const Source& source;
    // Separated by single spaces. compose takes the first part of each piece, which an empty piece
    // between two spaces would not have.
    const char* defines;                       // "NAME=VALUE NAME"
    // One entry for each variant, filled from the front. Entries left out are all zeros, and
    // tarn_cl_source takes a zero width as the end of the list.
    std::array<TarnClLaunchRecord, 3> launch_records;
};

// The elements of a work item.
constexpr TarnClLaunchRecord item(int32_t w, int32_t h = 1, int32_t channels = 1) { return {w, h, 1, channels, 1}; }

// GROUPED goes to the convolution family and LARGEST to the poolings. The value is spelt out in
// both cases, so the text can test it with #if.
constexpr const char *whole = "GROUPED=0", *grouped = "GROUPED=1", *largest = "LARGEST=1", *mean = "LARGEST=0";

// A name does double duty: it is the key for the search, and its pieces become defines. Renaming
// conv_k3x3_s1x1_d1x1 would thus change the program as well as the key. That row has three
// variants; its second, item(2, 2, 2), sets ITEM_W, ITEM_H and ITEM_C to 2 and ITEM_D and ITEM_N
// to 1.
constexpr Row rows[] = {
    // edges/
    {"input", conversions, "FROM=STORED TO=STORED", {item(4)}},
    {"output", conversions, "FROM=STORED TO=STORED", {item(4)}},
    {"float2half", conversions, "FROM=FLOAT TO=HALF", {item(4)}},
    {"half2float", conversions, "FROM=HALF TO=FLOAT", {item(4)}},
    {"uchar2dt", conversions, "FROM=UCHAR TO=STORED", {item(4)}},
    {"ushort2dt", conversions, "FROM=USHORT TO=STORED", {item(4)}},
    {"dt2uchar", conversions, "FROM=STORED TO=UCHAR", {item(4)}},
    {"dt2ushort", conversions, "FROM=STORED TO=USHORT", {item(4)}},
    // frame/
    {"padding_constant", padding, "BORDER=CONSTANT", {item(1)}},
    {"padding_reflect", padding, "BORDER=REFLECT", {item(1)}},
    {"padding_symmetric", padding, "BORDER=SYMMETRIC", {item(1)}},
    {"padding_replicate", padding, "BORDER=REPLICATE", {item(1, 1, 4)}},
    {"padding_remove", padding, "BORDER=REMOVE", {item(1)}},
    {"padding3d_constant", padding, "BORDER=CONSTANT VOLUME", {item(1)}},
    {"padding3d_reflect", padding, "BORDER=REFLECT VOLUME", {item(1)}},
    {"padding3d_symmetric", padding, "BORDER=SYMMETRIC VOLUME", {item(1)}},
    {"padding3d_replicate", padding, "BORDER=REPLICATE VOLUME", {item(1)}},
    // convolution/
    {"conv_k1x1_s1x1_d1x1", pointwise, whole, {item(4, 1, 4)}},
    {"conv_k1x1_s2x2_d1x1", pointwise, whole, {item(4, 1, 4)}},
    {"conv_k1x3_s1x1_d1x1", convolution, whole, {item(4, 2, 2)}},
    {"conv_k1x5_s1x1_d1x1", convolution, whole, {item(1)}},
    {"conv_k1x7_s1x1_d1x1", convolution, whole, {item(4, 2, 2)}},
    {"conv_k2x2_s1x1_d1x1", convolution, whole, {item(4, 2), item(4, 4, 4)}},
    {"conv_k2x2_s2x2_d1x1", convolution, whole, {item(2, 1, 2), item(4, 2, 4)}},
    {"conv_k3x1_s1x1_d1x1", convolution, whole, {item(4, 2, 2)}},
    {"conv_k3x3_s1x1_d1x1", convolution, whole, {item(4, 4), item(2, 2, 2), item(1, 2)}},
    {"conv_k3x3_s1x1_d2x2", convolution, whole, {item(4)}},
    {"conv_k3x3_s1x1_d4x4", convolution, whole, {item(4)}},
    {"conv_k3x3_s1x1_d8x8", convolution, whole, {item(4)}},
    {"conv_k3x3_s1x1_d16x16", convolution, whole, {item(4)}},
    {"conv_k3x3_s2x2_d1x1", convolution, whole, {item(1, 1, 4)}},
    {"conv_k3x3_s3x3_d1x1", convolution, whole, {item(1, 1, 4)}},
    {"conv_k4x4_s1x1_d1x1", convolution, whole, {item(4, 2)}},
    {"conv_k4x4_s2x2_d1x1", convolution, whole, {item(4, 2)}},
    {"conv_k4x4_s4x1_d1x1", convolution, whole, {item(4)}},
    {"conv_k4x4_s4x4_d1x1", convolution, whole, {item(1)}},
    {"conv_k5x1_s1x1_d1x1", convolution, whole, {item(4)}},
    {"conv_k5x5_s1x1_d1x1", convolution, whole, {item(1, 4)}},
    {"conv_k5x5_s2x2_d1x1", convolution, whole, {item(1, 4)}},
    {"conv_k5x5_s3x3_d1x1", convolution, whole, {item(1, 2)}},
    {"conv_k7x1_s1x1_d1x1", convolution, whole, {item(4, 2)}},
    {"conv_k7x7_s1x1_d1x1", convolution, whole, {item(1, 4)}},
    {"conv_k7x7_s2x2_d1x1", convolution, whole, {item(1, 2)}},
    {"conv_k7x7_s3x3_d1x1", convolution, whole, {item(1, 2)}},
    {"conv_k9x9_s1x1_d1x1", convolution, whole, {item(1, 4)}},
    {"conv_k16x16_s16x16_d1x1", convolution, whole, {item(1)}},
    {"conv_k32x32_s32x32_d1x1", convolution, whole, {item(1)}},
    {"group_conv_k1x1_s1x1_d1x1", pointwise, grouped, {item(4, 1, 4)}},
    {"group_conv_k1x1_s1x4_d1x1", pointwise, grouped, {item(4, 1, 4)}},
    {"group_conv_k2x2_s2x2_d1x1", convolution, grouped, {item(2)}},
    {"group_conv_k3x3_s1x1_d1x1", convolution, grouped, {item(4)}},
    {"group_conv_k3x3_s1x1_d2x2", convolution, grouped, {item(4)}},
    {"group_conv_k3x3_s1x1_d4x4", convolution, grouped, {item(4)}},
    {"group_conv_k3x3_s1x1_d8x8", convolution, grouped, {item(4)}},
    {"group_conv_k3x3_s2x2_d1x1", convolution, grouped, {item(4)}},
    {"group_conv_k3x3_s3x3_d1x1", convolution, grouped, {item(4)}},
    {"group_conv_k4x4_s2x2_d1x1", convolution, grouped, {item(4, 2)}},
    {"group_conv_k5x5_s1x1_d1x1", convolution, grouped, {item(4, 2)}},
    {"group_conv_k5x5_s2x2_d1x1", convolution, grouped, {item(4, 2)}},
    {"group_conv_k7x7_s1x1_d1x1", convolution, grouped, {item(1, 4)}},
    {"group_conv_k7x7_s2x2_d1x1", convolution, grouped, {item(1, 2)}},
    {"group_conv_k9x9_s1x1_d1x1", convolution, grouped, {item(1, 4)}},
    {"depthwise_conv_k3x3_s1x1_d1x1_p1x1x1x1", depthwise, grouped, {item(4, 2)}},
    {"depthwise_conv_k3x3_s2x2_d1x1_p0x1x0x1", depthwise, grouped, {item(4, 2)}},
    {"depthwise_conv_k5x5_s1x1_d1x1_p2x2x2x2", depthwise, grouped, {item(2, 2)}},
    {"depthwise_conv_k5x5_s2x2_d1x1_p1x2x1x2", depthwise, grouped, {item(4, 2)}},
    {"depthwise_full_conv", depthwise, grouped, {item(1)}},
    {"conv3d_k1x1x1_s2x2x2_d1x1x1", pointwise, grouped, {item(4, 1, 4)}},
    {"conv3d_k3x3x3_s1x1x1_d1x1x1", convolution, grouped, {item(2, 2)}},
    {"conv3d_k3x3x3_s1x1x1_d2x2x2", convolution, grouped, {item(4)}},
    {"conv3d_k3x3x3_s2x2x2_d1x1x1", convolution, grouped, {item(1, 2)}},
    {"nchw_to_oihw", dense_weights, "", {item(1)}},
    {"winograd_4x4_3x3_step0", winograd, "STEP=0", {item(4)}},
    {"winograd_4x4_3x3_step1", winograd, "STEP=1", {item(4, 4, 4)}},
    {"winograd_4x4_3x3_step2", winograd, "STEP=2", {item(4)}},
    {"winograd_4x4_3x3_step3", winograd, "STEP=3", {item(4, 4, 4)}},
    {"winograd3d_4x4_3x3_step0", winograd, "STEP=0 VOLUME", {item(4)}},
    {"winograd3d_4x4_3x3_step1", winograd, "STEP=1 VOLUME", {item(4, 4, 4)}},
    {"winograd3d_4x4_3x3_step2", winograd, "STEP=2 VOLUME", {item(4)}},
    {"winograd3d_4x4_3x3_step3", winograd, "STEP=3 VOLUME", {item(4, 4, 4)}},
    {"deconv_k2x2_s2x2_d1x1", deconvolution, whole, {item(8, 2, 2)}},
    {"deconv_k3x3_s2x2_d1x1", deconvolution, whole, {item(8, 2, 2)}},
    {"deconv_k3x3_s2x2_d1x1_p1x1", deconvolution, whole, {item(8, 2, 2)}},
    {"deconv_k3x3_s3x3_d1x1", deconvolution, whole, {item(12, 3)}},
    {"deconv_k4x4_s2x2_d1x1", deconvolution, whole, {item(4, 2), item(8, 4)}},
    {"deconv_k4x4_s2x2_d1x1_p1x1x1x1", deconvolution, whole, {item(4, 2), item(8, 4)}},
    {"deconv_k4x4_s4x4_d1x1", deconvolution, whole, {item(8)}},
    {"deconv_k8x8_s4x4_d1x1", deconvolution, whole, {item(8)}},
    {"deconv_k8x8_s8x8_d1x1", deconvolution, whole, {item(8)}},
    {"deconv_k16x16_s8x8_d1x1", deconvolution, whole, {item(8)}},
    {"group_deconv_k1x1_s2x2_d1x1", deconvolution, grouped, {item(8, 2)}},
    {"group_deconv_k2x2_s2x2_d1x1", deconvolution, grouped, {item(8, 2)}},
    {"group_deconv_k3x3_s2x2_d1x1", deconvolution, grouped, {item(8, 2)}},
    {"group_deconv_k3x3_s3x3_d1x1", deconvolution, grouped, {item(12, 3)}},
    {"group_deconv_k4x4_s2x2_d1x1", deconvolution, grouped, {item(8, 2)}},
    {"group_deconv_k4x4_s4x4_d1x1", deconvolution, grouped, {item(8)}},
    {"group_deconv_k8x8_s4x4_d1x1", deconvolution, grouped, {item(8)}},
    {"group_deconv_k16x16_s8x8_d1x1", deconvolution, grouped, {item(8)}},
    // windows/
    {"cost_volume", cost_volume, "", {item(1)}},
    {"pooling_k1x1_s2x2", pooling, mean, {item(1)}},
    {"pooling_k1x1_s4x4", pooling, mean, {item(1)}},
    {"pooling_ave_k2x2_s2x2", pooling, mean, {item(4)}},
    {"pooling_ave_k3x3_s1x1", pooling, mean, {item(4)}},
    {"pooling_ave_k3x3_s2x2", pooling, mean, {item(4)}},
    {"pooling_ave_k3x3_s3x3", pooling, mean, {item(4)}},
    {"pooling_ave_k4x4_s1x1", pooling, mean, {item(4)}},
    {"pooling_ave_k4x8_s4x8", pooling, mean, {item(1)}},
    {"pooling_ave_k5x1_s1x1", pooling, mean, {item(4)}},
    {"pooling_ave_k7x7_s1x1", pooling, mean, {item(4, 2)}},
    {"pooling_max_k2x2_s1x1", pooling, largest, {item(4)}},
    {"pooling_max_k2x2_s2x1", pooling, largest, {item(1)}},
    {"pooling_max_k2x2_s2x2", pooling, largest, {item(1)}},
    {"pooling_max_k3x3_s1x1", pooling, largest, {item(4)}},
    {"pooling_max_k3x3_s2x2", pooling, largest, {item(4)}},
    {"pooling_max_k3x3_s3x3", pooling, largest, {item(4)}},
    {"pooling_max_k5x5_s1x1", pooling, largest, {item(4)}},
    {"pooling_max_k7x7_s3x3", pooling, largest, {item(4)}},
    {"pooling_max_k9x9_s1x1", pooling, largest, {item(4)}},
    {"pooling_max_k13x13_s1x1", pooling, largest, {item(4)}},
    {"pooling3d_k1x1x1_s2x2x2", pooling3d, mean, {item(1)}},
    {"pooling3d_ave_k2x2x2_s2x2x2", pooling3d, mean, {item(1)}},
    {"pooling3d_ave_k3x3x3_s1x1x1", pooling3d, mean, {item(1)}},
    {"pooling3d_ave_k3x3x3_s2x2x2", pooling3d, mean, {item(1)}},
    {"pooling3d_max_k2x2x2_s2x2x2", pooling3d, largest, {item(1)}},
    {"pooling3d_max_k3x3x3_s1x1x1", pooling3d, largest, {item(1)}},
    {"pooling3d_max_k3x3x3_s2x2x2", pooling3d, largest, {item(1)}},
    {"global_pooling_ave", global_pooling, mean, {item(1)}},
    {"global_pooling_max", global_pooling, largest, {item(1)}},
    {"global_pooling_ave_axis_w", global_pooling, "LARGEST=0 ALONG_ROWS", {item(1)}},
    {"global_pooling_max_axis_w", global_pooling, "LARGEST=1 ALONG_ROWS", {item(1)}},
    {"resize_bilinear", resize_bilinear, "", {item(4, 2)}},
    {"resize_bilinear_3d", resize_bilinear, "VOLUME", {item(4, 2)}},
    {"resize_nearest", reindex, "NEAREST", {item(4, 2)}},
    {"grid_sample_4d", grid_sample, "AXES=2", {item(1)}},
    {"grid_sample_5d", grid_sample, "AXES=3", {item(1)}},
    {"bilateral_slice_apply", bilateral_slice, "", {item(1)}},
    // camera/
    {"nv21_to_rgb", colour, "TO_COLOURS=1", {item(4, 2)}},
    {"rgb_to_nv21", colour, "TO_COLOURS=0", {item(4, 2)}},
    // elements/
    {"eltwise_matrix_matrix", eltwise, "SECOND=MATRIX", {item(4)}},
    {"eltwise_matrix_vector", eltwise, "SECOND=VECTOR", {item(4)}},
    {"eltwise_matrix_scalar", eltwise, "SECOND=SCALAR", {item(4)}},
    {"hardswish", map, "FUNCTION=hardswish", {item(4)}},
    {"sigmoid", map, "FUNCTION=sigmoid", {item(4)}},
    {"tanh", map, "FUNCTION=tangent", {item(4)}},
    {"softplus", map, "FUNCTION=softplus", {item(4)}},
    {"gelu", map, "FUNCTION=gelu", {item(4)}},
    {"gelu_tanh", map, "FUNCTION=gelu_tanh", {item(4)}},
    {"elu", map, "ELU", {item(4)}},
    {"hardsigmoid", map, "HARD_SIGMOID", {item(4)}},
    {"math_function", map, "MATH", {item(4)}},
    {"relu", map, "RELU", {item(4)}},
    {"clamp", map, "CLAMP", {item(4)}},
    {"gman", map, "GMAN", {item(4)}},
    {"compare", map, "COMPARE", {item(4)}},
    {"equal_select", map, "EQUAL_SELECT", {item(4)}},
    {"scale", scale, "", {item(4)}},
    // movement/
    {"concat_common", concat, "", {item(4)}},
    {"concat_axis_w", concat, "", {item(1)}},
    {"depth2space", depth_to_space, "", {item(8, 2)}},
    {"depth2space_common", depth_to_space, "", {item(1)}},
    {"shuffle_channel", shuffle_channel, "", {item(4)}},
    {"shuffle_channel_concat", interleave, "", {item(4)}},
    {"slice_common", slice, "ALONG_ROWS=0", {item(4)}},
    {"slice_axis_w", slice, "ALONG_ROWS=1", {item(4)}},
    {"strided_slice", reindex, "STRIDED", {item(1)}},
    {"permute", reindex, "PERMUTE", {item(4)}},
    {"transpose_axis_c", reindex, "SWAP_PLANES", {item(4)}},
    {"transpose_axis_hw", reindex, "SWAP_ROWS", {item(4, 4)}},
    {"reshape_chw", reindex, "CHANNELS_LAST=0", {item(1)}},
    {"reshape_hwc", reindex, "CHANNELS_LAST=1", {item(1)}},
    {"tile_axis_hw", reindex, "TILE", {item(4)}},
    {"tile_axis_c", reindex, "TILE", {item(4)}},
    {"tile_common", reindex, "TILE", {item(4)}},
    {"space2depth", reindex, "BLOCK=2", {item(4, 1, 4)}},
    {"space2depth_common", reindex, "BLOCK=s.block", {item(4)}},
    {"upsample_2x2", reindex, "UPSAMPLE=2", {item(8, 2)}},
    {"upsample3d_2x2x2", reindex, "UPSAMPLE_VOLUME=2", {TarnClLaunchRecord{8, 2, 2, 1, 1}}},
    {"constexpand_axis_c", reindex, "EXPAND", {item(4)}},
    {"gather", reindex, "GATHER", {item(1)}},
    // normalisation/
    {"softmax_axis_c", softmax, "AXIS=C", {item(4)}},
    {"softmax_axis_h", softmax, "AXIS=H", {item(4)}},
    {"softmax_axis_w", softmax, "AXIS=W", {item(1)}},
    {"softmax_axis_w_reduce", softmax, "AXIS=W IN_GROUPS", {item(1)}},
    {"instance_norm_step0", statistics, "", {item(1)}},
    {"instance_norm_step1", norms, "", {item(4)}},
    {"layer_norm_w_step0", statistics, "OF_ROWS", {item(1)}},
    {"layer_norm_w_step1", norms, "OF_ROWS", {item(4)}},
    {"mad_in", norms, "TIMES_PLUS", {item(4)}},
    {"reduce_mean_axis_c", reduction, "SIGN=0", {item(4)}},
    {"reduce_max_axis_c", reduction, "SIGN=1", {item(4)}},
    {"reduce_min_axis_c", reduction, "SIGN=-1", {item(4)}},
    {"normalizenn_axis_c", lp_normalize, "", {item(4)}},
    {"max_select", max_mask, "", {item(4)}},
    {"max_select_norm_step0", max_sum_norm, "BY_LARGEST", {item(4)}},
    {"max_select_norm_step1", max_sum_norm, "", {item(4)}},
    {"argmax_axis_c", argmax, "SIGN=1", {item(4)}},
    {"argmin_axis_c", argmax, "SIGN=-1", {item(4)}},
    {"argmax_axis_dhw", argmax, "SIGN=1 OF_PLACES", {item(1)}},
    {"argmin_axis_dhw", argmax, "SIGN=-1 OF_PLACES", {item(1)}},
    {"topk", top_k, "", {item(1)}},
    // matrix/
    {"inner_product_axis_chw", inner_product, "OVER_ITEM", {item(1)}},
    {"inner_product_axis_c", inner_product, "OVER_CHANNELS", {item(4)}},
    {"inner_product_axis_w", inner_product, "", {item(1)}},
    {"matmul_axis_w", matmul, "", {item(4, 4)}},
    {"inverse", inverse, "", {item(1)}},
    {"lstm_step0", lstm, "STEP=0", {item(1)}},
    {"lstm_step1", lstm, "STEP=1", {item(1)}},
    {"lstm_step2", lstm, "STEP=2", {item(1)}},
    // detection/
    {"priorbox", prior_box, "", {item(1)}},
};

// Empty text gives no pieces, so a row with "" for its defines adds none. A separator at the end
// adds no empty piece, but one at the start or two in a row do.
std::vector<std::string> split(const std::string& text, char between) {
    std::vector<std::string> pieces;
    std::istringstream all(text);
    for (std::string piece; std::getline(all, piece, between);) pieces.push_back(piece);
    return pieces;
}

// With an empty value the name is still defined, as nothing, which is enough for #ifdef: VOLUME
// and OF_ROWS work this way.
std::string define(const std::string& name, const std::string& value) {
    return "#define " + name + ' ' + value + '\n';
}

// Of a piece such as "k3x5". Three numbers begin with D; four are pads.
std::string window_defines(const std::string& piece) {
    constexpr std::string_view letters = "ksdp";
    // kinds follows the order of letters, as the position of the letter found there is used as the
    // index.
    constexpr const char *kinds[] = {"KERNEL_", "STRIDE_", "DILATION_", "PAD_"}, *axes[] = {"D", "H", "W"},
                         *sides[] = {"LEFT", "RIGHT", "TOP", "BOTTOM"}, *corner[] = {"TOP", "LEFT"};
    const size_t kind = letters.find(piece[0]);
    // Ordinary words of a name may begin with the same letters. In "softmax", "step0" or "pooling"
    // the second character is neither a digit nor an x, so they define nothing.
    if (kind == letters.npos || piece.size() < 2 || piece.find_first_not_of("0123456789x", 1) != piece.npos) return "";
    const std::vector<std::string> numbers = split(piece.substr(1), 'x');
    // Counts back from the end, so that fewer numbers drop the leading axes: two give H and W,
    // three give D, H and W. The minimum keeps the pointer inside the array when there are four
    // pads.
    const char* const* names = std::end(axes) - std::min(numbers.size(), std::size(axes));
    // Pads come in fours or twos. p0x1x0x1 sets PAD_LEFT 0, PAD_RIGHT 1, PAD_TOP 0 and PAD_BOTTOM
    // 1, while p1x1 sets PAD_TOP and PAD_LEFT to 1.
    if (piece[0] == 'p') names = numbers.size() == 4 ? sides : corner;
    std::string text;
    for (size_t i = 0; i < numbers.size(); ++i) text += define(kinds[kind] + std::string(names[i]), numbers[i]);
    return text;
}

// Expects a variant below the size of launch_records, which tarn_cl_source has checked.
std::string compose(const Row& row, uint32_t variant) {
    // The variant is part of the entry name, so variant 2 is called encrypted_kernel_name_2.
    std::string text = define("ENTRY", "encrypted_kernel_name_" + std::to_string(variant));
    // The letters must stand in the order of the record's numbers, which is also the order that
    // item fills: width, height, depth, channels, items of the batch.
    for (size_t axis = 0; const int32_t elements : row.launch_records[variant])
        text += define(std::string("ITEM_") + "WHDCN"[axis++], std::to_string(elements));
    // Each piece of the name is tried, and those that describe no window add an empty string.
    for (const std::string& piece : split(row.name, '_')) text += window_defines(piece);
    for (const std::string& each : split(row.defines, ' ')) {
        const std::vector<std::string> sides = split(each, '=');
        // "SIGN=-1" becomes a define with the value -1, and "VOLUME" one without a value.
        text += define(sides[0], sides.size() > 1 ? sides[1] : "");
    }
    // The preprocessor reads from top to bottom, so the defines have to come before the texts that
    // test them, and the shared part before the source that builds on it.
    return text + common + row.source.shared + row.source.text;
}
}

// The names come in table order, once for each row however many variants it has.
std::vector<std::string> cl_kernel_names() {
    std::vector<std::string> names;
    for (const Row& row : rows) names.push_back(row.name);
    return names;
}
}

// Returns false for an unknown name or a variant that the row lacks, and then leaves source
// untouched. Asking for variants 0, 1, 2 and so on until it fails gives their count:
// conv_k3x3_s1x1_d1x1 has three, topk one. The name must not be null.
bool tarn_cl_source(const char* name, uint32_t variant, TarnClSource* source) {
    const auto row = std::ranges::find(ops::rows, std::string_view(name), &ops::Row::name);
    // The variant is compared with the array size before it is used as an index; unused entries
    // within the array are caught below.
    if (row == std::end(ops::rows) || variant >= row->launch_records.size()) return false;
    const TarnClLaunchRecord& record = row->launch_records[variant];
    if (!record[0]) return false;
    // Without a source to fill, the call only tells whether the kernel exists and skips composing
    // its text.
    if (source) *source = {ops::compose(*row, variant), record};
    return true;
}
