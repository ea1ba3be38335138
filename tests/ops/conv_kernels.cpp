// The convolution's kernels as their callers see them: packed layouts, the rounding of bytes, activations, padding.
#include <gtest/gtest.h>

#include <cfloat>
#include <cmath>
#include <random>

#include "conv_call.h"
#include "ops/convolution/sorted_weights.h"
#include "ops/frame/requantise.h"
#include "ops/frame/vector_requantiser.h"

namespace {
using enum TarnLayout;
constexpr ConvWindow pointwise = {1, 1, 1, 1, 1, 1}, three = {3, 3, 1, 1, 1, 1};

// Takes the low byte of each raw number, so a seed gives the same values with any standard
// library, from 0 to 255.
std::vector<float> any_bytes(size_t count, unsigned seed) {
    std::mt19937 random(seed);
    std::vector<float> values(count);
    for (float& v : values) v = float(random() % 256);
    return values;
}
std::vector<float> zeros(size_t count, unsigned) { return std::vector<float>(count); }

template <class T> void expect_packed_like_direct() {
    for (const PackedPath& path : packed_paths)
        for (const int outputs : {1, 2, 3, 4, 5, 6, 7, 8, 9, 15}) {
            // With 7 outputs there are 7 % 3 * 2 + 1 = 3 inputs of 6 rows and 23 columns, padded
            // by 3 at the top, 3 at the left, 2 at the bottom and 1 at the right. The loop thus
            // varies block remainders, widths and pads together.
            const Shape in = {1, path.depthwise ? outputs : outputs % 3 * 2 + 1, 3 + outputs % 4, 3 * outputs + 2};
            const Pads pad = {outputs % 4, outputs / 2 % 4, outputs / 3 % 4, outputs * 3 % 4};
            // The packed and direct kernels may add in different orders. Whole numbers add up
            // exactly in any order while they fit the type's precision, which allows a comparison
            // for equality.
            ConvCall<T> call(path.window(), path.depthwise, in, outputs, pad, is_byte<T> ? any_bytes : whole_numbers);
            if constexpr (is_byte<T>) {
                call.a.border_value = 77;
                // The scale is 1234567 / 2^30, about 0.00115: a sum of 100000 becomes 115 and,
                // with the zero point, 216, which is still inside a byte.
                call.weight_zero_point = 131, call.out_zero_point = 101, call.multiplier = 1234567, call.shift = 30;
            }
            EXPECT_EQ(call.run_packed(path), call.run_direct()) << "path " << &path - packed_paths << ", " << outputs;
        }
}

// Of a layer that gives each channel its bias.
template <class T> void expect_activations(float ceiling_of_relu) {
    const float values[] = {-0.0f, NAN, INFINITY, -2, 7, 3};
    // Compares bits so that -0 differs from 0, but maps every NaN to 1, since its payload doesn't
    // matter and NaN never equals itself.
    const auto bits = [](float v) { return std::isnan(v) ? 1 : std::bit_cast<uint32_t>(v); };
    const std::vector<T> slopes(std::size(values), T(0.5f));
    for (const PackedPath& path : packed_paths) {
        ConvCall<T> call(path.window(), path.depthwise, {1, 6, 3, 12}, 6, 0, zeros);
        std::ranges::transform(values, call.bias.begin(), [](float v) { return T(v); });
        std::ranges::fill(call.weights, T(-1));               // products of −0 leave even a bias of −0
        // A slope of 0.5 turns -2 into -1. Without slopes a negative sum is multiplied by 0, which
        // leaves -0 and not 0. NaN passes through each activation.
        const std::pair<Activation<T>, std::array<float, 6>> rows[] = {
            {{Act::relu, ceiling_of_relu}, {0, NAN, path.depthwise ? INFINITY : ceiling_of_relu, 0, 7, 3}},
            {{Act::relu6, 6}, {0, NAN, 6, 0, 6, 3}},
            {{Act::prelu, 6, slopes.data()}, {-0.0f, NAN, INFINITY, -1, 7, 3}},
            {{Act::prelu, 6}, {-0.0f, NAN, INFINITY, -0.0f, 7, 3}}};
        for (const auto& [activation, wanted] : rows) {
            call.activation = activation;
            call.run_packed(path);
            for (int c = path.layout == winograd_3x3; c < 6; ++c)             // whose sums begin at +0
                EXPECT_EQ(bits(float(call.out(c, 0, 0))), bits(wanted[size_t(c)]))
                    << "path " << &path - packed_paths << ", kind " << int(activation.kind) << ", " << values[c];
        }
    }
}

template <class T> void expect_padded(void (*pad)(PackedConvArgs<T>*), int pitch, int plane) {
    ConvCall<T> call(three, false, {1, 2, 3, 5}, 2, {1, 2, 1, 0}, any_bytes);
    call.a.border_value = T(is_byte<T> ? 9 : 0);
    // Only a run fills in the source pointer, and none happens here.
    call.a.src = call.src.data();
    std::vector<T> copy = unwritten<T>(size_t(2 * plane));
    PackedConvArgs<T> args = {call.a, 0, 0, nullptr, nullptr, copy.data()};
    for (int turn = 0; turn < 2; ++turn) pad(&args);          // the second finds nothing to do
    ASSERT_EQ(args.src, copy.data());
    // Once padded, the arguments describe the copy: 1 + 3 + 1 rows, 2 + 5 + 0 columns, and no pads
    // left. That is what makes a second call harmless.
    EXPECT_EQ((std::array{args.in_h, args.in_w, args.in_pitch(), args.in_chan_stride, args.pad_top + args.pad_left}),
              (std::array{5, 7, pitch, plane, 0}));
    // For i = 45 the place is channel 1, row 1, column 3, which holds the input's row 0, column 1.
    for (int i = 0; i < 2 * 5 * 7; ++i) {
        const int c = i / 35, y = i / 7 % 5, x = i % 7;
        EXPECT_EQ(float(copy[size_t(c * plane + y * pitch + x)]),
                  y >= 1 && y <= 3 && x >= 2 ? call.in(c, y - 1, x - 2) : float(call.a.border_value));
    }
}
}

TEST(ConvKernels, SortedWeightsServeTheConvolutionThatTheyWereMadeFor) {
    for (const bool depthwise : {false, true}) {
        ConvCall<uint8_t> call(three, depthwise, {1, 6, 5, 9}, 6, 1, any_bytes);
        call.weight_zero_point = 131, call.multiplier = 1234567, call.shift = 30;
        const std::vector<float> wanted = call.run_direct();
        // The run above must come first, because it sets the weight pointer in call.a that the
        // sorting reads.
        const SortedWeights sorted(call.a.convolution(three, depthwise));
        call.a.sorted = &sorted;
        std::ranges::fill(call.weights, 0);                   // nobody reads these any more
        EXPECT_EQ(call.run_direct(), wanted);

        // With 5 channels the sorted weights no longer fit, so the kernel has to notice this and
        // read the plain weights, now all 0, as it does when sorted is null.
        call.a.out_c = call.a.in_c = 5;                       // another one
        const std::vector<float> other = call.run_direct();
        call.a.sorted = nullptr;
        EXPECT_EQ(other, call.run_direct());
    }
}

TEST(ConvKernels, PackedFloatsEqualTheDirectOnes) { expect_packed_like_direct<float>(); }
TEST(ConvKernels, PackedHalvesEqualTheDirectOnes) { expect_packed_like_direct<Half>(); }
TEST(ConvKernels, PackedBytesEqualTheDirectOnes) { expect_packed_like_direct<uint8_t>(); }

// Paths that aren't depthwise cut an infinite sum of floats down to FLT_MAX under ReLU; in halves
// infinity stays.
TEST(ConvKernels, PackedActivationsOfFloats) { expect_activations<float>(FLT_MAX); }
TEST(ConvKernels, PackedActivationsOfHalves) { expect_activations<Half>(INFINITY); }

// Packer and kernels share one description, so only places that were worked out by hand can show it wrong.
TEST(ConvKernels, WeightsLieWhereStoredModelsHaveThem) {
    using enum TarnDataType;
    struct Row {
        DataType type;
        TarnLayout layout;
        int outputs, inputs, elements;
        int channel, k, position, offset;
    };
    // In the first row, input 2 and lane 3 of a block of four give 2 * 4 + 3 = 11. In the second,
    // that block has room for a fourth input and ends at 16; channels 4 and 5 follow singly at 16
    // and 19, so k = 1 of channel 5 lies at 20. For Winograd floats a position takes 8 * 4 = 32
    // places, so position 3, block 1, input 2 is 96 + 16 + 8 = 120.
    const Row rows[] = {
        {f32, packed_1x1, 6, 3, 22, 3, 2, 0, 11},
        {f32, packed_1x1, 6, 3, 22, 5, 1, 0, 20},
        {u8, packed_1x1, 7, 3, 25, 4, 0, 0, 16},
        {f16, packed_1x1, 13, 3, 47, 6, 2, 0, 22},
        {f16, packed_1x1, 13, 3, 47, 12, 1, 0, 45},
        {u8, packed_3x3, 7, 2, 144, 2, 13, 0, 54},
        {u8, packed_3x3, 7, 2, 144, 6, 8, 0, 106},
        {f32, packed_3x3, 6, 2, 108, 5, 17, 0, 107},
        {u8, packed_3x3_stride_2, 6, 3, 162, 1, 23, 0, 93},
        {f32, packed_3x3_stride_2, 6, 3, 162, 5, 9, 0, 144},
        {u8, packed_3x3_stride_2, 3, 1, 36, 2, 8, 0, 34},
        {f16, packed_3x3, 15, 1, 144, 7, 1, 0, 15},
        {f16, packed_3x3, 15, 1, 144, 13, 1, 0, 113},
        {f16, packed_3x3, 14, 1, 126, 13, 1, 0, 118},
        {f16, packed_3x3_stride_2, 13, 2, 288, 9, 15, 0, 205},
        {f16, packed_3x3_stride_2, 13, 2, 288, 12, 1, 0, 220},
        {f32, winograd_3x3, 5, 3, 512, 4, 2, 3, 120},
        {u8, winograd_3x3, 6, 5, 1024, 5, 4, 1, 113},
        {f16, winograd_3x3, 13, 3, 768, 12, 2, 1, 92},
        {f16, winograd_3x3, 12, 3, 576, 7, 1, 2, 63},
        {f16, winograd_3x3, 12, 3, 576, 9, 1, 2, 413},
    };
    for (const Row& row : rows) {
        const WeightBlocks blocks = weight_blocks(row.type, row.layout, row.outputs, row.inputs);
        const int depth = row.inputs * (row.layout == packed_3x3 || row.layout == packed_3x3_stride_2 ? 9 : 1);
        std::vector<int> weights(size_t(row.outputs * depth * blocks.positions())), wanted(size_t(row.elements));
        // A single 1 among zeros shows where one weight goes, that it goes nowhere else, and how
        // long the packed array is.
        weights[size_t((row.channel * depth + row.k) * blocks.positions() + row.position)] = 1;
        wanted[size_t(row.offset)] = 1;
        EXPECT_EQ(pack_weights<int>(weights, row.outputs, blocks), wanted) << "row " << &row - rows;
    }

    ConvCall<uint8_t> call(three, false, {1, 1, 3, 3}, 1, 0, zeros);
    std::ranges::fill(call.weights, 1);
    // Along one axis three ones become 1, 1.5, 0.5, 1. Bytes double this to 2, 3, 1, 2 to stay
    // whole, so over two axes the weights are four times too large and the kernel must divide by
    // 4.
    EXPECT_EQ(call.transformed(), (std::vector<int16_t>{4, 6, 2, 4, 6, 9, 3, 6, 2, 3, 1, 2, 4, 6, 2, 4}));
}

TEST(ConvKernels, WinogradOfBytesRoundsItsQuarters) {
    ConvCall<uint8_t> call(three, false, {1, 1, 3, 3}, 4, 0, zeros);
    call.src[0] = 1;                                          // which reaches position 0 alone
    call.bias = {10, 10, 10, 10};
    std::vector<int16_t> weights(16 * 4 * 4, 999);
    // In quarters these are 0.5, 1.5, -0.5 and -1.5. Halves round upward to 1, 2, 0 and -1, and
    // the bias of 10 is added. The 999 elsewhere meet transformed samples of 0.
    std::ranges::copy(std::array<int16_t, 4>{2, 6, -2, -6}, weights.begin());
    EXPECT_EQ(call.run_packed(*find_packed_path(false, three, winograd_3x3), weights.data()),
              (std::vector<float>{11, 12, 10, 9}));
}

TEST(ConvKernels, BytesRoundUpwardAndTheirSumsWrap) {
    struct Row {
        int32_t bias, multiplier, shift, zero_point, product, wanted;
    };
    // Rows 1 and 3: 5 / 2 = 2.5 becomes 3, and -2.5 becomes -2, which with zero point 10 gives 8.
    // In the last two, INT32_MAX / 2^25 rounds to 64 and gives 164, while one more wraps the sum
    // to INT32_MIN, so -64 gives 36.
    const Row rows[] = {
        {5, 1, 1, 0, 0, 3},          {-5, 1, 1, 0, 0, 0},           {-5, 1, 1, 10, 0, 8},
        {3, 1 << 30, 31, 128, 0, 130}, {-3, 1 << 30, 31, 128, 0, 127}, {7, 3, 0, 1, 0, 22},
        {INT32_MAX, INT32_MAX, 0, 0, 0, 255}, {INT32_MIN, INT32_MAX, 0, 255, 0, 0}, {INT32_MIN, INT32_MIN, 63, 4, 0, 5},
        {INT32_MAX, 1, 25, 100, 0, 164}, {INT32_MAX, 1, 25, 100, 1, 36},
    };
    for (const Row& row : rows)
        for (const bool depthwise : {false, true}) {
            ConvCall<uint8_t> call(pointwise, depthwise, {1, 2, 1, 1}, 2, 0, zeros);
            call.src[0] = 1, call.weights[0] = uint8_t(row.product), call.bias[0] = row.bias;
            call.multiplier = row.multiplier, call.shift = row.shift, call.out_zero_point = uint8_t(row.zero_point);
            EXPECT_EQ(call.run_direct()[0], row.wanted) << "row " << &row - rows;
        }
}

TEST(ConvKernels, VectorsOfBytesAreRequantisedLikeSingleOnes) {
    std::mt19937 random(1);
    // The second number shifts the first by 0 to 31 bits, so small and large values of both signs
    // turn up.
    const auto any = [&] { return int32_t(random()) >> random() % 32; };
    for (int turn = 0; turn < 6400; ++turn) {
        // Each shift from 0 to 63 gets 100 of the 6400 turns.
        const int32_t multiplier = any(), shift = turn % 64;
        const uint8_t zero_point = uint8_t(random());
        int32_t sums[lanes<int32_t>];
        std::ranges::generate(sums, any);
        uint8_t bytes[lanes<int32_t>];
        VectorRequantiser(multiplier, shift, zero_point).store(load(sums), bytes);
        for (int i = 0; i < lanes<int32_t>; ++i)
            ASSERT_EQ(bytes[i], requantise(int64_t{sums[i]} * multiplier, shift, zero_point)) << "shift " << shift;
    }
}

TEST(ConvKernels, PaddingDescribesItsCopy) {
    // Floats keep a pitch of 7 but round the plane of 35 up to 36. Halves and bytes round the
    // pitch up to 8, so a plane is 5 * 8 = 40.
    expect_padded<float>(conv_packed_fp32_stage_input, 7, 36);
    expect_padded<Half>(tarn_conv_packed_pad_fp16, 8, 40);
    expect_padded<uint8_t>(tarn_conv_packed_pad_int8, 8, 40);
}
