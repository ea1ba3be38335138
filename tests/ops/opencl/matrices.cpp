// Checks of OpenCL's norms, matrices and Winograd's tiles that lean on no plain loop.
#include "../plain.h"
#include "../test_net.h"
#include "ops/convolution/conv3d.h"
#include "ops/matrix/matmul_layer.h"
#include "ops/matrix/matrix.h"
#include "ops/normalisation/normalisation.h"
#include "ops/windows/windows.h"
#include "pool.h"
#include "runs.h"
#include "support/opencl.h"

namespace {
using Describe = std::function<Tensor(NetBuilder&, Tensor)>;

// The callable gets the builder and the net's single input, and returns the tensor that becomes
// its single output, so a test spells out only the layers it is about.
Blobs model_of(const Describe& describe, const Shape& input, DataType type = DataType::f32) {
    NetBuilder b(type);
    b.output(describe(b, b.input(input)));
    return b.finish(Backend::opencl);
}

// 1024 values are the 64 channels × 16 columns that the cost volume below takes as one input. The
// other tests take their weights from the front through some(), so a count must not exceed 1024;
// the largest asked for here is 108.
const std::vector<float> many = fractions(1024, 1);
Floats some(size_t count) { return Floats(many).first(count); }
}

TEST(OpenClMatrices, AMatrixTimesItsInverseIsTheIdentity) {
    NEEDS_OPENCL();
    // The first matrix has the determinant 23, but a zero at its top left, so elimination has to
    // swap rows before it can divide. The second has a row of zeroes; for it the product is
    // expected to be all zeroes, not NaN or infinity.
    const std::vector<float> matrices = {0, 2, 1, 1, 0, 3, 4, -1, 0,       // the first pivot lies in another row
                                         1, 2, 3, 0, 0, 0, 2, 1, 1};       // has no inverse
    OpenNet opened(model_of([](auto& b, auto x) { return matmul(b, x, inverse(b, x)); }, {2, 1, 3, 3}));
    expect_near(opened.run({matrices}), {1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0});
}

// A group of 192 work items holds 12 × 12 elements; 128 of them wouldn't.
TEST(OpenClMatrices, AnInverseFillsAnyGroupThatHoldsIt) {
    NEEDS_OPENCL();
    const test_opencl::GroupLimit limit(192);
    const auto inverts = [](int32_t size) {
        std::vector<float> twos(size_t(size * size)), halves = twos;
        // A step of size + 1 walks down the diagonal: 0, 13, 26 and so on up to 143 for size 12.
        // Twice the identity has half the identity as its inverse, and both are exact in binary,
        // so the results can be compared without a tolerance.
        for (size_t i = 0; i < twos.size(); i += size_t(size) + 1) twos[i] = 2, halves[i] = 0.5f;
        OpenNet opened(model_of([](auto& b, auto x) { return inverse(b, x); }, {1, 1, size, size}));
        return opened.run({twos}) == halves;
    };
    EXPECT_TRUE(inverts(12));
    // 13 × 13 is 169, still less than 192, so the number of elements alone doesn't decide what
    // fits.
    EXPECT_FALSE(inverts(13));
}

TEST(OpenClMatrices, TheCostVolumeOfAShiftedPairPeaksAtTheShift) {
    NEEDS_OPENCL();
    constexpr int channels = 64, width = 16, step = 2, shift = 3;
    NetBuilder b;
    const Tensor left = b.input({1, channels, 1, width}), right = b.input({1, channels, 1, width});
    b.output(argmax(b, cost_volume(b, left, right, 5, step)));
    std::vector<float> shifted = many;
    // Six places to the left: the right image holds at x - 6 what the left one holds at x, which
    // is shift 3 in steps of 2. The rotation runs over the flat array, so the last six columns of
    // a row get values of the next channel.
    std::ranges::rotate(shifted, shifted.begin() + step * shift);
    const std::vector<float> peaks = OpenNet(b.finish(Backend::opencl)).run({many, shifted});
    ASSERT_EQ(peaks.size(), width);
    // Columns 0 to 5 are left out, since their partners would lie before the start of the row.
    for (size_t x = step * shift; x < width; ++x) EXPECT_EQ(peaks[x], shift) << x;
}

// Their own memory was made for the planned shape, and they keep nothing from one run to the next.
TEST(OpenClMatrices, LayersFollowASmallerInput) {
    NEEDS_OPENCL();
    const ClReference runtime;
    // Rows that name no shapes of their own take these. The weights below fit their channels: 72
    // is 2 outputs × 4 channels × 9, and 108 is 2 outputs × 2 channels × 27.
    struct Row {
        Describe layer;
        Shape large = {2, 4, 9, 10}, small = {1, 4, 3, 5};
    };
    const Row rows[] = {
        {[](auto& b, auto x) { return lstm(b, x, some(12 * 6), some(12 * 3), some(12)); }, {2, 1, 9, 6}, {1, 1, 3, 6}},
        {[](auto& b, auto x) { return inverse(b, x); }, {2, 2, 9, 9}, {1, 2, 3, 3}},
        {[](auto& b, auto x) { return matmul(b, x, x); }, {2, 2, 9, 9}, {1, 2, 3, 3}},
        {[](auto& b, auto x) { return top_k(b, x, 2)[1]; }},
        {[](auto& b, auto x) { return argmax(b, x, all_places); }},
        {[](auto& b, auto x) { return reduce(b, x, Reduce::mean, {dim_h, dim_w}); }},
        {[](auto& b, auto x) { return reduce(b, x, Reduce::mean, {dim_w}); }},
        {[](auto& b, auto x) { return instance_norm(b, x); }},
        {[](auto& b, auto x) { return instance_norm_mad(b, x, x, x); }},
        {[](auto& b, auto x) { return group_norm(b, x, 2); }},
        {[](auto& b, auto x) { return layer_norm(b, x, NormOver::row); }},
        {[](auto& b, auto x) { return max_sum_norm(b, x, 0.5f, 4); }},
        {[](auto& b, auto x) { return cost_volume(b, x, x, 3); }},
        {[](auto& b, auto x) { return conv(b, x, {.kernel = 3, .pad = 1, .winograd_on_opencl = true}, some(72)); }},
        {[](auto& b, auto x) { return conv(b, x, {.kernel = 3, .winograd_on_opencl = true}, some(72)); }},
        {[](auto& b, auto x) {
             return conv3d(b, x, {.kernel = 3, .stride = 2, .pad_mode = PadMode::same}, some(108));
         }, {2, 2, 8, 10, 6}, {1, 2, 3, 5, 3}},
        {[](auto& b, auto x) {
             return conv3d(b, x, {.kernel = 3, .pad_begin = 1, .winograd_on_opencl = true}, some(108));
         }, {2, 2, 8, 10, 6}, {1, 2, 3, 5, 3}},
    };
    for (const Row& row : rows) {
        SCOPED_TRACE(&row - rows);
        const auto& [layer, large, small] = row;
        OpenNet opened(model_of(layer, large)), planned_small(model_of(layer, small));
        const std::vector<float> at_first = run_at(opened, large);
        // What the large run left behind could pass for a result. With NaN in its place, a kernel
        // that reads beyond the small shape's data spoils its sum visibly.
        fill_pool_with_nan(opened.net);
        expect_near(run_at(opened, small), run_at(planned_small, small));
        EXPECT_EQ(opened.status | planned_small.status, 0);
        // Exact, as the same net repeats the same work: a difference would mean that the small run
        // changed something that lasts.
        EXPECT_EQ(run_at(opened, large), at_first);
    }
}

// A stored layer may have a matrix that it doesn't use.
TEST(OpenClMatrices, SlopesAreTheLastOfTwoConstants) {
    NEEDS_OPENCL();
    Blobs model = model_of([](auto& b, auto x) {
        return matmul(b, x, ConstantMatrix{some(4), {1, 1, 2, 2}}, {Act::prelu, std::vector{0.5f}});
    }, {1, 1, 2, 2});
    // From here on x is multiplied by itself and the stored matrix is only passed over. The square
    // of {1, 2, -3, 1} is {-5, 4, -6, -5}, and the slope 0.5 halves what is negative. Slopes read
    // from the first constant would give other numbers.
    reinterpret_cast<MatMulLayer&>(inner_layer(*graph_of(model), 0)).operands = Operands::inputs;
    EXPECT_EQ(OpenNet(model).run({{1, 2, -3, 1}}), (std::vector{-2.5f, 4.0f, -3.0f, -2.5f}));
}

// With a single input: the sum of its squares.
TEST(OpenClMatrices, AnInputMayBeItsOwnWeights) {
    NEEDS_OPENCL();
    Blobs model = model_of([](auto& b, auto x) { return conv(b, x, {.kernel = 2}, x); }, {1, 1, 2, 2});
    TarnIndexList& inputs = inner_layer(*graph_of(model), 0).inputs;
    // The list keeps its start but is cut to one entry, so the layer has to find its weights in
    // the input itself: 1 + 4 + 9 + 16 = 30.
    inputs = {first(graph_of(model), inputs), 1};
    state_word(*graph_of(model), 0, 360) = 0;  // the layout of the weights' copy says nothing
    EXPECT_EQ(OpenNet(model).run({{1, 2, 3, 4}}), std::vector<float>{30});
}

TEST(OpenClMatrices, WeightsOfBytesAreConvertedBeforeTheyAreTransformed) {
    NEEDS_OPENCL();
    const auto layer = [](auto& b, auto x) { return conv(b, x, {.kernel = 3, .winograd_on_opencl = true}, some(9)); };
    Blobs model = model_of(layer, {1, 1, 3, 3}, DataType::f16);
    TarnTensor& weights = only_tensor(*graph_of(model), inner_layer(*graph_of(model), 0).constants);
    // A byte of 16 now means (16 - 10) × 0.5 = 3, and nine of them over an input of ones give 27.
    // Transforming the raw bytes first would lose the zero point.
    weights.type = DataType::u8, weights.zero_point = 10, weights.scale = 0.5f;
    std::fill_n(&model.weights[weights.data - 8], 9, std::byte{16});
    expect_near(OpenNet(model).run({std::vector<float>(9, 1)}), {27}, 1e-2f);
}
