/*
 * Runs 3-D convolution layers and compares them with a plain sum, with answers worked out by hand,
 * or with the status that bad input must give. Apart from the test that builds its own net, the
 * tests get an ExactLayer from volume(), which goes through the builder, and some then overwrite
 * the layer's fields or stored weights in place before running it. A layout accepts only some
 * windows, strides and groups, so the rows of the tables name the layouts they run with.
 */
#include "common/check.h"
#include "exact_layer.h"
#include "ops/convolution/conv3d_cpu.h"
#include "ops/convolution/conv3d_pad.h"
#include "plain_volume.h"

namespace {
using enum Conv3dLayout;
constexpr ExactType floats = {DataType::f32}, bytes = {DataType::u8};

// The fourth argument is the number of weights per output: 8 inputs in 2 groups under a 2x2x2
// window give 8 / 2 * 8 = 32. The lambda holds o by reference, so it may run only while the
// caller's options live.
ExactLayer volume(ExactType type, Shape in, int outputs, const Conv3dOptions& o) {
    return {type, in, outputs, in.c / o.groups * o.kernel.d * o.kernel.h * o.kernel.w,
            [&](NetBuilder& b, Tensor x, Floats weights, Floats bias) { return conv3d(b, x, o, weights, bias); }};
}

TEST(Conv3d, EveryLayoutAgreesWithThePlainSum) {
    struct Row {
        const char* what;
        Shape in;                             // N, C, H, W, D
        int outputs;
        Conv3dOptions options;
        std::vector<Conv3dLayout> layouts;
    };
    const std::vector all = {plain, blocks, winograd, matrix}, packed = {blocks, matrix};
    const std::vector<float> slopes = {2, -1, 0.25f, 0, 3, 0.5f};
    const auto padded = [](BorderMode border, Extent3d begin, Extent3d end) {
        return Conv3dOptions{.kernel = 3, .pad_begin = begin, .pad_end = end, .border = border, .border_value = 2};
    };
    // Extents run depth, height, width, unlike the shapes. In "everything differs" the depth of 8
    // grows by 1 + 4 to 13, two taps at dilation 2 span 3, and stride 3 gives (13 - 3) / 3 + 1 = 4
    // slices. In "reflections that fold" a pad of 3 lies before a depth of 2, which has one sample
    // to mirror, so the reflection has to turn back.
    const Row rows[] = {
        {"no pads", {2, 3, 6, 15, 5}, 5, {.kernel = 3}, all},
        {"one column", {1, 2, 3, 1, 4}, 6, padded(BorderMode::constant, 1, 1), all},
        {"one slice", {1, 5, 4, 5, 1}, 5, padded(BorderMode::constant, 1, 1), all},
        {"whole vectors of tiles", {1, 2, 4, 48, 6}, 4, padded(BorderMode::constant, 1, 1), all},
        {"several regions", {1, 24, 21, 45, 3}, 1, padded(BorderMode::constant, 1, 1), {blocks, winograd}},
        {"reflections that fold", {1, 2, 3, 5, 2}, 6, padded(BorderMode::reflect, {3, 1, 2}, {0, 4, 6}), all},
        {"symmetric", {1, 2, 4, 13, 3}, 3, padded(BorderMode::symmetric, {2, 0, 1}, {4, 2, 3}), all},
        {"replicate", {1, 1, 4, 13, 3}, 1, padded(BorderMode::replicate, 2, 2), all},
        {"slopes", {1, 2, 4, 7, 5}, 6, {.kernel = 3, .act = Act::prelu, .slopes = slopes}, all},
        {"ReLU6", {1, 2, 4, 7, 5}, 6, {.kernel = 3, .act = Act::relu6}, all},
        {"stride 2", {1, 3, 7, 26, 6}, 5, {.kernel = 3, .stride = 2, .pad_begin = 1}, packed},
        {"stride 2 in the plane", {1, 3, 7, 11, 4}, 5, {.kernel = 3, .stride = {1, 2, 2}}, {plain, blocks, matrix}},
        {"one sample", {2, 7, 3, 13, 2}, 6, {}, packed},
        {"along the depth alone", {1, 3, 3, 5, 4}, 6, {.kernel = {3, 1, 1}, .pad_begin = {1, 0, 0}}, packed},
        {"everything differs", {2, 3, 9, 17, 8}, 5,
         {.kernel = {2, 3, 4}, .stride = {3, 1, 2}, .dilation = {2, 3, 1}, .pad_begin = {1, 2, 3},
          .pad_end = {4, 0, 5}}, packed},
        {"groups of 3", {2, 8, 4, 5, 3}, 6, {.kernel = 2, .pad_end = 1, .groups = 2}, {blocks}},
        {"groups with slopes", {1, 6, 4, 5, 3}, 6, {.groups = 2, .act = Act::prelu, .slopes = slopes}, {blocks}},
        {"depthwise", {2, 6, 4, 5, 3}, 6, {.kernel = 3, .pad_begin = 1, .pad_end = 1, .groups = 6}, {blocks}},
        {"depthwise and wide", {1, 5, 6, 41, 4}, 5, {.kernel = 3, .pad_begin = 1, .groups = 5}, {blocks}},
    };
    for (const Row& row : rows)
        for (const ExactType t : {floats, bytes, full_bytes})
            for (const Conv3dLayout layout : row.layouts) {
                Conv3dOptions o = row.options;
                o.layout = layout;
                // Rows with an activation run for floats alone. The plain layout with a stride
                // runs for bytes alone, which concerns only "stride 2 in the plane".
                if (t.type == DataType::u8 ? o.act != Act::none : layout == plain && o.stride != 1) continue;
                ExactLayer l = volume(t, row.in, row.outputs, o);
                EXPECT_EQ(l.run(), l.stored(plain_conv3d(l.x, l.out, o, l.weights, l.bias)))
                    << row.what << ", " << t << ", layout " << int(layout);
            }
}

TEST(Conv3d, ManyChannelsOfFloatsGoThroughWinogradAndStayClose) {
    const Conv3dOptions o = {.kernel = 3, .pad_begin = 1, .pad_end = 1};
    Plain x({1, 16, 5, 9, 4});
    x.data = fractions(x.data.size(), 1);
    const std::vector<float> weights = fractions(17 * 16 * 27, 2);
    NetBuilder b;
    const Tensor y = conv3d(b, b.input(x.shape), o, weights);
    b.output(y);
    OpenNet open(b.finish(Backend::cpu));
    EXPECT_EQ(CpuConv3dLayer(open.net, entries(open.net, open.net->layers).back()).layout, winograd);
    const std::vector<float> got = open.run({x.data}), truth = plain_conv3d(x, b.shape(y), o, weights, {}).data;
    // Winograd mixes the outputs of a tile while it sums, so a small output carries rounding
    // errors of larger ones; hence the tolerance follows the largest true value.
    for (size_t i = 0; i < truth.size(); ++i) ASSERT_NEAR(got[i], truth[i], 1e-5 * std::ranges::max(truth));
}

// As the expected columns show, mode 0 fills with the pad value, 1 repeats the edge, 2 mirrors
// without repeating the edge and 3 mirrors with it.
TEST(Conv3d, PadModesCountAsStoredModelsDo) {
    const std::vector<float> padded[] = {
        {1.5, 1.5, 1, 2, 3, 1.5, 1.5}, {1, 1, 1, 2, 3, 3, 3}, {3, 2, 1, 2, 3, 2, 1}, {2, 1, 1, 2, 3, 3, 2}};
    for (uint32_t mode = 0; mode < 4; ++mode) {
        // A single weight of 1 without bias copies its input, so the output is the padded column
        // itself, 2 + 3 + 2 = 7 samples. The mode is written into the built layer, which tests the
        // stored number and not the builder's translation.
        ExactLayer l = volume(floats, {1, 1, 1, 1, 3}, 1, {.pad_begin = {2, 0, 0}, .pad_end = {2, 0, 0}});
        Conv3dLayer& layer = l.layer<Conv3dLayer>();
        layer.pad_mode = mode, layer.pad_value = 1.5, layer.bias_term = 0;
        l.x.data = {1, 2, 3}, *l.stored_weights<float>() = 1;
        EXPECT_EQ(l.run(), padded[mode]);

        std::vector<float> room(7 * 4), column;
        const auto view = tarn_conv3d_pad_fp32({l.x.data.data(), 1, 3, 1, 1, 1, mode, 2, 2, 0, 0, 0, 0, 0, 0, 0, 1.5,
                                                room.data()});
        for (int z = 0; z < view.depth; ++z) column.push_back(view.data[z * view.row_pitch]);
        EXPECT_EQ(column, padded[mode]);
    }
    // The room starts as 9, so the comparison also shows what is left alone: the view tells of 5
    // columns, but only the border byte 7 and the samples 1 and 2 are written.
    const uint8_t two[] = {1, 2};
    std::vector<uint8_t> room(2 * 8, 9);
    EXPECT_EQ(tarn_conv3d_pad_int8({two, 1, 1, 1, 2, 2, 0, 0, 0, 1, 0, 0, 0, 0, 2, 1, 7, room.data()}).width, 5);
    EXPECT_EQ(room, std::vector<uint8_t>({7, 1, 2, 9, 9, 9, 9, 9, 9, 9, 9, 9, 9, 9, 9, 9}));
}

// Output channel 4 takes input channel 1, one slice, two rows and no column into the window. Fillers are 0xff.
template <class Weight> void expect_hand_made(ExactType type, Conv3dLayout layout, float zero, float one) {
    constexpr int inputs = 2, tap = 1 * 9 + 2 * 3 + 0;
    constexpr float transformed[3][4] = {{1, 0.5, 0.5, 0}, {0, 0.5, -0.5, 0}, {0, 0.5, 0.5, 1}};
    ExactLayer l = volume(type, {1, inputs, 5, 6, 4}, 5, {.kernel = 3, .layout = layout});
    l.layer<Conv3dLayer>().bias_term = 0;
    Weight* const w = l.stored_weights<Weight>();
    // Outputs lie in blocks of 4, so 5 outputs take 8 lanes. Winograd stores position by position,
    // with 2 * 4 = 8 numbers per block; the others keep all 2 * 27 taps of a block together, 216
    // numbers.
    const int of_block = inputs * (layout == winograd ? 4 : 4 * 27), all = 8 * inputs * (layout == winograd ? 64 : 27);
    std::memset(w, 0xff, size_t(all) * sizeof(Weight));
    // Block 0 and lane 0 of block 1 hold real weights and become zero. Lanes 1 to 3 of block 1
    // belong to no output and keep their 0xff, which is a NaN in floats.
    for (int i = 0; i < all; ++i)
        if (i / of_block % 2 == 0 || i % 4 == 0) w[i] = Weight(zero);
    // Block 1, input 1, tap 15, lane 0: 216 + (27 + 15) * 4 = 384.
    if (layout != winograd) w[of_block + (27 + tap) * 4] = Weight(one);
    // Position 21 has index 1 on each axis, so its factor is 0.5 * 0.5 * 0.5 = 1/8, stored at (43
    // * 2 + 1) * 4 = 348. Bytes pass 8 as one to keep even this a whole number.
    for (int p = 0; p < 64 && layout == winograd; ++p)
        w[((p * 2 + 1) * inputs + 1) * 4] =
            Weight(one * transformed[1][p / 16] * transformed[2][p / 4 % 4] * transformed[0][p % 4]);

    const float left_in = l.bytes && layout != winograd ? l.in_zero : 0;      // only Winograd subtracts the zero point
    const Plain truth = Plain(l.out).fill(
        [&](int, int c, int y, int x, int z) { return c == 4 ? l.x(0, 1, y + 2, x, z + 1) + left_in : 0; });
    EXPECT_EQ(l.run(), l.stored(truth)) << type << ", layout " << int(layout);
}

TEST(Conv3d, WeightsLieWhereStoredModelsHaveThem) {
    for (const Conv3dLayout layout : {blocks, winograd, matrix}) expect_hand_made<float>(floats, layout, 0, 1);
    for (const Conv3dLayout layout : {blocks, matrix})
        expect_hand_made<uint8_t>(bytes, layout, ExactLayer::weight_zero, ExactLayer::weight_zero + 1);
    expect_hand_made<int16_t>(bytes, winograd, 0, 8);
}

TEST(Conv3d, WinogradOfBytesRoundsItsEighthsDown) {
    ExactLayer l = volume(bytes, {1, 1, 3, 3, 3}, 4, {.kernel = 3, .layout = winograd});
    l.layer<Conv3dLayer>().bias_term = 0;
    std::ranges::fill(l.x.data, 0);
    l.x.data[0] = 1;                                          // which reaches position 0 alone
    // These are position 0 of outputs 0 to 3, in eighths: 7/8 gives 0, 8/8 gives 1, -1/8 gives -1
    // and -9/8 gives -2.
    std::ranges::copy(std::array<int16_t, 4>{7, 8, -1, -9}, l.stored_weights<int16_t>());
    EXPECT_EQ(l.run(), (std::vector<float>{l.out_zero, l.out_zero + 1, l.out_zero - 1, l.out_zero - 2}));
}

TEST(Conv3d, TheBuilderRefusesWhatNoKernelWouldDo) {
    const auto status = [](const Conv3dOptions& o) {
        return guarded([&] { return volume(bytes, {1, 2, 5, 5, 5}, 2, o), 0; });
    };
    EXPECT_EQ(status({.kernel = 3, .act = Act::relu}), tarn_unsupported);
    EXPECT_EQ(status({.kernel = 3, .stride = 2, .layout = winograd}), tarn_bad_argument);
    EXPECT_EQ(status({.kernel = 2, .layout = plain}), tarn_bad_argument);
    EXPECT_EQ(status({.groups = 2, .layout = matrix}), tarn_bad_argument);
}

TEST(Conv3d, RefusesWhatItWouldGetWrong) {
    using L = Conv3dLayer;
    struct Row {
        const char* what;
        Conv3dLayout layout;
        int status;
        void (*damage)(ExactLayer&, L&);
    };
    // With dilation 3 the depth window spans 7, but only 3 + 1 padded slices exist. The padded
    // copy for blocks takes 2 channels of 4 slices, 5 rows and 8 columns (6 rounded up), so 320
    // elements suffice and 64 bytes don't.
    const Row rows[] = {
        {"halves", blocks, 101, [](ExactLayer& e, L&) { input(e.net(), e.offset()).type = DataType::f16; }},
        {"another N", blocks, 2, [](ExactLayer& e, L&) { output(e.net(), e.offset()).dims[dim_n] = 2; }},
        {"no data", blocks, 2, [](ExactLayer& e, L&) { input(e.net(), e.offset()).host = nullptr; }},
        {"no groups", blocks, 2, [](ExactLayer&, L& l) { l.group = 0; }},
        {"groups that don't divide", blocks, 2, [](ExactLayer&, L& l) { l.group = 3; }},
        {"groups", plain, 2, [](ExactLayer&, L& l) { l.group = 2; }},
        {"groups", winograd, 2, [](ExactLayer&, L& l) { l.group = 2; }},
        {"groups", matrix, 2, [](ExactLayer&, L& l) { l.group = 2; }},
        {"another stride", plain, 2, [](ExactLayer&, L& l) { l.stride_d = 2; }},
        {"another stride", winograd, 2, [](ExactLayer&, L& l) { l.stride_w = 2; }},
        {"another window", winograd, 2, [](ExactLayer&, L& l) { l.kernel_d = 2; }},
        {"another dilation", winograd, 2, [](ExactLayer&, L& l) { l.dilation_h = 2; }},
        {"pad mode 4", blocks, 2, [](ExactLayer&, L& l) { l.pad_mode = 4; }},
        {"a negative pad", blocks, 2, [](ExactLayer&, L& l) { l.pad_d_end = -1; }},
        {"no window", blocks, 2, [](ExactLayer&, L& l) { l.kernel_d = 0; }},
        {"a window beyond the input", blocks, 2, [](ExactLayer&, L& l) { l.dilation_d = 3; }},
        {"layout 33", blocks, 7, [](ExactLayer& e, L&) { e.weight_tensor().layout = TarnLayout(33); }},
        {"weights that end too soon", winograd, 2, [](ExactLayer& e, L&) { e.net()->weights_size -= 512; }},
        {"no room for a padded copy", blocks, 2,
         [](ExactLayer& e, L&) { e.state<TarnConv3dState>().scratch_size = 64; }},
        {"room for that alone", blocks, 0,
         [](ExactLayer& e, L&) { e.state<TarnConv3dState>().scratch_size = 2 * 4 * 5 * 8 * (e.bytes ? 1 : 4); }},
        {"no copy is asked for", matrix, 0, [](ExactLayer& e, L&) { e.state<TarnConv3dState>().scratch_size = 0; }},
        {"an unknown activation", blocks, 0, [](ExactLayer&, L& l) { l.activation = 9; }},
    };
    for (const Row& row : rows)
        for (const ExactType type : {floats, bytes}) {
            // Damage lasts, so each row and type gets a new layer, which first runs undamaged to
            // record the output that rows with status 0 must reproduce.
            ExactLayer l = volume(type, {1, 2, 4, 5, 3}, 2, {.kernel = 3, .pad_begin = 1, .layout = row.layout});
            const std::vector<float> sound = l.run();
            row.damage(l, l.layer<L>());
            EXPECT_EQ(tarn_conv3d_run(l.net(), l.layer<L>().head.state, l.offset()), row.status) << row.what;
            if (row.status) continue;
            EXPECT_EQ(l.run(), sound) << row.what;
        }
    ExactLayer l = volume(bytes, {1, 2, 4, 5, 1}, 2, {});
    const std::vector<float> sound = l.run();
    l.layer<L>().stride_d = l.layer<L>().dilation_d = 0;      // one output and one tap need neither
    EXPECT_EQ(l.run(), sound);
    // A shift of 64 is as wide as a 64-bit product, where C++ defines no result.
    l.layer<L>().int8_shift = 64;
    EXPECT_EQ(l.status(), tarn_bad_argument);
}
}
