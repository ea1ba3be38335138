// Numbers from a net's data that become addresses. These tests run under Oclgrind too, which sees every one.
#include "../open_net.h"
#include "../plain.h"
#include "ops/movement/movement.h"
#include "ops/windows/windows.h"
#include "pool.h"
#include "support/opencl.h"

namespace {
// 2^31 is the first float above the int32 range, while -2^31 just fits. 3e38 is finite as f32 but
// far beyond the largest f16, 65504.
constexpr float wild[] = {0x1p31f, -0x1p31f, INFINITY, -INFINITY, NAN, -NAN, 3e38f, -1};

TarnTensor& input_tensor(TarnNet* net, size_t i) { return output(net, entries(net, net->inputs)[i]); }
}

TEST(OpenClWildData, IndicesAreClamped) {
    NEEDS_OPENCL();
    const ClReference runtime;
    for (const DataType type : {DataType::f32, DataType::i32}) {
        NetBuilder b;
        const Tensor x = b.input({1, 1, 1, 3}), indices = b.input({1, 1, 1, 8}, {.type = type});
        b.output(gather(b, x, indices, dim_w));
        OpenNet opened(b.finish(Backend::opencl));
        ASSERT_EQ(opened.status, 0);
        // No edge takes int32: the indices go straight into their memory.
        constexpr int32_t whole[] = {INT32_MAX, INT32_MIN, 3, -2, 1 << 30, -(1 << 30), 2, -1};
        // Eight elements of four bytes make one row of 32 bytes, whether they are floats or
        // integers.
        const ClPitches row = {sizeof whole, sizeof whole, sizeof whole};
        ASSERT_EQ(tarn_cl_mem_write({1, sizeof whole}, type == DataType::i32 ? static_cast<const void*>(whole) : wild,
                                    row, tarn_cl_tensor_memory(input_tensor(opened.net, 1)), row), 0);
        // Only x is passed, so the indices written above stay in place. Both rows alternate
        // between too high and too low: 3 is one past the end and gives the last element, 7; -2
        // gives the first, 5. NaN is expected to count as high and -NaN as low.
        EXPECT_EQ(opened.run({{5, 6, 7}}), (std::vector<float>{7, 5, 7, 5, 7, 5, 7, 5}));
    }
}

TEST(OpenClWildData, CoordinatesAreClamped) {
    NEEDS_OPENCL();
    const ClReference runtime;
    // The i / 8 shifts the list by one after every eight values. Without it a number at an even
    // place would be the first coordinate of each pair and never the second.
    const auto repeated = [](Shape shape) {
        std::vector<float> values(shape.elements());
        for (size_t i = 0; i < values.size(); ++i) values[i] = wild[(i + i / 8) % std::size(wild)];
        return values;
    };
    // Every sample is 1, and so is every mean of samples.
    for (const DataType type : {DataType::f32, DataType::f16}) {
        for (const GridOutside outside : {GridOutside::zeros, GridOutside::border, GridOutside::reflection})
            for (const Shape grid : {Shape{1, 4, 8, 2}, Shape{1, 2, 8, 3, 2}}) {
                NetBuilder b(type);
                // The input takes its depth from the grid, so the grid with three coordinates per
                // point samples a volume of depth 2.
                const Shape shape = {1, 1, 3, 5, grid.d};
                const Tensor x = b.input(shape);
                b.output(grid_sample(b, x, b.input(grid), {.outside = outside}));
                OpenNet opened(b.finish(Backend::opencl));
                // The comparison yields 0 for zeros and 1 otherwise. No point has -1 in more than
                // one coordinate, so at least one of the others is far outside or no number.
                for (const float value : opened.run({std::vector<float>(shape.elements(), 1), repeated(grid)}))
                    EXPECT_NEAR(value, outside != GridOutside::zeros, 1e-3);
            }
        NetBuilder b(type);
        const Tensor grid = b.input({1, 4, 2, 2}), guide = b.input({1, 1, 2, 8});
        b.output(bilateral_slice(b, grid, guide, b.input({1, 1, 2, 8}), 4, false));
        // Serves two inputs of 16 elements: the grid, 4 * 2 * 2, and the image, 2 * 8. Only the
        // guide is wild.
        const std::vector<float> ones(16, 1);
        for (const float value : OpenNet(b.finish(Backend::opencl)).run({ones, repeated({1, 1, 2, 8}), ones}))
            EXPECT_NEAR(value, 1, 1e-3);
    }
}
