// What the builder makes of ranges and constants, and which inputs its plan serves.
#include "common/check.h"
#include "open_net.h"
#include "ops/convolution/convolution.h"
#include "ops/elements/elements.h"
#include "ops/matrix/matrix.h"
#include "ops/movement/movement.h"
#include "ops/normalisation/normalisation.h"
#include "ops/operators.h"
#include "ops/windows/windows.h"

TEST(Builder, ARangeGivesScaleAndZeroPoint) {
    struct Row {
        DataType type;
        Range range;
        float scale;
        uint32_t zero_point;
    };
    // For -1 to 3 the step is 4 / 255, and 0 lies 63.75 steps above the bottom, which rounds to
    // 64. In 16 bits the same range gives 16383.75 and so 16384. An empty range at 0 gets the
    // scale 1, as a step of 0 could not be divided by.
    const Row rows[] = {
        {DataType::u8, {-1, 3}, 4.0f / 255, 64},
        {DataType::u8, {2, 51}, 0.2f, 0},                       // widened to hold 0
        {DataType::u8, {-51, -2}, 0.2f, 255},
        {DataType::u8, {0, 0}, 1, 0},
        {DataType::i16, {-1, 3}, 4.0f / 65535, 16384},
    };
    for (const Row& row : rows) {
        NetBuilder b(row.type);
        // The output gets no range of its own, so its scale and zero point show that identity
        // handed the input's on.
        b.output(identity(b, b.input({1, 4, 2, 2}, {.range = row.range})));               // which passes it on
        OpenNet opened(b.finish(Backend::cpu));
        EXPECT_FLOAT_EQ(Tarn_Net_GetInputScale(opened.net, 0), row.scale);
        EXPECT_FLOAT_EQ(Tarn_Net_GetOutputScale(opened.net, 0), row.scale);
        EXPECT_EQ(Tarn_Net_GetInputZeroPoint(opened.net, 0), row.zero_point);
        EXPECT_EQ(Tarn_Net_GetOutputZeroPoint(opened.net, 0), row.zero_point);
    }

    NetBuilder b(DataType::u8);
    const Tensor x = b.input({1, 4, 2, 2}, {.range = Range{0, 1}}), y = concat(b, {x, x});
    // The result of concat has no range yet, which is a fault in a quantised net. An infinite
    // range is no better. The same builder can go on after each fault, and a later fix replaces
    // the earlier range.
    b.output(y);
    EXPECT_THROW(b.finish(Backend::cpu), Fault);
    b.fix(y, {.range = Range{0, INFINITY}});
    EXPECT_THROW(b.finish(Backend::cpu), Fault);
    b.fix(y, {.range = Range{0, 2}});
    EXPECT_NO_THROW(b.finish(Backend::cpu));
}

TEST(Builder, AFaultNamesTheLayer) {
    // The builder comes in as const, so finishing leaves it as it was and one net can be tried on
    // several back ends.
    const auto reason = [](const NetBuilder& b, Backend backend) -> std::string {
        try {
            b.finish(backend);
        } catch (const Fault& fault) {
            return fault.what();
        }
        return "none";
    };
    NetBuilder halves(DataType::f16), floats;
    // The relu comes first so that the message has to count up to the second layer.
    halves.output(hardswish(halves, relu(halves, halves.input({1, 4, 2, 2}))));
    floats.output(pool(floats, floats.input({1, 4, 9, 9}), {.window = {2, 3}}));
    EXPECT_EQ(reason(halves, Backend::cpu), "HardSwish, layer 2 of 2, is refused with 101");
    EXPECT_EQ(reason(floats, Backend::cpu), "none");
    EXPECT_EQ(reason(floats, Backend::opencl), "Pooling, layer 1 of 1, is refused with 3");
}

TEST(Builder, MultipliersAreAsFineAs22BitsAllow) {
    // 1.0 shifted by 22 would be 2^22 itself, one too many for 22 bits, so it gets 21. 0.99 stays
    // just below and may have 22.
    EXPECT_EQ(shift_for({1.0}), 21);
    EXPECT_EQ(shift_for({0.001, -0.99}), 22);
    // The shift ends at 30, although 0.000001 * 2^30 is only about 1074 and would leave bits to
    // spare.
    EXPECT_EQ(shift_for({1e-6}), 30);
    EXPECT_EQ(multiplier(-0.75, 22), -3145728);
    // Ten million is above 2^22 = 4194304 even without a shift, so no shift can serve it.
    EXPECT_THROW(shift_for({1e7}), Fault);
}

TEST(Builder, ConstantsAreStoredByTheirRoles) {
    NetBuilder b(DataType::u8);
    const std::vector<float> values = {-1, 0.5f, 4.1f};
    const int32_t given[] = {7, 8, 9};
    LayerDescription layer = {{b.input({1, 4, 2, 2}, {.range = Range{-10, 15.5f}})}, {}};      // steps of 0.1, from 100
    // The same three values go in under four roles, so the differences below come from the role
    // alone. The order here is the index that stored() takes.
    for (const Role role : {Role::like_data, Role::weights, Role::bias, Role::single})
        layer.constants.push_back(by_channel(role, values));
    layer.constants.push_back(Constant::given<int32_t>(given, {1, 3}));
    layer.passes_range = true;
    b.output(b.add_layer(op_shufflechannel, layer)[0]);
    OpenNet opened(b.finish(Backend::cpu));
    // The second parameter only tells the type to read as; its value is not used. A constant of
    // another type comes back as null and turns into an empty vector.
    const auto stored = [&]<class T>(size_t i, T) {
        const T* const data = constant_data<T>(opened.net, entries(opened.net, opened.net->layers)[0], i, 3);
        return data ? std::vector(data, data + 3) : std::vector<T>();
    };
    // With steps of 0.1 from 100, the value -1 is 100 - 10 = 90 and 4.1 is 100 + 41 = 141.
    EXPECT_EQ(stored(0, uint8_t{}), (std::vector<uint8_t>{90, 105, 141}));
    // Weights have a range of their own, -1 to 4.1: 5.1 / 255 = 0.02 with zero at 50, so 0.5
    // becomes 75.
    EXPECT_EQ(stored(1, uint8_t{}), (std::vector<uint8_t>{0, 75, 255}));                       // steps of 0.02
    // A bias counts in the product of both steps, 0.1 * 0.02 = 0.002, and -1 becomes -500.
    EXPECT_EQ(stored(2, int32_t{}), (std::vector<int32_t>{-500, 250, 2050}));
    EXPECT_EQ(stored(3, float{}), values);
    EXPECT_EQ(stored(4, int32_t{}), (std::vector<int32_t>{7, 8, 9}));
    EXPECT_TRUE(stored(4, float{}).empty());                    // nobody reads a constant as another type
}

namespace {
// Every kernel that has scratch, each with an output of its own.
Blobs with_scratch(int height, int width) {
    constexpr int channels = 4;
    NetBuilder b;
    const Tensor x = b.input({1, channels, height, width});
    const auto weights = [](int taps) { return whole_numbers(size_t(channels * channels * taps), 1); };
    const Tensor results[] = {
        conv(b, x, {.kernel = 3, .pad = 1}, weights(9)),
        conv(b, x, {.kernel = 5, .stride = 3, .pad_mode = PadMode::same}, weights(25)),
        conv(b, x, {.kernel = 1, .stride = 2}, weights(1)),
        conv(b, x, {.kernel = 2, .stride = 2, .pad = 1, .groups = channels}, weights(1)),
        deconv(b, x, {.kernel = 3, .stride = 2, .pad_mode = PadMode::same}, weights(9)),
        pool(b, x, {.window = 2, .stride = 2, .rounding = PoolRounding::up_inside}),
        pool(b, x, {.kind = PoolKind::average, .window = 3, .stride = 2, .pad_mode = PadMode::same}),
        softmax(b, x),
        resize_bilinear(b, x, {9, 11}),
        matmul(b, x, permute(b, x, {dim_n, dim_c, dim_w, dim_h})),
        inner_product(b, resize_bilinear(b, x, {3, 5}), {.per_row = true}, whole_numbers(7 * 5, 2)),
    };
    std::vector<Tensor> means;
    // The results differ in height and width. The mean of each plane brings them to 1 x 1, so that
    // they can be joined into one output of the same shape for every input size.
    for (const Tensor result : results)
        means.push_back(pool(b, result, {.kind = PoolKind::average, .whole_plane = true}));
    b.output(concat(b, means));
    return b.finish(Backend::cpu);
}
}

TEST(Builder, ANetTakesEverySmallerInput) {
    OpenNet planned(with_scratch(24, 24));
    // Enough values for the largest input; smaller shapes need fewer.
    const std::vector<float> x = whole_numbers(4 * 24 * 24, 2);
    for (int32_t height = 8; height <= 24; ++height)
        for (int32_t width = 8; width <= 24; ++width) {
            const int32_t dims[] = {1, 4, height, width};
            Tarn_Net_SetInputShape(planned.net, 0, dims);
            const std::vector<float> result = planned.run({x});
            ASSERT_EQ(planned.status, 0) << height << " x " << width;
            // The run itself is checked at each of the 289 sizes. Building a second net is the
            // costly part, so only about one size in 23 is compared with a net planned for exactly
            // that size.
            if ((height * 17 + width) % 23 != 0) continue;
            EXPECT_EQ(result, OpenNet(with_scratch(height, width)).run({x})) << height << " x " << width;
        }

    // So large that it is staged in regions, and a smaller input in larger ones.
    NetBuilder b;
    b.output(conv(b, b.input({1, 16, 64, 64}), {.kernel = 3, .pad = 1}, whole_numbers(16 * 9, 1)));
    OpenNet large(b.finish(Backend::cpu));
    const int32_t dims[] = {1, 16, 64, 60};
    Tarn_Net_SetInputShape(large.net, 0, dims);
    // Only the status counts here, so zeros will do as input.
    large.run({std::vector<float>(16 * 64 * 60)});
    EXPECT_EQ(large.status, 0);
}
