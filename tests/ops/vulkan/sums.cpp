// What is particular to the Vulkan records that sum: weighted layers and norms. The table of operators has the rest.
#include "../open_net.h"
#include "../plain.h"
#include "common/check.h"
#include "engine/vulkan/pipeline_object.h"
#include "engine/vulkan/timing.h"
#include "ops/convolution/conv3d.h"
#include "ops/frame/vulkan/state.h"
#include "ops/matrix/matrix.h"
#include "ops/normalisation/norm_layers.h"
#include "ops/operators.h"
#include "support/test_gpu.h"

namespace {
// The parameter is the vendor that a test's device shall report. The fixture doesn't open that
// device; each test that needs one does so itself, since some also set limits of their own.
class VulkanSums : public testing::TestWithParam<uint32_t> {
    void SetUp() override { NEEDS_VULKAN(); }
};
INSTANTIATE_TEST_SUITE_P(, VulkanSums, testing::ValuesIn(both_modes), mode_name);

// The result of finish is dropped, so anything but 0 comes from a failure that guarded has caught
// while the model was written and its weights packed.
int status_of_building(const NetBuilder& b) {
    return guarded([&] { return b.finish(Backend::vulkan), 0; });
}

// The plain sum that the device is measured against, in double. pad_end is not read here: it
// counts only through the output shape, which the caller must have taken from the builder.
Plain by_definition(const Plain& in, Shape out, const Conv3dOptions& o, Floats weights, Floats bias) {
    const int inputs = in.shape.c / o.groups, taps = o.kernel.d * o.kernel.h * o.kernel.w;
    return Plain(out).fill([&](int n, int c, int y, int x, int z) {
        double sum = bias.empty() ? 0 : bias[size_t(c)];
        // One loop runs over the inputs of a group and the places in the window, with the window
        // innermost, which is also the order of the weights. In a window of 5 x 3 x 2, tap 17 is
        // across 1, down 2 and deep 2, as 2 x 6 + 2 x 2 + 1 = 17. With 6 outputs in 2 groups of 3
        // inputs, output 4 is in group 1 and reads channels 3 to 5.
        for (int term = 0; term < inputs * taps; ++term) {
            const int tap = term % taps, across = tap % o.kernel.w, down = tap / o.kernel.w % o.kernel.h,
                      deep = tap / o.kernel.w / o.kernel.h, channel = c / (out.c / o.groups) * inputs + term / taps;
            // A negative index stands for a place in a constant border. One such axis is enough
            // for the whole sample to take border_value.
            const int d = border_index(o.border, z * o.stride.d + deep * o.dilation.d - o.pad_begin.d, in.shape.d),
                      h = border_index(o.border, y * o.stride.h + down * o.dilation.h - o.pad_begin.h, in.shape.h),
                      w = border_index(o.border, x * o.stride.w + across * o.dilation.w - o.pad_begin.w, in.shape.w);
            sum += (std::min({d, h, w}) < 0 ? o.border_value : in(n, channel, h, w, d)) *
                   double{weights[size_t(c * inputs * taps + term)]};
        }
        // The bias is part of the sum before the activation, and the slope is that of the output
        // channel.
        return activated(sum, o.act, o.slopes.empty() ? 0 : o.slopes[size_t(c)]);
    });
}

// The stored bytes of the first layer's constant.
std::span<const std::byte> constant_in(Blobs& model, size_t i) {
    TarnNet* const net = reinterpret_cast<TarnNet*>(model.graph.data());
    return std::span(model.weights).subspan(constant(net, entries(net, net->layers)[0], i)->data - 8);
}
}

TEST_P(VulkanSums, NormsKeepASmallDeviationFromALargeMean) {
    const TestGpu gpu({.vendor = GetParam()});
    // Instance norm takes each channel's 102,400 values by themselves, group norm with one group
    // all 409,600 together; count follows that below.
    constexpr Shape shape = {1, 4, 320, 320};
    std::vector<float> x = fractions(shape.elements(), 1);
    // The squares are near a million, where 32-bit floats are about 0.06 apart. A variance taken
    // as the mean of the squares less the square of the mean would drown in that, as the
    // deviations are only of the order of 1.
    for (float& value : x) value = 1000 + std::sqrt(3.0f) * value;
    for (const bool grouped : {false, true}) {
        NetBuilder b;
        b.output(grouped ? group_norm(b, b.input(shape), 1) : instance_norm(b, b.input(shape)));
        const std::vector<float> y = OpenNet(b.finish(Backend::vulkan)).run({x});
        const size_t count = grouped ? x.size() : x.size() / 4;
        size_t wrong = 0;
        for (size_t first = 0; first < x.size(); first += count) {
            double mean = 0, variance = 0;
            for (size_t i = first; i < first + count; ++i) mean += x[i] / double(count);
            for (size_t i = first; i < first + count; ++i) variance += std::pow(x[i] - mean, 2) / double(count);
            // Written as not less than, so that NaN counts as wrong too. Counting gives one
            // message instead of up to 409,600.
            for (size_t i = first; i < first + count; ++i)
                wrong += !(std::abs(y[i] - (x[i] - mean) / std::sqrt(variance)) < 1e-2);
        }
        EXPECT_EQ(wrong, 0u) << (grouped ? "group norm" : "instance norm");
    }
}

TEST_P(VulkanSums, WeightsTooManyForAVolumeLieFlat) {
    // The limit is set low so that small weights exceed it: the cases have 600 weights for each of
    // 5 outputs, and 3 for each of 300.
    const TestGpu gpu({.vendor = GetParam(), .max_image_dim3d = 256});
    for (const DataType type : {DataType::f32, DataType::f16})
        for (const auto& [in, outputs] : {std::pair{Shape{2, 300, 1, 2}, 5}, {Shape{1, 3}, 300}}) {
            // An item is flattened, so its depth is all its elements: 300 x 1 x 2 = 600.
            const size_t depth = in.elements() / size_t(in.n), count = size_t(outputs);
            const std::vector<float> x = whole_numbers(in.elements(), 1), weights = whole_numbers(depth * count, 2);
            std::vector<float> wanted(size_t(in.n) * count);
            // The result runs over the outputs of one item, then the next: i / count is the item
            // and i % count the output.
            for (size_t i = 0; i < wanted.size(); ++i)
                for (size_t k = 0; k < depth; ++k)
                    wanted[i] += x[i / count * depth + k] * weights[i % count * depth + k];
            NetBuilder b(type);
            b.output(inner_product(b, b.input(in), {}, weights));
            OpenNet opened(b.finish(Backend::vulkan));
            // The sums must be right before the state is looked at. The values alone can't tell
            // which shader made them, so its name is read from the pipeline that the layer's state
            // holds, while the net is still open.
            ASSERT_EQ(opened.run({x}), wanted);
            const uint32_t state = at<TarnLayer>(opened.net, entries(opened.net, opened.net->layers)[0])->state;
            EXPECT_EQ(at<VulkanState>(opened.net, state)->pipeline.object->plan.shader, "innerproduct_2d");
        }
}

TEST_P(VulkanSums, NormsRefuseWhatTheyCannotDo) {
    const TestGpu gpu({.vendor = GetParam()});
    // Sets the variant in the layer's record. The one tensor stands in for all three inputs, since
    // only the refusal matters.
    const auto second_variant = [](NetBuilder& b, Tensor x) {
        return b.add<InstanceNormMadLayer>(op_instance_norm_mad, {{x, x, x}}, [](auto& l) { l.variant = 1; });
    };
    const struct {
        Tensor (*describe)(NetBuilder&, Tensor);
        int status;
        const char* text = "";
    } cases[] = {
        {[](NetBuilder& b, Tensor x) { return group_norm(b, x, 16); }, tarn_no_backend, "Unsupported channel size\n"},
        {[](NetBuilder& b, Tensor x) { return group_norm(b, x, 0); }, tarn_bad_argument},
        {[](NetBuilder& b, Tensor x) { return group_norm(b, x, 7); }, tarn_bad_argument},
        {second_variant, tarn_bad_argument},
    };
    for (const auto& c : cases) {
        NetBuilder b;
        // Of 32 channels, 16 groups get only 2 each, and 7 groups don't divide them. Zero groups
        // must be refused before anything is divided by them.
        b.output(c.describe(b, b.input({1, 32, 1, 2})));
        // Capturing starts before the net is opened, because the message may come there or in the
        // run. The cases without a text must print nothing.
        testing::internal::CaptureStdout();
        OpenNet opened(b.finish(Backend::vulkan));
        if (!opened.status) opened.run({std::vector<float>(64)});
        EXPECT_EQ(testing::internal::GetCapturedStdout(), c.text);
        EXPECT_EQ(opened.status, c.status) << &c - cases;
    }
}

// Each layer's reference is fed with what the device has made of the layer before.
TEST_P(VulkanSums, ANetOfBytesIsWithinAStepInEachLayer) {
    const TestGpu gpu({.vendor = GetParam()});
    // Enough for the deconvolution, 6 x 6 channels with a 4 x 4 window. The convolution takes the
    // first 270 of them, so the two extremes at the front count for both layers.
    std::vector<float> weights = whole_numbers(6 * 6 * 16, 1);
    // From -127 to 128 are 255 steps, as many as a byte has, so whole weights are stored without
    // rounding.
    weights[0] = -127, weights[1] = 128;                  // so that a step is 1
    const Floats of_conv = Floats(weights).first(6 * 5 * 9), of_deconv = weights;
    const ConvOptions gather = {.kernel = 3, .stride = 2, .pad = 1, .act = Act::relu};
    const DeconvOptions spread = {.kernel = 4, .stride = 2, .pad = 1};
    NetBuilder b(DataType::u8);
    const Tensor x = b.input({1, 5, 9, 13}, {.range = Range{-1, 2}});
    const Tensor y = b.fix(conv(b, x, gather, of_conv), {.range = Range{-20, 300}});
    const Tensor z = b.fix(deconv(b, y, spread, of_deconv), {.range = Range{-30000, 40000}});
    // The middle tensor is an output as well, so that its bytes can be read and fed to the second
    // layer's reference.
    b.output(y), b.output(z);
    OpenNet opened(b.finish(Backend::vulkan));
    ASSERT_EQ(opened.status, 0);

    std::vector<uint8_t> bytes[] = {std::vector<uint8_t>(b.shape(x).elements()),
                                    std::vector<uint8_t>(b.shape(y).elements()),
                                    std::vector<uint8_t>(b.shape(z).elements())};
    // The product is meant to wrap at 256, which scatters the input over the range of a byte.
    for (size_t i = 0; i < bytes[0].size(); ++i) bytes[0][i] = uint8_t(i * i * 37 + i);
    Tarn_Net_SetInputData(opened.net, 0, bytes[0].data());
    for (const uint32_t i : {0u, 1u}) Tarn_Net_SetOutputData(opened.net, i, bytes[i + 1].data());
    ASSERT_EQ(Tarn_Net_Forward(opened.net, nullptr), 0);
    // The steps are read from the opened net, so the reference converts with the scale that the
    // layers themselves use.
    const auto steps = [&](Tensor t) { return quantisation(tensor_at(opened.net, t.place)); };
    const auto real = [&](Tensor t, const std::vector<uint8_t>& stored) {
        Plain values(b.shape(t));
        std::ranges::transform(stored, values.data.begin(), [&](uint8_t q) { return float(steps(t).real(q)); });
        return values;
    };
    // The true value is brought into steps and compared with the stored byte, so the tolerance of
    // 1 is one step of that tensor, whatever its range.
    const auto expect_near = [&](Tensor t, const std::vector<uint8_t>& stored, const Plain& truth) {
        for (size_t i = 0; i < stored.size(); ++i) ASSERT_NEAR(stored[i], steps(t).whole<uint8_t>(truth.data[i]), 1);
    };
    expect_near(y, bytes[1], plain_conv(real(x, bytes[0]), b.shape(y), gather, of_conv, {}));
    expect_near(z, bytes[2], plain_deconv(real(y, bytes[1]), b.shape(z), spread, of_deconv, {}));
}

// Planes come in, a first layer pads them to a depth of 4, and the one under test brings that down to 1 again. The
// first one's results are whole numbers that every type holds exactly.
TEST_P(VulkanSums, VolumesAreConvolvedAndTimed) {
    using enum BorderMode;
    const OpenTestGpu gpu(GetParam());
    const std::vector<float> slopes = {2, -1, 3, 1, 0, 2};
    // One plane with 3 more on each side is 7 deep, and a window of 4 leaves 4. Each of these
    // depths meets the plane with just one tap, so its value is a single product.
    const Conv3dOptions deepen = {.kernel = {4, 1, 1}, .pad_begin = {3, 0, 0}, .pad_end = {3, 0, 0}, .groups = 6};
    // Both bring the depth of 4 to 1: the first has 4 + 1 places for a window of 5, the second 4 +
    // 2 for a window that dilation stretches to 5, with a stride of 3.
    const Conv3dOptions cases[] = {
        {.kernel = {5, 3, 2}, .pad_begin = {1, 1, 0}, .pad_end = {0, 1, 2}, .border_value = 2, .act = Act::prelu},
        {.kernel = 3, .stride = {3, 2, 1}, .dilation = {2, 1, 2}, .pad_begin = 2, .border = reflect, .groups = 2},
    };
    for (const DataType type : {DataType::f32, DataType::f16, DataType::u8, DataType::i16})
        for (Conv3dOptions o : cases) {
            SCOPED_TRACE(testing::Message() << "type " << int(type) << ", groups " << o.groups);
            o.slopes = slopes;
            // For bytes 255 wide and for words 65535, so a step is 1 in either and whole numbers
            // between the ends are stored exactly. The results need the wide range, where a byte's
            // step is about 27.
            const Range exact = {-100, type == DataType::u8 ? 155.0f : 65435.0f}, wide = {-4000, 3000};
            Plain x({2, 6, 3, 5});
            x.data = whole_numbers(x.data.size(), 1);
            std::vector<float> first = whole_numbers(6 * 4, 2), bias = whole_numbers(6, 4);
            std::vector<float> weights = whole_numbers(size_t(36 / o.groups * o.kernel.d * o.kernel.h * o.kernel.w), 3);
            first[0] = weights[0] = -127, first[1] = weights[1] = 128;            // so that a step is 1
            // The weights -127 and 128 of the first layer meet only channel 0, which is 3 x 5 = 15
            // values at 0 and, one item of 6 x 15 = 90 further, at 90. With zeros there, their
            // products can't leave the exact range.
            std::fill_n(x.data.begin(), 15, 0), std::fill_n(x.data.begin() + 90, 15, 0);      // which that spares

            NetBuilder b(type);
            const Tensor deep = b.fix(conv3d(b, b.input(x.shape, {.range = exact}), deepen, first), {.range = exact});
            const Tensor y = b.fix(conv3d(b, deep, o, weights, bias), {.layout = TarnLayout::nchw, .range = wide});
            b.output(y);
            // The first layer's results are exact on the device, so the second reference may start
            // from the computed middle instead of one read back.
            const Plain middle = by_definition(x, b.shape(deep), deepen, first, {});
            const Plain truth = by_definition(middle, b.shape(y), o, weights, bias);

            OpenNet opened(b.finish(Backend::vulkan));
            ASSERT_EQ(opened.status, 0);
            const DataType host = is_quantised(type) ? type : DataType::f32;
            Constant in(Role::as_given, x.data, x.shape), wanted(Role::as_given, truth.data, truth.shape);
            in.store_as(host, quantisation(exact, type == DataType::u8 ? type : DataType::i16));
            wanted.store_as(host, quantisation(tensor_at(opened.net, y.place)));
            // The copy gives the output its size and type; the pattern then replaces its values,
            // so an element that the net never writes can't pass as right.
            Constant out = wanted;
            std::ranges::fill(out.bytes, std::byte{0x55});
            Tarn_Net_SetInputData(opened.net, 0, in.bytes.data());
            Tarn_Net_SetOutputData(opened.net, 0, out.bytes.data());
            // Drops the times gathered so far, so that the names found below come from this
            // forward alone.
            tarn_vk_kernel_time_report(nullptr, true);
            ASSERT_EQ(Tarn_Net_Forward(opened.net, nullptr), 0);
            for (size_t i = 0; i < truth.data.size(); ++i)
                switch (type) {
                case DataType::u8: ASSERT_NEAR(out.elements<uint8_t>()[i], wanted.elements<uint8_t>()[i], 1); break;
                case DataType::i16: ASSERT_NEAR(out.elements<uint16_t>()[i], wanted.elements<uint16_t>()[i], 1); break;
                // The exact sum rounded to a half once, so an intermediate rounding that changes
                // the result would show.
                case DataType::f16: ASSERT_EQ(out.elements<float>()[i], float(Half(truth.data[i]))); break;
                default: ASSERT_EQ(out.elements<float>()[i], truth.data[i]);
                }

            const TarnVkKernelTimes times = tarn_vk_kernel_times();
            EXPECT_TRUE(times.by_name.contains("conv3d_w1h1d1"));
            // Here constant is the border mode brought in by the using enum, not the function that
            // constant_in calls. The first layer pads with the default border in each case, so
            // without buffers a constant border must need no pass of its own in either layer.
            EXPECT_EQ(times.by_name.contains("pad3d"), GetParam() == with_buffers || o.border != constant);
            tarn_vk_kernel_time_report(nullptr, true);
            EXPECT_TRUE(tarn_vk_kernel_times().by_name.empty());
        }
}

TEST(VulkanPacking, CellsOfBytesHaveTheirOwnOrderInEachLayer) {
    // The weights span 0 to 1, so the single 1 is stored as byte 255 and can be found among the
    // zeros.
    std::vector<float> weights(5 * 3);
    weights[4 * 3 + 2] = 1;                               // of output 4 and input 2
    for (const bool convolves : {false, true}) {
        NetBuilder b(DataType::u8);
        const Tensor x = b.input({1, 3}, {.range = Range{-1, 1}});
        const Tensor y = convolves ? conv(b, x, {}, weights) : inner_product(b, x, {}, weights);
        b.output(b.fix(y, {.range = Range{-1, 1}}));
        Blobs model = b.finish(Backend::vulkan);
        const std::span<const std::byte> packed = constant_in(model, 0);
        // Output 4 opens the second cell of 4 x 4 bytes, at 16. Within a cell the convolution has
        // the inputs innermost, 0 x 4 + 2, which gives 18; the inner product has the outputs
        // innermost, 2 x 4 + 0, which gives 24.
        EXPECT_EQ(std::ranges::find(packed, std::byte{255}) - packed.begin(), convolves ? 18 : 24);
    }
}

TEST(VulkanPacking, RefusesABiasBeyond32BitsAndOtherLayouts) {
    const std::vector<float> ones(300, 1);
    const Format range = {.range = Range{-1, 1}};
    // 200 inputs fold 1,671,168,000 into the bias, below the 2,147,483,647 that a signed 32-bit
    // number holds; 300 would fold 2,506,752,000.
    for (const auto& [inputs, status] : {std::pair{200, tarn_ok}, {300, tarn_bad_argument}}) {
        NetBuilder b(DataType::i16);                      // each product folds 32,768 × 255 into the bias
        b.output(b.fix(conv(b, b.input({1, inputs}, range), {}, Floats(ones).first(size_t(inputs))), range));
        EXPECT_EQ(status_of_building(b), status);
    }
    NetBuilder b;
    b.output(inner_product(b, b.input({1, 300}, {.layout = TarnLayout::nhwc}), {}, ones));
    // The layout is refused while the model is written, so the message appears with no net opened.
    testing::internal::CaptureStdout();
    EXPECT_EQ(status_of_building(b), tarn_unsupported);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "Unsupported data layout in InnerProduct Op!\n");
}
