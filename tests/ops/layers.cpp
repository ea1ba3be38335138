// What the options of single layers come to, and what layers refuse.
#include <cstring>

#include "common/check.h"
#include "open_net.h"
#include "ops/elements/elements.h"
#include "ops/movement/movement.h"
#include "ops/normalisation/normalisation.h"
#include "ops/operators.h"
#include "plain.h"

TEST(Layers, PadsMayBeLeftToTheLayer) {
    const std::vector<float> w = whole_numbers(2 * 2 * 9, 1), x = whole_numbers(2 * 6 * 7, 2);
    // Both calls share input and weights, so two ways to state the same pads must give equal
    // numbers. Pads go top, left, bottom, right: the convolution's 6 rows need (3 - 1) * 2 + 3 - 6
    // = 1, which goes to the bottom, and its 7 columns need 2, one on each side.
    const auto run = [&](const ConvOptions& first, const PoolOptions& second, const DeconvOptions& third) {
        NetBuilder b;
        const auto y = deconv(b, pool(b, conv(b, b.input({1, 2, 6, 7}), first, w), second), third, w);
        EXPECT_EQ(b.shape(y), (Shape{1, 2, 4, 4}));
        b.output(y);
        return OpenNet(b.finish(Backend::cpu)).run({x});
    };
    // An odd pad goes to the end: 6 rows and 7 columns become 3 and 4, then 2 and 2, and 4 and 4 again.
    EXPECT_EQ(run({.kernel = 3, .stride = 2, .pad = 9, .pad_mode = PadMode::same},
                  {.kind = PoolKind::average, .window = 2, .stride = 2, .pad_mode = PadMode::same},
                  {.kernel = 3, .stride = 2, .pad_mode = PadMode::same}),
              run({.kernel = 3, .stride = 2, .pad = {0, 1, 1, 1}},
                  {.kind = PoolKind::average, .window = 2, .stride = 2, .pad = {0, 0, 1, 0}},
                  {.kernel = 3, .stride = 2, .pad = {0, 0, 1, 1}}));
    // The pad of 9 has no effect in this mode, as it had none with same: 6 - 3 + 1 = 4 rows and 7
    // - 3 + 1 = 5 columns.
    NetBuilder b;
    EXPECT_EQ(b.shape(conv(b, b.input({1, 2, 6, 7}), {.kernel = 3, .pad = 9, .pad_mode = PadMode::valid}, w)),
              (Shape{1, 2, 4, 5}));
}

TEST(Layers, PoolingRoundsAsTold) {
    struct Rounding {
        int size;
        PoolOptions options;
        int outputs;
    };
    // With its pads an input of 5 is 7 long, and (7 - 2) / 2 = 2.5 leaves 3 windows, or 4 when
    // rounded up. The fourth would begin at 6, counted from the pad, where the input has ended, so
    // up_inside drops it. In the last row (9 - 3) / 2 = 3 comes out even, and there are 4 windows
    // without any rounding.
    const Rounding roundings[] = {
        {7, {.window = 2, .stride = 2}, 3},
        {7, {.window = 2, .stride = 2, .rounding = PoolRounding::up}, 4},
        {5, {.window = 2, .stride = 2, .pad = 1, .rounding = PoolRounding::up}, 4},
        {5, {.window = 2, .stride = 2, .pad = 1, .rounding = PoolRounding::up_inside}, 3},   // none begins in the pad
        {7, {.window = 3, .stride = 2, .pad = 1, .rounding = PoolRounding::up_inside}, 4},
    };
    for (const Rounding& r : roundings) {
        NetBuilder b;
        EXPECT_EQ(b.shape(pool(b, b.input({1, 1, r.size, r.size}), r.options)), (Shape{1, 1, r.outputs, r.outputs}))
            << &r - roundings;
    }
}

TEST(Layers, ResizeTakesItsSizeFromARatioOrATensor) {
    NetBuilder b;
    const auto x = b.input({1, 2, 6, 7}), other = b.input({1, 2, 9, 5});
    // The ratios are written straight into the layer's record. They begin at byte 49, which isn't
    // aligned for a float, hence memcpy.
    const auto resize = [&](const std::vector<Tensor>& inputs) {
        return b.shape(b.add_layer(op_resize_bilinear, {inputs}, [](void* layer) {
            const float input_over_output[] = {0.5f, 0.7f};
            std::memcpy(static_cast<std::byte*>(layer) + 49, input_over_output, sizeof input_over_output);
        })[0]);
    };
    // The ratio is input over output: 6 / 0.5 = 12 rows and 7 / 0.7 = 10 columns.
    EXPECT_EQ(resize({x}), (Shape{1, 2, 12, 10}));
    // With a second tensor its plane decides, though the ratios are still set.
    EXPECT_EQ(resize({x, other}), (Shape{1, 2, 9, 5}));
}

TEST(Layers, WeightsMayComeFromTheNet) {
    NetBuilder b;
    Plain x({1, 4, 7, 9});
    x.data = whole_numbers(x.data.size(), 1);
    // One set of weights serves both layers: 2 groups, each of 2 inputs and 3 outputs, with 9 taps
    // for each pair.
    const std::vector<float> w = whole_numbers(6 * 2 * 9, 2), bias = whole_numbers(6, 3), slopes = {2, 2, 2, 2, 2, 2};
    const ConvOptions gather = {.kernel = 3, .pad = 1, .groups = 2, .act = Act::prelu, .slopes = slopes};
    const DeconvOptions spread = {.kernel = 3, .stride = 2, .groups = 2, .act = Act::prelu, .slopes = slopes};
    // A deconvolution wants the same weights sorted by group, input, output.
    std::vector<float> by_input;
    // In w the window of a group, output and input is number (group * 3 + output) * 2 + input. So
    // the second window here, for output 1 of input 0, is number 2 in w.
    for (int group = 0; group < 2; ++group)
        for (int i = 0; i < 2; ++i)
            for (int o = 0; o < 3; ++o)
                by_input.insert(by_input.end(), &w[size_t((group * 3 + o) * 2 + i) * 9],
                                &w[size_t((group * 3 + o) * 2 + i) * 9] + 9);
    // The order of these b.input calls is the order of the buffers given to run below: the image,
    // the convolution's weights, the deconvolution's. Moving one means moving the other.
    const auto image = b.input(x.shape);
    const auto y = conv(b, image, gather, b.input({12, 1, 3, 3}), bias),
               z = deconv(b, image, spread, b.input({4, 3, 3, 3}), bias);
    // Pooling whole planes leaves 6 numbers of each layer, in the order in which the loops below
    // collect the expected ones.
    b.output(concat(b, {pool(b, y, {.whole_plane = true}), pool(b, z, {.whole_plane = true})}));
    OpenNet opened(b.finish(Backend::cpu));
    std::vector<float> largest;
    for (const Plain& truth :
         {plain_conv(x, b.shape(y), gather, w, bias), plain_deconv(x, b.shape(z), spread, w, bias)})
        for (int c = 0; c < 6; ++c) {
            const auto plane = truth.data.begin() + c * truth.shape[2] * truth.shape[3];
            largest.push_back(*std::max_element(plane, plane + truth.shape[2] * truth.shape[3]));
        }
    EXPECT_EQ(opened.run({x.data, w, by_input}), largest);
}

TEST(Layers, PoolingTellsWhereTheLargestValueWas) {
    NetBuilder b;
    const auto both = pool_with_index(b, b.input({1, 1, 3, 4}), {.window = 2, .stride = {1, 2}});
    // The places are made the first output, which is what run returns. The values come second and
    // need a buffer of their own, set before the run.
    b.output(both[1]);
    b.output(both[0]);
    OpenNet opened(b.finish(Backend::cpu));
    std::vector<float> largest(4);
    Tarn_Net_SetOutputData(opened.net, 1, largest.data());
    // Places count along the rows of the 3 x 4 plane, and windows move by 1 row and 2 columns. The
    // first window holds 3, 7, 7, 2, with a 7 at places 1 and 4, and tells 1; the last holds 1, 1,
    // -7, -4 and tells 6.
    EXPECT_EQ(opened.run({{3, 7, 0, 1, 7, 2, 1, 1, -5, -6, -7, -4}}),
              (std::vector<float>{1, 3, 4, 6}));   // the first of equals
    EXPECT_EQ(largest, (std::vector<float>{7, 1, 7, 1}));
}

TEST(Layers, RefuseWhatDoesNotFit) {
    const std::vector<float> few(4, 1);
    // One request that has to fail, and how. In the first table describe itself must throw; in the
    // second it succeeds, and the status comes from building and running the net.
    struct Refusal {
        const char* what;
        int status;
        std::function<void(NetBuilder&, Tensor)> describe;      // on an input of 1 x 4 x 5 x 6
    };
    // The number of outputs follows from the weights: 196 are one output of 4 inputs and 7 x 7
    // taps, while 27 aren't a multiple of 4 x 9. A window of 7 would leave 5 - 7 + 1 = -1 rows.
    const Refusal refusals[] = {
        {"an input without rows", tarn_bad_argument,
         [&](auto& b, auto) {
             b.input({1, 4, 0, 6});
         }},
        {"a window larger than its input", tarn_bad_argument,
         [&](auto& b, auto x) { conv(b, x, {.kernel = 7}, std::vector<float>(196)); }},
        {"weights for other channels", tarn_bad_argument,
         [&](auto& b, auto x) { conv(b, x, {.kernel = 3}, std::vector<float>(27)); }},
        {"sums of different planes", 4,
         [&](auto& b, auto x) {
             eltwise(b, {x, b.input({1, 4, 5, 7})}, Combine::sum);
         }},
        {"sums of more items than the first has", 4,
         [&](auto& b, auto x) {
             eltwise(b, {x, b.input({2, 4, 5, 6})}, Combine::sum);
         }},
        {"a sum of one", tarn_bad_argument, [&](auto& b, auto x) { eltwise(b, {x}, Combine::sum); }},
        {"blocks that don't divide the channels", tarn_bad_argument, [&](auto& b, auto x) { depth_to_space(b, x, 3); }},
        {"an axis too many", tarn_bad_argument, [&](auto& b, auto x) { softmax(b, x, Dimension(5)); }},
        {"nothing left of the output", tarn_bad_argument,
         [&](auto& b, auto x) { deconv(b, x, {.kernel = 1, .pad = 3}, few); }},
        {"pads beyond all numbers", tarn_bad_argument,
         [&](auto& b, auto x) { conv(b, x, {.kernel = 1, .stride = 1 << 30, .pad = INT32_MAX}, few); }},
        {"a window beyond all numbers", tarn_bad_argument,
         [&](auto& b, auto x) {
             const std::vector<float> tall(4 << 16);
             // The window spans 65535 x 65536 + 1 = 4294901761 rows and the pads take 4294901747,
             // so exact arithmetic leaves 4 + 14 = 18 rows. That looks like a fair output, so a
             // check of its size alone would let the layer pass.
             deconv(b, x, {.kernel = {1 << 16, 1}, .dilation = 1 << 16, .pad = {INT32_MAX, 0, 2147418100, 0}}, tall);
         }},
        {"slopes for what a single tensor is joined to", tarn_bad_argument,
         [&](auto& b, auto x) {
             concat(b, {x}, dim_c, {.act = Act::prelu, .slopes = few});
         }},
        {"slopes for what a single tensor is added to", tarn_bad_argument,
         [&](auto& b, auto x) {
             eltwise(b, {x}, Combine::sum, {.act = Act::prelu, .slopes = few});
         }},
        {"factors for some of the channels", tarn_bad_argument,
         [&](auto& b, auto x) { scale(b, x, Floats(few).first(3)); }},
        {"a whole plane with pads", tarn_bad_argument,
         [&](auto& b, auto x) {
             pool(b, x, {.pad = 1, .whole_plane = true});
         }},
        {"windows that may start beyond the input", tarn_bad_argument,
         [&](auto& b, auto x) {
             // On 5 rows and 6 columns the second window would begin at 4, still inside. It's
             // refused all the same, for options that let a stride of 4 outrun a window of 2.
             pool(b, x, {.window = 2, .stride = 4, .rounding = PoolRounding::up_inside});
         }},
        {"means without pads that their rounding counts", tarn_bad_argument,
         [&](auto& b, auto x) {
             pool(b, x, {.kind = PoolKind::average, .window = 3, .pad = 1, .rounding = PoolRounding::up_inside});
         }},
        {"means with pads that the layer chooses, and never counts", tarn_bad_argument,
         [&](auto& b, auto x) {
             pool(b, x, {.kind = PoolKind::average, .window = 3, .pad_mode = PadMode::same, .count_pads = true});
         }},
        {"no size", tarn_bad_argument,
         [&](auto& b, auto x) {
             resize_bilinear(b, x, {0, 5});
         }},
    };
    for (const Refusal& refusal : refusals) {
        NetBuilder b;
        const auto x = b.input({1, 4, 5, 6});
        try {
            // The fault has to come out of this call; to return from it is the failure.
            refusal.describe(b, x);
            ADD_FAILURE() << refusal.what;
        } catch (const Fault& fault) {
            EXPECT_EQ(fault.status, refusal.status) << refusal.what;
        }
        b.output(x);                                                // and the rest of the net goes on without it
        EXPECT_EQ(OpenNet(b.finish(Backend::cpu)).status, 0) << refusal.what;
    }
    // What only their kernels refuse.
    const Refusal late[] = {
        {"a stride that hides that the window is too large", tarn_bad_argument,
         [&](auto& b, auto x) { b.output(conv(b, x, {.kernel = 7, .stride = 9}, std::vector<float>(196))); }},
        {"groups that don't divide the channels", tarn_bad_argument,
         [&](auto& b, auto x) { b.output(shuffle_channel(b, x, 3)); }},
        {"an output of one row", tarn_bad_argument,
         [&](auto& b, auto x) {
             // One row gets past the builder, which refuses 0 rows in the table above, and fails
             // only later.
             b.output(resize_bilinear(b, x, {1, 5}));
         }},
        {"planes of different sizes", tarn_bad_argument,
         [&](auto& b, auto x) {
             b.output(concat(b, {x, b.input({1, 4, 5, 7})}));
         }},
        {"largest values of different planes", tarn_bad_argument,
         [&](auto& b, auto x) {
             // Sums of such planes are refused in the builder already, with status 4; largest
             // values get further.
             b.output(eltwise(b, {x, b.input({1, 4, 5, 7})}, Combine::max));
         }},
        {"joining items", tarn_unsupported,
         [&](auto& b, auto x) {
             b.output(concat(b, {x, x}, dim_n));
         }},
    };
    // The first case gets this far because integer division makes (5 - 7) / 9 + 1 = 1 row, whereas
    // stride 1 gives -1 and is refused at once.
    for (const Refusal& refusal : late) {
        NetBuilder b;
        refusal.describe(b, b.input({1, 4, 5, 6}));
        // 200 floats are enough for either input, which take 4 x 5 x 6 = 120 and 4 x 5 x 7 = 140.
        EXPECT_EQ(status_of_run(b, {std::vector<float>(200), std::vector<float>(200)}), refusal.status) << refusal.what;
    }
    // Windows wholly above the input, or behind it.
    for (const PoolOptions& beside : {PoolOptions{.window = 3, .stride = 2, .pad = 3},
                                      PoolOptions{.window = {2, 1}, .stride = 4, .rounding = PoolRounding::up}}) {
        // In the first case a pad of 3 leaves the first window on rows -3 to -1. In the second, 6
        // columns with window 1 and stride 4 round up to 3 windows, and the third begins at column
        // 8.
        NetBuilder b;
        b.output(pool(b, b.input({1, 4, 5, 6}), beside));
        // Adding the layer succeeds, and it's finish for the CPU that refuses. The 0 is what
        // guarded's function returns if nothing is thrown, so a layer that slips through shows as
        // a mismatch.
        EXPECT_EQ(guarded([&] { return b.finish(Backend::cpu), 0; }), tarn_bad_argument);
    }
    // The same along the depth, which is 4 here: window 2 with stride 4, rounded up, begins a
    // second one at 4, and a pad of 2 leaves the first on -2 and -1.
    for (const Pool3dOptions& beside : {Pool3dOptions{{.window = 3, .stride = 2, .pad = 3}},
                                        Pool3dOptions{{.rounding = PoolRounding::up}, 2, 4},
                                        Pool3dOptions{{}, 2, 1, 2}}) {
        NetBuilder b;
        b.output(pool3d(b, b.input({1, 4, 5, 6, 4}), beside));
        EXPECT_EQ(guarded([&] { return b.finish(Backend::cpu), 0; }), tarn_bad_argument);
    }
    // A pooling window may be too large: it is clipped.
    NetBuilder b;
    // Unlike the convolution with too large a window, this gives one output: the part of the
    // window inside the input covers all four values, of which 4 is the largest.
    b.output(pool(b, b.input({1, 1, 2, 2}), {.window = 3, .stride = 2}));
    OpenNet clipped(b.finish(Backend::cpu));
    EXPECT_EQ(clipped.run({{1, 4, 3, 2}}), std::vector<float>{4});
}
