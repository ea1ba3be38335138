// The names that records may ask for. A stored model leans on each: none may go, or change.
#include <gtest/gtest.h>

#include <iterator>
#include <set>
#include <sstream>

#include "ops/opencl_kernels.h"

namespace {
// Names are separated by white space, and neither their order nor the line breaks count. Matching
// is by the whole name: deconv_k4x4_s2x2_d1x1 and the same with _p1x1x1x1 are two kernels, and one
// can't stand in for the other. The test below counts this list, so a new kernel goes into the
// second list and leaves this one as it is.
constexpr const char* vocabulary = R"(
    argmax_axis_c argmax_axis_dhw argmin_axis_c argmin_axis_dhw clamp compare concat_axis_w concat_common
    constexpand_axis_c conv3d_k1x1x1_s2x2x2_d1x1x1 conv3d_k3x3x3_s1x1x1_d1x1x1 conv3d_k3x3x3_s1x1x1_d2x2x2
    conv3d_k3x3x3_s2x2x2_d1x1x1 conv_k16x16_s16x16_d1x1 conv_k1x1_s1x1_d1x1 conv_k1x1_s2x2_d1x1 conv_k1x3_s1x1_d1x1
    conv_k1x5_s1x1_d1x1 conv_k1x7_s1x1_d1x1 conv_k2x2_s1x1_d1x1 conv_k2x2_s2x2_d1x1 conv_k32x32_s32x32_d1x1
    conv_k3x1_s1x1_d1x1 conv_k3x3_s1x1_d16x16 conv_k3x3_s1x1_d1x1 conv_k3x3_s1x1_d2x2 conv_k3x3_s1x1_d4x4
    conv_k3x3_s1x1_d8x8 conv_k3x3_s2x2_d1x1 conv_k3x3_s3x3_d1x1 conv_k4x4_s1x1_d1x1 conv_k4x4_s2x2_d1x1
    conv_k4x4_s4x1_d1x1 conv_k4x4_s4x4_d1x1 conv_k5x1_s1x1_d1x1 conv_k5x5_s1x1_d1x1 conv_k5x5_s2x2_d1x1
    conv_k5x5_s3x3_d1x1 conv_k7x1_s1x1_d1x1 conv_k7x7_s1x1_d1x1 conv_k7x7_s2x2_d1x1 conv_k7x7_s3x3_d1x1
    conv_k9x9_s1x1_d1x1 cost_volume deconv_k16x16_s8x8_d1x1 deconv_k2x2_s2x2_d1x1 deconv_k3x3_s2x2_d1x1
    deconv_k3x3_s2x2_d1x1_p1x1 deconv_k3x3_s3x3_d1x1 deconv_k4x4_s2x2_d1x1 deconv_k4x4_s2x2_d1x1_p1x1x1x1
    deconv_k4x4_s4x4_d1x1 deconv_k8x8_s4x4_d1x1 deconv_k8x8_s8x8_d1x1 depth2space depth2space_common
    depthwise_conv_k3x3_s1x1_d1x1_p1x1x1x1 depthwise_conv_k3x3_s2x2_d1x1_p0x1x0x1
    depthwise_conv_k5x5_s1x1_d1x1_p2x2x2x2 depthwise_conv_k5x5_s2x2_d1x1_p1x2x1x2 depthwise_full_conv dt2uchar
    dt2ushort eltwise_matrix_matrix eltwise_matrix_scalar eltwise_matrix_vector elu equal_select float2half gather
    gelu gelu_tanh global_pooling_ave global_pooling_ave_axis_w global_pooling_max global_pooling_max_axis_w gman
    grid_sample_4d grid_sample_5d group_conv_k1x1_s1x1_d1x1 group_conv_k1x1_s1x4_d1x1 group_conv_k2x2_s2x2_d1x1
    group_conv_k3x3_s1x1_d1x1 group_conv_k3x3_s1x1_d2x2 group_conv_k3x3_s1x1_d4x4 group_conv_k3x3_s1x1_d8x8
    group_conv_k3x3_s2x2_d1x1 group_conv_k3x3_s3x3_d1x1 group_conv_k4x4_s2x2_d1x1 group_conv_k5x5_s1x1_d1x1
    group_conv_k5x5_s2x2_d1x1 group_conv_k7x7_s1x1_d1x1 group_conv_k7x7_s2x2_d1x1 group_conv_k9x9_s1x1_d1x1
    group_deconv_k16x16_s8x8_d1x1 group_deconv_k1x1_s2x2_d1x1 group_deconv_k2x2_s2x2_d1x1 group_deconv_k3x3_s2x2_d1x1
    group_deconv_k3x3_s3x3_d1x1 group_deconv_k4x4_s2x2_d1x1 group_deconv_k4x4_s4x4_d1x1 group_deconv_k8x8_s4x4_d1x1
    half2float hardsigmoid hardswish inner_product_axis_c inner_product_axis_chw inner_product_axis_w input
    instance_norm_step0 instance_norm_step1 inverse layer_norm_w_step0 layer_norm_w_step1 lstm_step0 lstm_step1
    lstm_step2 mad_in math_function matmul_axis_w max_select max_select_norm_step0 max_select_norm_step1 nchw_to_oihw
    normalizenn_axis_c nv21_to_rgb output padding3d_constant padding3d_reflect padding_constant padding_reflect
    padding_remove padding_replicate permute pooling_ave_k2x2_s2x2 pooling_ave_k3x3_s1x1 pooling_ave_k3x3_s2x2
    pooling_ave_k3x3_s3x3 pooling_ave_k4x4_s1x1 pooling_ave_k4x8_s4x8 pooling_ave_k5x1_s1x1 pooling_ave_k7x7_s1x1
    pooling_k1x1_s2x2 pooling_k1x1_s4x4 pooling_max_k13x13_s1x1 pooling_max_k2x2_s1x1 pooling_max_k2x2_s2x1
    pooling_max_k2x2_s2x2 pooling_max_k3x3_s1x1 pooling_max_k3x3_s2x2 pooling_max_k3x3_s3x3 pooling_max_k5x5_s1x1
    pooling_max_k7x7_s3x3 pooling_max_k9x9_s1x1 priorbox reduce_max_axis_c reduce_mean_axis_c reduce_min_axis_c relu
    reshape_chw reshape_hwc resize_bilinear resize_bilinear_3d resize_nearest rgb_to_nv21 scale shuffle_channel
    shuffle_channel_concat sigmoid slice_axis_w slice_common softmax_axis_c softmax_axis_h softmax_axis_w
    softmax_axis_w_reduce softplus space2depth space2depth_common strided_slice tanh tile_axis_c tile_axis_hw
    tile_common topk transpose_axis_c transpose_axis_hw uchar2dt upsample3d_2x2x2 upsample_2x2 ushort2dt
    winograd_4x4_3x3_step0 winograd_4x4_3x3_step1 winograd_4x4_3x3_step2 winograd_4x4_3x3_step3
)";

// Of records, or modes of them, that the vocabulary has no kernel for.
constexpr const char* further_names = R"(
    bilateral_slice_apply padding_symmetric padding3d_replicate padding3d_symmetric pooling3d_ave_k2x2x2_s2x2x2
    pooling3d_ave_k3x3x3_s1x1x1 pooling3d_ave_k3x3x3_s2x2x2 pooling3d_k1x1x1_s2x2x2 pooling3d_max_k2x2x2_s2x2x2
    pooling3d_max_k3x3x3_s1x1x1 pooling3d_max_k3x3x3_s2x2x2 winograd3d_4x4_3x3_step0 winograd3d_4x4_3x3_step1
    winograd3d_4x4_3x3_step2 winograd3d_4x4_3x3_step3
)";

// Reads word by word up to the end of the text, which the empty second iterator stands for. A
// multiset keeps repeated words, so a name entered twice by mistake raises the count instead of
// vanishing.
std::multiset<std::string> words_of(const char* text) {
    std::istringstream words(text);
    return {std::istream_iterator<std::string>(words), {}};
}
}

// Crosses each name of the table off the expected ones; what is left over on either side is an
// error. If relu were renamed, relu would remain in missing and its new name would turn up in
// unknown, so both checks would fail.
TEST(OpenClKernels, HaveTheNamesThatModelsLeanOn) {
    std::multiset<std::string> missing = words_of(vocabulary), unknown;
    // Without this count, a kernel could be dropped together with its word in the list and nothing
    // would notice. It has to come before the merge, which adds the further names.
    ASSERT_EQ(missing.size(), 194u);
    // From here on, missing holds both lists: 194 and 15 names, 209 in all, and the table must
    // have exactly these. Merging into a multiset leaves no name behind, even one that is there
    // already.
    missing.merge(words_of(further_names));
    // Erasing by name removes all equal entries and returns how many there were. The first time a
    // name comes up it is crossed off; the second time nothing is left to erase, the count is 0
    // and the name lands in unknown.
    for (const std::string& name : ops::cl_kernel_names())
        if (!missing.erase(name)) unknown.insert(name);        // or in the table twice
    // Not an assertion that stops the test, so one run reports lost names and new ones together.
    EXPECT_EQ(missing, std::multiset<std::string>{});
    EXPECT_EQ(unknown, std::multiset<std::string>{}) << "a new name belongs into further_names";
}
