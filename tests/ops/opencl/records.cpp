// What OpenCL's records do beyond the table of operators: what the CPU lacks, what only a stored model says, refusals.
#include "../plain.h"
#include "../test_net.h"
#include "common/check.h"
#include "ops/elements/elements.h"
#include "ops/movement/movement.h"
#include "ops/normalisation/normalisation.h"
#include "pool.h"
#include "runs.h"
#include "support/opencl.h"

namespace {
using Describe = std::function<Tensor(NetBuilder&, Tensor)>;

Blobs model_of(const Describe& describe, const Shape& input, Backend backend = Backend::opencl,
               DataType type = DataType::f32) {
    NetBuilder b(type);
    b.output(describe(b, b.input(input, {.range = Range{0, 1}})));
    return b.finish(backend);
}

Plain numbers(const Shape& shape, unsigned seed) {
    Plain values(shape);
    values.data = whole_numbers(shape.elements(), seed);
    return values;
}

// Of a layer with these inputs.
std::vector<float> result_of(const std::vector<Plain>& inputs,
                             const std::function<Tensor(NetBuilder&, const std::vector<Tensor>&)>& describe) {
    NetBuilder b;
    std::vector<Tensor> tensors;
    std::vector<std::vector<float>> data;
    for (const Plain& input : inputs) tensors.push_back(b.input(input.shape)), data.push_back(input.data);
    b.output(describe(b, tensors));
    OpenNet opened(b.finish(Backend::opencl));
    if (opened.net) fill_pool_with_nan(opened.net);
    return opened.run(data);
}

const std::vector<float> many = whole_numbers(4096, 1);
Floats some(size_t count) { return Floats(many).first(count); }
}

TEST(OpenClRecords, EltwiseKeepsTheOrderOfOperandsOfAnySize) {
    NEEDS_OPENCL();
    const ClReference runtime;
    const Shape whole = {2, 4, 3, 5}, each = {2, 4, 1, 1}, fewer = {2, 2, 3, 5}, deep = {2, 4, 3, 5, 3};
    const std::vector<Shape> operands[] = {
        {each, whole}, {fewer, whole}, {whole, {1, 1, 1, 1}}, {deep, whole}, {deep, each}, {deep, fewer},
        {each, each, whole}, {each, whole, fewer, whole, whole, each, fewer, whole},
    };
    for (const std::vector<Shape>& shapes : operands)
        for (const Combine operation : {Combine::difference, Combine::min}) {
            std::vector<Plain> inputs;
            for (const Shape& shape : shapes) inputs.push_back(numbers(shape, unsigned(inputs.size())));
            Plain wanted(shapes[0].d > 1 ? deep : whole);
            wanted.fill([&](int n, int c, int y, int x, int z) {
                float so_far = 0;
                for (const Plain& input : inputs) {
                    const Shape& s = input.shape;
                    const float value = input(n % s.n, c * s.c / 4, y % s.h, x % s.w, z % s.d);
                    so_far = &input == &inputs[0]        ? value
                             : operation == Combine::min ? std::min(so_far, value)
                                                         : so_far - value;
                }
                return activated(so_far, Act::prelu, many[size_t(c)]);
            });
            const auto describe = [&](NetBuilder& b, const std::vector<Tensor>& all) {
                return eltwise(b, all, operation, {.act = Act::prelu, .slopes = some(4)});
            };
            EXPECT_EQ(result_of(inputs, describe), wanted.data) << &shapes - operands;
        }
}

TEST(OpenClRecords, ConcatJoinsAlongEveryAxisOfAVolume) {
    NEEDS_OPENCL();
    const ClReference runtime;
    for (const Dimension axis : {dim_n, dim_c, dim_d, dim_h, dim_w}) {
        std::vector<Plain> parts;
        Shape shape = {2, 3, 2, 5, 3};
        for (unsigned i = 0; i < 17; ++i) shape[axis] = 2 + int(i) % 2, parts.push_back(numbers(shape, i));
        shape[axis] = 42;
        Plain wanted(shape);
        wanted.fill([&](int n, int c, int y, int x, int z) {
            Shape at = {n, c, y, x, z};
            const Plain* part = parts.data();
            while (at[axis] >= part->shape[axis]) at[axis] -= part++->shape[axis];
            return (*part)(at.n, at.c, at.h, at.w, at.d);
        });
        EXPECT_EQ(result_of(parts, [&](NetBuilder& b, const auto& all) { return concat(b, all, axis); }), wanted.data);
    }

    const std::vector<float> added = {8, 9};
    Blobs model = model_of([&](NetBuilder& b, Tensor x) {
        return concat(b, {x, x}, dim_w, {.constant = added, .constant_shape = {1, 1, 1, 2}});
    }, {1, 1, 1, 1});
    parameter(*graph_of(model), 0, 88) = 1;    // the constant comes first
    EXPECT_EQ(OpenNet(model).run({{5}}), (std::vector<float>{8, 9, 5, 5}));
}

TEST(OpenClRecords, EveryEntryPointOfAKernelGivesTheSame) {
    NEEDS_OPENCL();
    const ClReference runtime;
    const Describe layers[] = {
        [](NetBuilder& b, Tensor x) { return conv(b, x, {.kernel = 3}, some(5 * 18)); },
        [](NetBuilder& b, Tensor x) { return conv(b, x, {.kernel = 2}, some(5 * 8)); },
        [](NetBuilder& b, Tensor x) { return conv(b, x, {.kernel = 2, .stride = 2}, some(5 * 8)); },
        [](NetBuilder& b, Tensor x) { return deconv(b, x, {.kernel = 4, .stride = 2}, some(3 * 32)); },
        [](NetBuilder& b, Tensor x) { return deconv(b, x, {.kernel = 4, .stride = 2, .pad = 1}, some(3 * 32)); },
    };
    for (const Describe& layer : layers)
        for (const Shape& shape : {Shape{2, 2, 7, 11}, Shape{2, 2, 8, 12}}) {
            const std::vector<float> input = whole_numbers(shape.elements(), 2);
            const std::vector<float> wanted = OpenNet(model_of(layer, shape, Backend::cpu)).run({input});
            for (const uint32_t variant : {1, 2}) {
                Blobs model = model_of(layer, shape, Backend::opencl, DataType::f16);
                state_word(*graph_of(model), 0, 4 + offsetof(TarnClKernelHandle, variant)) = variant;
                OpenNet opened(model);
                fill_pool_with_nan(opened.net);
                EXPECT_EQ(opened.run({input}), wanted) << &layer - layers << ", variant " << variant;
            }
        }
}

TEST(OpenClRecords, ConstantsOfBytesBecomeHalves) {
    NEEDS_OPENCL();
    for (const int groups : {1, 2}) {          // with two, the weights are laid out anew afterwards
        Blobs model = model_of([&](NetBuilder& b, Tensor x) {
            return conv(b, x, {.kernel = {1, 3}, .groups = groups}, some(6));
        }, {1, 2, 1, 3}, Backend::opencl, DataType::f16);
        TarnTensor& weights = only_tensor(*graph_of(model), inner_layer(*graph_of(model), 0).constants);
        weights.type = DataType::u8, weights.zero_point = 10, weights.scale = 0.5f;
        const uint8_t bytes[] = {12, 14, 16, 8, 10, 30};
        std::memcpy(&model.weights[weights.data - 8], bytes, sizeof bytes);
        EXPECT_EQ(OpenNet(model).run({{1, 1, 1, 2, 2, 2}}),
                  groups == 1 ? std::vector<float>{24} : (std::vector<float>{6, 18}));
    }
}

TEST(OpenClRecords, PadsFollowTheInputWhileTheKernelsNameFits) {
    NEEDS_OPENCL();
    const ClReference runtime;
    constexpr PadMode same = PadMode::same;
    struct Row {
        Describe layer;
        int status_at_odd_size;
    };
    const Row rows[] = {
        {[](NetBuilder& b, Tensor x) { return conv(b, x, {.kernel = 2, .stride = 2, .pad_mode = same}, some(8)); }, 0},
        {[](NetBuilder& b, Tensor x) { return deconv(b, x, {.kernel = 3, .stride = 2, .pad_mode = same}, some(18)); },
         0},
        {[](NetBuilder& b, Tensor x) { return pool(b, x, {.window = 2, .stride = 2, .rounding = PoolRounding::up}); },
         0},
        {[](NetBuilder& b, Tensor x) {
             return pool(b, x, {.kind = PoolKind::average, .window = 3, .stride = 2, .pad_mode = same});
         }, 0},
        {[](NetBuilder& b, Tensor x) {
             return conv(b, x, {.kernel = 3, .stride = 2, .pad_mode = same, .groups = 2}, some(18));
         }, tarn_bad_argument},
        {[](NetBuilder& b, Tensor x) { return conv(b, x, {.kernel = 8, .groups = 2}, some(128)); }, tarn_bad_argument},
    };
    constexpr Shape even = {1, 2, 8, 8}, odd = {1, 2, 5, 7};
    for (const Row& row : rows) {
        SCOPED_TRACE(&row - rows);
        OpenNet opened(model_of(row.layer, even)), on_cpu(model_of(row.layer, even, Backend::cpu));
        const std::vector<float> at_odd_size = run_at(opened, odd);
        EXPECT_EQ(opened.status, row.status_at_odd_size);
        if (!opened.status) expect_near(at_odd_size, run_at(on_cpu, odd));
        expect_near(run_at(opened, even), run_at(on_cpu, even));
    }
}

TEST(OpenClRecords, TheBuilderRefusesWhatNoneCanRun) {
    struct Refusal {
        const char* what;
        int status;
        Describe layer;                        // on an input of 1 x 4 x 5 x 6
        DataType type = DataType::f32;
    };
    const Refusal refusals[] = {
        {"an index of maxima", tarn_unsupported,
         [](auto& b, auto x) { return pool_with_index(b, x, {.window = 2})[1]; }},
        {"bytes", tarn_unsupported, [](auto& b, auto x) { return shuffle_channel(b, x, 2); }, DataType::u8},
        {"16 bits", tarn_unsupported, [](auto& b, auto x) { return shuffle_channel(b, x, 2); }, DataType::i16},
        {"output ahead of a deconvolution's result", tarn_unsupported,
         [](auto& b, auto x) {
             return deconv(b, x, {.kernel = 2, .stride = 2, .out_pad = {1, 0, 0, 0}}, some(16));
         }},
        {"nine operands", tarn_bad_argument,
         [](auto& b, auto x) { return eltwise(b, std::vector(9, x), Combine::sum); }},
        {"eighteen parts", tarn_bad_argument, [](auto& b, auto x) { return concat(b, std::vector(18, x)); }},
        {"parts of different planes", tarn_bad_argument,
         [](auto& b, auto x) {
             return concat(b, {x, b.input({1, 4, 5, 7})});
         }},
        {"channels that don't divide", tarn_bad_argument,
         [](auto& b, auto x) {
             return eltwise(b, {x, b.input({1, 3, 5, 6})}, Combine::product);
         }},
        {"groups that don't divide", tarn_bad_argument, [](auto& b, auto x) { return shuffle_channel(b, x, 3); }},
        {"a stride that hides that the window is too large", tarn_bad_argument,
         [](auto& b, auto x) { return conv(b, x, {.kernel = 7, .stride = 3}, some(196)); }},
        {"too few slopes", tarn_bad_argument,
         [](auto& b, auto x) { return scale(b, x, some(4), {}, Act::prelu, some(3)); }},
    };
    for (const Refusal& refusal : refusals) {
        const auto write = [&] { return model_of(refusal.layer, {1, 4, 5, 6}, Backend::opencl, refusal.type), 0; };
        EXPECT_EQ(guarded(write), refusal.status) << refusal.what;
    }
}
