// The kernels beside the windows, on rows that leave a work item with more or less than its share, against the CPU.
#include "engine/opencl/runtime.h"
#include "ops/elements/elements.h"
#include "ops/movement/movement.h"
#include "ops/normalisation/normalisation.h"
#include "ops/windows/windows.h"
#include "pool.h"
#include "runs.h"
#include "support/opencl.h"

namespace {
// 36 channels divide evenly in every layer below: depth to space with blocks of 2 leaves 36 / 4 =
// 9, blocks of 3 leave 36 / 9 = 4, and the shuffle makes 3 groups of 12.
constexpr int items = 2, channels = 36, rows = 3;
// Reaches the scalar layer in two ways: as the second input of the OpenCL net, and as one equal
// factor per channel in the net for the CPU.
constexpr float second_input = 0.75f;

const std::vector<float> factors = fractions(channels, 5);

Tensor mean_of_planes(NetBuilder& b, Tensor x) { return pool(b, x, {.kind = PoolKind::average, .whole_plane = true}); }
Tensor over_rows(NetBuilder& b, Tensor x, PoolKind kind) {
    return pool(b, x, {.kind = kind, .window = {1, b.shape(x).w}});
}

// An entry without a third member gives both backends the same net, because for_the_cpu starts as
// a copy of describe. Only eltwise_matrix_scalar has a description of its own for the CPU.
const struct {
    const char* kernel;
    Tensor (*describe)(NetBuilder&, Tensor);
    Tensor (*for_the_cpu)(NetBuilder&, Tensor) = describe;
} layers[] = {
    {"global_pooling_ave", mean_of_planes},
    {"global_pooling_max", [](auto& b, auto x) { return pool(b, x, {.whole_plane = true}); }},
    {"global_pooling_ave_axis_w", [](auto& b, auto x) { return over_rows(b, x, PoolKind::average); }},
    {"global_pooling_max_axis_w", [](auto& b, auto x) { return over_rows(b, x, PoolKind::max); }},
    {"resize_bilinear",
     [](auto& b, auto x) { return resize_bilinear(b, x, {5, 2 * b.shape(x).w + 1}, Samples::in_the_middle); }},
    {"eltwise_matrix_matrix", [](auto& b, auto x) { return eltwise(b, {x, hardswish(b, x)}, Combine::sum); }},
    {"eltwise_matrix_vector", [](auto& b, auto x) { return eltwise(b, {x, mean_of_planes(b, x)}, Combine::product); }},
    {"eltwise_matrix_scalar", [](auto& b, auto x) { return eltwise(b, {x, b.input({})}, Combine::product); },
     [](auto& b, auto x) { return scale(b, x, std::vector(channels, second_input)); }},
    {"sigmoid", [](auto& b, auto x) { return sigmoid(b, x); }},
    {"scale", [](auto& b, auto x) { return scale(b, x, factors, factors); }},
    {"concat_common", [](auto& b, auto x) { return concat(b, {x, sigmoid(b, x)}, dim_h); }},
    {"concat_axis_w", [](auto& b, auto x) { return concat(b, {x, sigmoid(b, x)}, dim_w); }},
    {"depth2space", [](auto& b, auto x) { return depth_to_space(b, x, 2); }},
    {"depth2space_common", [](auto& b, auto x) { return depth_to_space(b, x, 3, DepthOrder::channels_first); }},
    {"shuffle_channel", [](auto& b, auto x) { return shuffle_channel(b, x, 3); }},
    {"softmax_axis_c", [](auto& b, auto x) { return softmax(b, x, dim_c); }},
    {"softmax_axis_h", [](auto& b, auto x) { return softmax(b, x, dim_h); }},
    {"softmax_axis_w", [](auto& b, auto x) { return softmax(b, x, dim_w); }},
};
}

// Each width is one more than a multiple of four, so a kernel that takes four columns at a time is
// left with a single one at the end: 13 = 3 * 4 + 1.
TEST(OpenClWidths, EveryKernelAgreesWithTheCpu) {
    NEEDS_OPENCL();
    const ClReference runtime;
    for (const auto& layer : layers)
        for (const int width : {1, 5, 13, 33}) {
            SCOPED_TRACE(testing::Message() << layer.kernel << ' ' << width);
            const Shape shape = {items, channels, rows, width};
            // Builds the net anew for each backend and type. Both inputs are handed over each
            // time, although only the scalar layer declares the second.
            const auto run = [&](Backend backend, DataType type) {
                NetBuilder b(type);
                b.output((backend == Backend::cpu ? layer.for_the_cpu : layer.describe)(b, b.input(shape)));
                OpenNet opened(b.finish(backend));
                // Has to come between opening and running: a kernel that reads pool memory nobody
                // has written then carries NaN into the result, and NaN is near nothing.
                if (opened.net && backend == Backend::opencl) fill_pool_with_nan(opened.net);
                const std::vector<float> result = opened.run({fractions(shape.elements(), 2), {second_input}});
                EXPECT_EQ(opened.status, tarn_ok);
                return result;
            };
            const std::vector<float> wanted = run(Backend::cpu, DataType::f32);
            expect_near(run(Backend::opencl, DataType::f32), wanted);
            // Half floats between 1 and 2 lie 2^-10, about 0.001, apart, so the tolerance is two
            // such steps.
            expect_near(run(Backend::opencl, DataType::f16), wanted, 2e-3f);
            // Equal numbers don't tell which kernel made them. This fails if the layer went to
            // another one, for instance if no program "sigmoid_buffer" was built.
            EXPECT_TRUE(tarn_cl_runtime().programs.contains({layer.kernel + std::string("_buffer"), 0}));
        }
}
