// Whole layers of convolution against the plain sum. The numbers are whole, so the results have to be equal.
#include <random>

#include "common/check.h"
#include "open_net.h"
#include "ops/convolution/cpu_layer.h"
#include "ops/convolution/deconvolution.h"
#include "ops/movement/movement.h"
#include "plain.h"
#include "platform/memory.h"

namespace {
// Each test that loops over this list has to cope with f16 on a machine without half arithmetic,
// where a run is refused and gives no result to compare.
constexpr DataType types[] = {DataType::f32, DataType::f16, DataType::u8};

// One layer and the input it is given. The groups have to divide the channels, since depth()
// divides without a remainder check.
struct Case {
    int channels, out_channels, height, width;
    ConvOptions options;
    // The shape lists leave these two out in the usual case, so they stay last, behind the
    // options.
    int items = 1;
    bool has_bias = true;

    Shape in() const { return {items, channels, height, width}; }
    // Weights that feed one output channel: 8 channels in 2 groups under a 3 x 3 window make 4 * 9
    // = 36. Times out_channels it is the length of the whole weight vector.
    size_t depth() const { return size_t(channels / options.groups * options.kernel.h * options.kernel.w); }
};

// Builds a net of one layer and compares its result with plain_conv on the same numbers, for f32
// and f16. Equality is exact, without a tolerance, so the numbers and their sums must be
// representable in the type.
void expect_plain_reals(DataType type, const Case& c) {
    const std::vector<float> w = whole_numbers(size_t(c.out_channels) * c.depth(), 1);
    // An empty vector stands for a layer without bias, both for the builder and for the plain sum.
    const std::vector<float> bias = whole_numbers(c.has_bias ? size_t(c.out_channels) : 0, 2);
    Plain x(c.in());
    x.data = whole_numbers(x.data.size(), 3);
    NetBuilder b(type);
    const Tensor y = conv(b, b.input(x.shape), c.options, w, bias);
    b.output(y);
    OpenNet opened(b.finish(Backend::cpu));
    const std::vector<float> result = opened.run({x.data});
    // Only f16 depends on the processor. Without half arithmetic the run has to end with
    // tarn_unsupported, and the result is then left uncompared.
    const bool can = type == DataType::f32 || has_half_arithmetic();
    ASSERT_EQ(opened.status, can ? tarn_ok : tarn_unsupported);
    EXPECT_TRUE(!can || result == plain_conv(x, b.shape(y), c.options, w, bias).data);
}

// All 256 steps around a zero point, both ends among them.
void draw_bytes(std::span<float> values, int zero_point, int step, std::mt19937& random) {
    // The cast comes before the subtraction because the generator's numbers are unsigned, and a
    // byte below the zero point would wrap around instead of turning negative. With zero point 117
    // and step 1 the byte 100 becomes -17.
    for (float& v : values) v = float((int(random() % 256) - zero_point) * step);
    values.front() = float(-zero_point * step);
    // In a span of one value this overwrites the line before, so the upper end is what remains. An
    // empty span is not allowed.
    values.back() = float((255 - zero_point) * step);
}

// All scales are powers of two, so that multipliers are exact. The output's range cuts off some of the results.
void expect_plain_bytes(const Case& c) {
    // Three different zero points, none of them 0 or 128, so that one taken for another or left
    // out changes the sums.
    constexpr int in_zero = 117, weight_zero = 139, out_zero = 93;
    std::mt19937 random(1);
    Plain x(c.in());
    draw_bytes(x.data, in_zero, 1, random);
    std::vector<float> w(size_t(c.out_channels) * c.depth()), bias(c.has_bias ? size_t(c.out_channels) : 0);
    // One range for all weights, or one for each output: output 0 has zero point 139 and step 1,
    // output 1 has 134 and step 2, output 2 has 129 and step 1. The zero point stays within a byte
    // up to output 27.
    if (!c.options.per_channel) draw_bytes(w, weight_zero, 1, random);
    else
        for (int o = 0; o < c.out_channels; ++o)
            draw_bytes(std::span(w).subspan(size_t(o) * c.depth(), c.depth()), weight_zero - 5 * o, 1 + o % 2, random);
    // Even numbers from -4000 to 4000, hence whole multiples of input step times weight step,
    // whether that is 1 or 2.
    for (float& v : bias) v = float(random() % 4001) * 2 - 4000;
    // A sum of random products grows about with the root of their count, so the output's step
    // follows it. For a depth of 9 that is 100 * 3 = 300, whose nearest power of two by exponent
    // is 256; for 45 it is 671, which becomes 512.
    const float scale = std::exp2(std::round(std::log2(100 * std::sqrt(float(c.depth())))));

    NetBuilder b(DataType::u8);
    // From -117 to 138 are 255 steps of 1, which makes the input's scale 1 and its zero point 117,
    // just as draw_bytes assumed.
    const Tensor y = conv(b, b.input(x.shape, {.range = Range{-in_zero, 255 - in_zero}}), c.options, w, bias);
    // The same way the output gets the step `scale` and the zero point 93. The wanted bytes below
    // are computed from these two numbers and have to change with this range.
    b.output(b.fix(y, {.range = Range{-out_zero * scale, (255 - out_zero) * scale}}));
    std::vector<uint8_t> in, wanted, result(b.shape(y).elements());
    for (const float v : x.data) in.push_back(uint8_t(v + in_zero));
    // Dividing by a power of two is exact in double, so rounding happens once, in the step to a
    // byte. A second rounding before it could move a tie to the other side.
    for (const float v : plain_conv(x, b.shape(y), c.options, w, bias).data)
        wanted.push_back(nearest<uint8_t>(double(v) / scale + out_zero));
    OpenNet opened(b.finish(Backend::cpu));
    // The net works on these two buffers directly, so both have to be in place before Forward and
    // stay alive until it returns.
    Tarn_Net_SetInputData(opened.net, 0, in.data());
    Tarn_Net_SetOutputData(opened.net, 0, result.data());
    ASSERT_EQ(Tarn_Net_Forward(opened.net, nullptr), 0);
    EXPECT_TRUE(result == wanted);
}

// Common entry for all types. The trace names the layer in failures of either helper. A failed
// ASSERT there leaves only the helper, so the caller's loop goes on with its next case.
void expect_plain(DataType type, const Case& c) {
    const ConvOptions& o = c.options;
    SCOPED_TRACE(testing::Message() << "type " << int(type) << ", " << c.channels << " to " << c.out_channels
                                    << " channels, " << c.height << " x " << c.width << ", window " << o.kernel.h
                                    << " x " << o.kernel.w << ", stride " << o.stride.h << ", dilation " << o.dilation.h
                                    << ", groups " << o.groups << ", layout " << int(o.layout.value_or(TarnLayout{})));
    type == DataType::u8 ? expect_plain_bytes(c) : expect_plain_reals(type, c);
}

// Walks the kernel table of one element type and builds for each entry a layer with its very
// window, at widths from a single column up to 33.
template <class T> void expect_table_plain() {
    for (const ConvKernel<T>& kernel : conv_kernels<T>()) {
        SCOPED_TRACE(kernel.name);
        const ConvWindow& w = kernel.window;
        for (const int width : {1, 5, 13, 33}) {
            // The search must return this entry exactly when it takes the width. Two entries for
            // the same window that both took a width would fail here, as one would hide the other.
            // Where the entry declines, the layer still runs, with whatever the search finds
            // instead.
            ASSERT_EQ(find_conv_kernel<T>(kernel.depthwise, w, width, width) == &kernel, kernel.takes(width, width));
            // How far the window extends beyond its first tap: 3 taps with dilation 2 reach 4.
            // Padding by that much in total keeps the plane's size at stride 1; an odd reach of 3
            // is split into 1 before and 2 after.
            const int reach_h = (w.kernel_h - 1) * w.dilation_h, reach_w = (w.kernel_w - 1) * w.dilation_w;
            // `direct` keeps the builder from packing the weights, which would take the layer away
            // from the table. Weights per channel get their turn at width 13.
            const ConvOptions o = {.kernel = {w.kernel_h, w.kernel_w},
                                   .stride = {w.stride_h, w.stride_w},
                                   .dilation = {w.dilation_h, w.dilation_w},
                                   .pad = {reach_h / 2, reach_w / 2, reach_h - reach_h / 2, reach_w - reach_w / 2},
                                   .groups = kernel.depthwise ? 5 : 1,
                                   .direct = true,
                                   .per_channel = width == 13};
            // Depthwise entries get one output for each of 5 inputs. The others make 5 outputs
            // too, except at width 5, where 9 outputs differ from the input count.
            expect_plain(type_of<T>, {5, kernel.depthwise ? 5 : width == 5 ? 9 : 5, 5, width, o});
        }
    }
}

// Gives the layer's offset within the net, which at<> turns into a reference, and not a pointer or
// an index.
uint32_t inner_layer(TarnNet* net, size_t i = 0) { return entries(net, net->layers)[i]; }
// Follows the layer's state to the kernel record that runs it, which tells whether the builder
// chose the packed or the direct path.
uint32_t record_id(TarnNet* net, uint32_t layer) {
    return tarn_kernel_record(net, at<TarnLayer>(net, layer)->state)->record.id;
}
}

// The tables themselves drive this test, so a kernel added to one of them is covered without a new
// case.
TEST(Convolution, EveryKernelAgreesWithThePlainSum) {
    expect_table_plain<float>();
    expect_table_plain<Half>();
    expect_table_plain<uint8_t>();
}

TEST(Convolution, OddShapesAgreeWithThePlainSum) {
    // The large strides and dilations probe the arithmetic of positions. With stride and pad
    // 1000000, a height of 9 gives (9 + 2000000 - 3) / 1000000 + 1 = 3 rows, of which just the
    // middle one starts inside the input. With dilation 1000 and pad 500, reflection has to fold
    // many times over the short input.
    const Case cases[] = {
        {8, 8, 9, 11, {.kernel = 3, .pad = 1, .groups = 2}},
        {6, 12, 9, 11, {.kernel = 3, .pad = 1, .groups = 6}},                             // two outputs for each input
        {4, 4, 17, 17, {.kernel = 9, .stride = 2, .pad = 4}},
        {3, 3, 9, 9, {.kernel = 9, .groups = 3}},                                         // as large as the input
        {3, 5, 12, 8, {.kernel = {12, 8}}},
        {4, 6, 9, 11, {.kernel = {9, 11}, .groups = 2}},
        {2, 3, 9, 9, {.kernel = 9}},
        {5, 6, 4, 9, {.kernel = 1, .pad = {0, 1, 2, 0}}},
        {3, 5, 9, 14, {.kernel = {4, 3}, .stride = {1, 3}, .dilation = {2, 1}, .pad = {0, 2, 3, 1}}},
        {3, 4, 9, 14, {.kernel = 3, .stride = 2, .dilation = 2, .pad = 2}},
        {3, 4, 10, 10, {.kernel = 3, .stride = {3, 2}, .dilation = {2, 3}, .pad = 3}},
        {5, 5, 6, 100, {.kernel = 4, .pad = {1, 1, 2, 2}, .groups = 5}},
        {3, 4, 6, 7, {.kernel = 5, .pad = 2, .border = BorderMode::reflect}},
        {3, 4, 6, 7, {.kernel = 5, .pad = 2, .border = BorderMode::symmetric}},
        {3, 4, 2, 3, {.kernel = 3, .pad = {1, 3, 2, 4}, .border = BorderMode::replicate}},
        {3, 4, 6, 7, {.kernel = {3, 2}, .pad = 1, .border_value = 2}},
        {3, 4, 11, 38, {.kernel = 5, .stride = 2, .pad = 2, .border = BorderMode::symmetric}},
        {4, 4, 9, 45, {.kernel = 3, .stride = 2, .pad = {1, 2, 0, 3}, .border = BorderMode::reflect, .groups = 4}},
        {2, 2, 300, 301, {.kernel = {3, 4}, .stride = 2, .pad = 1, .border_value = 2, .groups = 2}},
        {3, 4, 9, 9, {.kernel = 3, .stride = 1 << 30, .pad = 1}},                         // there is no second output
        {3, 4, 30, 31, {.kernel = 3, .dilation = 65536, .pad = 65536}},                   // nearly all taps are outside
        {5, 5, 30, 31, {.kernel = {3, 2}, .dilation = {1, 65536}, .pad = {1, 65536, 1, 0}, .groups = 5}},
        {3, 4, 9, 14, {.kernel = 3, .stride = 1000000, .pad = 1000000, .border_value = 2}},
        {3, 4, 9, 14, {.kernel = 2, .stride = 3, .dilation = 1000, .pad = 500, .border = BorderMode::reflect}},
        {70, 2, 25, 60, {.kernel = 3, .pad = 1}},                                         // more than one region
        {600, 2, 1, 700, {.kernel = 1}},
        {40, 2, 3, 700, {.kernel = 3, .pad = 1, .layout = TarnLayout::winograd_3x3}},
    };
    for (const DataType type : types)
        for (Case c : cases) {
            // Planes below 500 samples run with two items, so that the step from one item to the
            // next is tested too: 9 x 11 = 99 gets two, 25 x 60 = 1500 gets one. The case is a
            // copy because it is changed here.
            c.items = c.height * c.width < 500 ? 2 : 1;
            expect_plain(type, c);
            // Bytes with several groups go through a second time with a weight range for each
            // output.
            if (type != DataType::u8 || c.options.groups == 1) continue;
            // This round also varies the bias: layers of 3 or 6 channels keep it, those of 2, 4, 5
            // or 8 lose it.
            c.options.per_channel = true, c.has_bias = c.channels % 3 == 0;
            expect_plain(type, c);
        }
}

// Crosses the packed paths with the types and activations. 17 outputs leave one over after blocks
// of any larger power of two, so the handling of the last, incomplete block runs as well.
TEST(Convolution, PackedLayersAgreeWithThePlainSum) {
    // One slope for each of the 17 outputs, in depthwise layers too.
    const std::vector<float> slopes = whole_numbers(17, 4);
    for (const DataType type : types)
        for (const PackedPath& path : packed_paths)
            for (const Act act : {Act::none, Act::relu, Act::relu6, Act::prelu}) {
                // Half the window as padding keeps the plane at stride 1: 1 for a window of 3, 0
                // for a window of 1.
                ConvOptions o = {.kernel = path.kernel, .stride = path.stride, .pad = path.kernel / 2,
                                 .groups = path.depthwise ? 17 : 1, .layout = path.layout};
                // Bytes have no separate activation to test here, so the loop varies the value of
                // the border for them instead.
                if (type == DataType::u8) o.border_value = float(act);        // which the direct record would refuse
                else o.act = act, o.slopes = slopes;
                // Width depends on the activation to save a further loop: 80 without one, 47 for
                // ReLU, 10 for the other two. The ReLU round is also the one without bias.
                const int width = act == Act::none ? 80 : act == Act::relu ? 47 : 10;
                expect_plain(type, {path.depthwise ? 17 : 3, 17, 6, width, o, 2, act != Act::relu});
            }
}

// Pins down the builder's choice: which layout the weights get, which record runs the layer and
// whether the net gets a workspace tensor. A change to the thresholds has to be repeated in this
// table.
TEST(Convolution, TheBuilderPacksWhatThePackedRecordAccepts) {
    using enum TarnLayout;
    struct Choice {
        Case layer;
        // `real` holds for f32 and f16, `bytes` for u8.
        TarnLayout real, bytes;               // of the weights
        bool packed;
    };
    // The first row is the only one where the two layouts differ. Each of the next four changes
    // one property of it and loses Winograd: one input channel less, one output less, a row less
    // in the plane, or 256 * 260 * 9 = 599040 weights instead of 2304.
    const Choice choices[] = {
        {{16, 16, 9, 9, {.kernel = 3}}, winograd_3x3, packed_3x3, true},
        {{15, 16, 9, 9, {.kernel = 3}}, packed_3x3, packed_3x3, true},
        {{16, 15, 9, 9, {.kernel = 3}}, packed_3x3, packed_3x3, true},
        {{16, 16, 8, 9, {.kernel = 3}}, packed_3x3, packed_3x3, true},        // a small plane
        {{256, 260, 9, 9, {.kernel = 3}}, packed_3x3, packed_3x3, true},      // and one with many weights
        {{16, 16, 6, 6, {.kernel = 3, .stride = 2}}, packed_3x3_stride_2, packed_3x3_stride_2, true},
        {{3, 5, 6, 6, {.kernel = 1}}, packed_1x1, packed_1x1, true},
        {{4, 4, 6, 6, {.kernel = 3, .groups = 4}}, plain, plain, true},
        {{4, 4, 6, 6, {.kernel = 3, .groups = 4, .direct = true}}, plain, plain, false},
        {{4, 4, 6, 6, {.kernel = 3, .layout = plain}}, plain, plain, false},
        {{1, 1, 6, 6, {.kernel = 1}}, plain, plain, false},                   // depthwise
        {{4, 4, 6, 6, {.kernel = 3, .groups = 2}}, plain, plain, false},
        {{4, 4, 6, 6, {.kernel = 3, .stride = {1, 2}}}, plain, plain, false},
        {{4, 4, 6, 6, {.kernel = 3, .dilation = 2}}, plain, plain, false},
        {{4, 4, 6, 6, {.kernel = 3, .border = BorderMode::reflect}}, plain, plain, false},
    };
    for (const DataType type : types)
        for (const auto& [c, real, bytes, packed] : choices) {
            SCOPED_TRACE(testing::Message() << "type " << int(type) << ", " << c.channels << " to " << c.out_channels);
            NetBuilder b(type);
            const Tensor x = b.input(c.in(), {.range = Range{-1, 1}});
            const Tensor y = conv(b, x, c.options, fractions(size_t(c.out_channels) * c.depth(), 1));
            b.output(b.fix(y, {.range = Range{-9, 9}}));
            // Opened but not run, so halves are checked even where the processor can't compute
            // with them.
            const OpenNet opened(b.finish(Backend::cpu));
            const uint32_t layer = inner_layer(opened.net);
            // The two record ids stand for the packed and the direct path, in this order.
            EXPECT_EQ(record_id(opened.net, layer), packed ? 0x36fu : 0x6du);
            EXPECT_EQ(TarnLayout{constant(opened.net, layer, 0)->layout}, type == DataType::u8 ? bytes : real);
            // An offset of 0 means that the net has no workspace tensor, and a net of one direct
            // layer mustn't reserve one.
            EXPECT_EQ(opened.net->workspace_tensor != 0, packed);
        }
}

// All nets here are of bytes. Their activation can only come from the clamp to the output's range,
// so an activation is accepted just when that range already implies it.
TEST(Convolution, TheBuilderRefusesWhatNoKernelWouldDo) {
    struct Refusal {
        const char* what;
        ConvOptions options;
        // Fixed on the output. {0, 9} implies a ReLU, since nothing below 0 can be stored; {0, 7}
        // doesn't imply a ReLU6, since 7 lies above its limit.
        Range out;
        int status;
    };
    const Refusal refusals[] = {
        {"a ReLU that the range implies", {.kernel = 3, .act = Act::relu}, {0, 9}, tarn_ok},
        {"a ReLU that it doesn't", {.kernel = 3, .act = Act::relu}, {-1, 9}, tarn_unsupported},
        {"a ReLU6 that it implies", {.kernel = 3, .act = Act::relu6}, {0, 6}, tarn_ok},
        {"a ReLU6 that it doesn't", {.kernel = 3, .act = Act::relu6}, {0, 7}, tarn_unsupported},
        {"slopes", {.kernel = 3, .act = Act::prelu}, {0, 6}, tarn_unsupported},
        {"a border for a table kernel", {.kernel = 3, .border_value = 1, .direct = true}, {0, 6}, tarn_unsupported},
        {"the layout of another stride", {.kernel = 3, .layout = TarnLayout::packed_3x3_stride_2}, {0, 6},
         tarn_bad_argument},
        {"packed per channel", {.kernel = 3, .layout = TarnLayout::packed_3x3, .per_channel = true}, {0, 6},
         tarn_bad_argument},
    };
    for (const Refusal& refusal : refusals) {
        NetBuilder b(DataType::u8);
        const Tensor x = b.input({1, 2, 5, 5}, {.range = Range{-1, 1}});
        // 36 weights for 2 inputs and a window of 9 make 2 outputs.
        b.output(b.fix(conv(b, x, refusal.options, fractions(36, 1)), {.range = refusal.out}));
        // Only finish runs inside `guarded`, so the refusal must come from there and not from conv
        // or fix. The 0 after the comma is the status of a net that was built.
        EXPECT_EQ(guarded([&] { return b.finish(Backend::cpu), 0; }), refusal.status) << refusal.what;
    }
}

// Branches keep tensors alive across the layers that use the workspace tensor.
TEST(Convolution, OneNetMixesAllLayoutsAndTakesSmallerInputs) {
    // Describes the same net twice over: with packed layers where they are possible, or with
    // `direct` in every layer, which then serves as the reference.
    const auto describe = [](DataType type, int height, int width, bool direct) {
        NetBuilder b(type);
        const auto layer = [&](Tensor x, ConvOptions o) {
            // The layout has to go as well, because a request for packed weights contradicts
            // `direct`.
            if (direct) o.layout.reset(), o.direct = true;
            // 5 inputs and 5 outputs in every layer: 25 * 9 = 225 weights for a full 3 x 3 window,
            // 5 * 9 = 45 for a depthwise one.
            std::vector<float> w = whole_numbers(size_t(25 / o.groups * o.kernel.h * o.kernel.w), 5);
            // A half holds whole numbers exactly up to 2048. Results pass through three layers, so
            // smaller weights keep the sums within that.
            for (float& v : w) v = std::trunc(v / 3);                         // so that halves stay exact
            return conv(b, x, o, w);
        };
        const Tensor x = layer(b.input({1, 5, height, width}), {.kernel = 1});
        // x itself is a branch and the source of the others, so it must survive until the loop
        // below has read it.
        std::vector<Tensor> branches = {x, layer(x, {.kernel = 5, .pad = 2})};
        for (const TarnLayout layout : {TarnLayout::packed_3x3, TarnLayout::winograd_3x3})
            branches.push_back(layer(x, {.kernel = 3, .pad = 1, .layout = layout}));
        branches.push_back(layer(x, {.kernel = 3, .pad = 1, .groups = 5}));
        // The first branch goes through a full layer of stride 2, the other four through depthwise
        // ones. The address tells which is which, so the loop has to go by reference. All planes
        // shrink alike, 21 x 26 to 11 x 13, as concat needs.
        for (Tensor& each : branches)
            each = layer(each, {.kernel = 3, .stride = 2, .pad = 1, .groups = &each == &branches[0] ? 1 : 5});
        b.output(concat(b, branches));
        return b.finish(Backend::cpu);
    };
    // Enough for the largest of the sizes below; smaller inputs use only the beginning of it.
    const std::vector<float> x = whole_numbers(5 * 21 * 26, 6);
    for (const DataType type : {DataType::f32, DataType::f16}) {
        if (type == DataType::f16 && !has_half_arithmetic()) continue;
        OpenNet planned(describe(type, 21, 26, false));
        // No size exceeds 21 x 26 in either direction, for which the net was planned. {21, 1} and
        // {2, 26} leave planes smaller than a 3 x 3 window without its padding.
        for (const Extent size : {Extent{21, 26}, {20, 25}, {2, 26}, {21, 1}}) {
            const int32_t dims[] = {1, 5, size.h, size.w};
            Tarn_Net_SetInputShape(planned.net, 0, dims);
            host::fail_allocation(1);                                         // the plan holds all that it needs
            const std::vector<float> result = planned.run({x});
            // Has to be switched off before the comparison, which opens a new net that needs
            // memory.
            host::fail_allocation(0);
            EXPECT_EQ(planned.status, 0);
            // The reference is built for the smaller size from the start, so it depends on neither
            // the reshaping nor the packed layouts.
            EXPECT_EQ(result, OpenNet(describe(type, size.h, size.w, true)).run({x})) << size.h << " x " << size.w;
        }
    }
}

namespace {
// A net of one layer that has run once, for changing what a stored model might hold.
struct Stored {
    // Members are set up in the order of their declaration, so `opened` must stay before `net`,
    // and `net` before `layer`. The net keeps pointers to `in` and `result`; a copy of this object
    // would still work on the buffers of the first.
    Stored(DataType type, const ConvOptions& o) : opened(model(type, o)), net(opened.net), layer(inner_layer(net)) {
        Tarn_Net_SetInputData(net, 0, in.data());
        Tarn_Net_SetOutputData(net, 0, result.data());
        EXPECT_EQ(run(), 0);
    }
    // Static, so that a test can damage the stored bytes before anything is opened.
    static Blobs model(DataType type, const ConvOptions& o) {
        NetBuilder b(type);
        const Tensor x = b.input({1, 3, 6, 9}, {.range = Range{-1, 1}});
        // 3 inputs times 3 outputs are the 9; a depthwise layer with 3 groups keeps 3 windows.
        const std::vector<float> w = fractions(size_t(9 / o.groups * o.kernel.h * o.kernel.w), 1);
        b.output(b.fix(conv(b, x, o, w, fractions(3, 2)), {.range = Range{-4, 4}}));
        return b.finish(Backend::cpu);
    }
    int run() {
        // Without this, a run that wrote nothing would leave the earlier result in place and pass
        // for equal.
        std::ranges::fill(result, 0);
        return Tarn_Net_Forward(net, nullptr);
    }
    // These accessors resolve their offsets on each call, so they follow a change made just
    // before. state() is meant for direct layers, workspace() for packed ones.
    ConvolutionLayer& l() { return *at<ConvolutionLayer>(net, layer); }
    TarnConvDirectState& state() { return *at<TarnConvDirectState>(net, l().head.state); }
    TarnTensor& workspace() { return tensor_at(net, net->workspace_tensor); }
    // Qualified, because the member of the same name hides the function.
    TarnTensor& constant(size_t i) { return *ops::constant(net, layer, i); }
    // Makes a list of one from the first entry: the weights remain, the bias is gone.
    void drop_bias() { l().head.constants = {entries(net, l().head.constants)[0], 1}; }

    OpenNet opened;
    TarnNet* net;
    uint32_t layer;
    // Nets of halves and bytes read the same memory as their own type. The values mean nothing
    // then, but two runs still have to agree bit for bit. `result` is as large as the input, 162
    // floats, which holds any output of these layers.
    std::vector<float> in = fractions(3 * 6 * 9, 3), result = in;
};
}

// Each change is made to a net that has already run, so the checks have to take place in Forward
// and not just on opening.
TEST(Convolution, StoredLayersAreRefusedOrRunAlike) {
    using enum TarnDataType;
    struct Change {
        const char* what;
        DataType type;                        // floats stand for halves too
        ConvOptions options;
        int status;                           // 0: with the result of before
        // A plain function pointer, so the lambdas below can't capture anything and reach the net
        // through their argument.
        void (*apply)(Stored&);
    };
    const std::vector<float> slopes = fractions(3, 4);
    const ConvOptions leaky = {.kernel = 3, .act = Act::prelu, .slopes = slopes};
    // The names tell which path the builder takes. `strided`, `transformed` and `depthwise` are
    // packed as well, while `per_channel` goes the direct way, with its multipliers and shifts
    // kept beside the layer's state.
    const ConvOptions packed = {.kernel = 3, .pad = 1}, direct = {.kernel = 3, .pad = 1, .direct = true},
                      depthwise = {.kernel = 3, .pad = 1, .groups = 3},
                      per_channel = {.kernel = 3, .per_channel = true}, strided = {.kernel = 3, .stride = 2},
                      transformed = {.kernel = 3, .layout = TarnLayout::winograd_3x3};
    // Sizes come in pairs around a limit: 1888 is the smallest workspace that 3 x 3 accepts here,
    // and 1887 is refused. Changing what a kernel keeps in its workspace moves these numbers. The
    // weights past the end leave room for 82 values, enough for the 3 * 3 * 9 = 81 of a plain
    // layout but not for the packed one.
    const Change changes[] = {
        {"no extension", f32, packed, 101, [](Stored& s) { s.net->flags &= ~has_extension; }},
        {"no workspace tensor", f32, packed, 101, [](Stored& s) { s.net->workspace_tensor = 0; }},
        {"a count word of 0", f32, packed, 101, [](Stored& s) { s.workspace().backend_word[1] = 0; }},
        {"a workspace without data", f32, packed, 101, [](Stored& s) { s.workspace().host = nullptr; }},
        {"a workspace on the input", f32, packed, 5,
         [](Stored& s) { s.workspace().host = input(s.net, s.layer).host; }},
        {"another layout", f32, packed, 101, [](Stored& s) { s.constant(0).layout = TarnLayout::packed_3x3_stride_2; }},
        {"any layout, depthwise", f32, depthwise, 0, [](Stored& s) { s.constant(0).layout = TarnLayout::packed_3x3; }},
        {"mixed strides", f32, depthwise, 101, [](Stored& s) { s.l().stride_w = 2; }},
        {"a dilation", u8, packed, 101, [](Stored& s) { s.l().dilation_h = 2; }},
        {"groups", f32, packed, 101, [](Stored& s) { s.l().group = 2; }},
        {"a border mode", u8, packed, 101, [](Stored& s) { s.l().border_mode = BorderMode::reflect; }},
        {"blocks of channels", f32, packed, 101, [](Stored& s) { s.l().out_channel_blocks = 2; }},
        {"a pad value", f32, packed, 101, [](Stored& s) { s.l().pad_value = 0.5f; }},
        {"a pad value of -0", f32, packed, 0, [](Stored& s) { s.l().pad_value = -0.0f; }},
        {"activation 4", f32, packed, 101, [](Stored& s) { s.l().activation = 4; }},
        {"activation 4 of bytes", u8, packed, 0, [](Stored& s) { s.l().activation = 4; }},
        {"activation -1", f32, packed, 0, [](Stored& s) { s.l().activation = ~0u; }},
        {"weights alone, with a bias", f32, packed, 2, [](Stored& s) { s.drop_bias(); }},
        {"weights alone, with a bias, direct", f32, direct, 2, [](Stored& s) { s.drop_bias(); }},
        {"too few slopes", f32, leaky, 2, [](Stored& s) { s.constant(2).dims[dim_c] = 2; }},
        {"activation -1, direct", f32, direct, 2, [](Stored& s) { s.l().activation = ~0u; }},
        {"a negative pad", f32, packed, 2, [](Stored& s) { s.l().pad_left = -1; }},
        {"more items", f32, packed, 2, [](Stored& s) { output(s.net, s.layer).dims[dim_n] = 2; }},
        {"a zero point beyond its byte", u8, packed, 0, [](Stored& s) { s.constant(0).zero_point += 256; }},
        {"a shift of 64", u8, packed, 2, [](Stored& s) { s.l().out_shift = 64; }},
        {"packed weights past the end", f32, packed, 2,
         [](Stored& s) { s.constant(0).data = s.net->weights_size - 82 * element_size(s.constant(0).type); }},
        {"16-bit weights past the end", u8, transformed, 2, [](Stored& s) { s.constant(0).data += 256; }},
        {"the least for 1 x 1", f32, {}, 0, [](Stored& s) { s.workspace().dims[dim_w] = 525312; }},
        {"less for 1 x 1", u8, {}, 101, [](Stored& s) { s.workspace().dims[dim_w] = 525311; }},
        {"the least for 3 x 3", f32, packed, 0, [](Stored& s) { s.workspace().dims[dim_w] = 1888; }},
        {"less for 3 x 3", f32, packed, 101, [](Stored& s) { s.workspace().dims[dim_w] = 1887; }},
        {"the least for stride 2", u8, strided, 0, [](Stored& s) { s.workspace().dims[dim_w] = 1492; }},
        {"less for stride 2", u8, strided, 101, [](Stored& s) { s.workspace().dims[dim_w] = 1491; }},
        {"the least for Winograd", u8, transformed, 0, [](Stored& s) { s.workspace().dims[dim_w] = 10496; }},
        {"less for Winograd", f32, transformed, 101, [](Stored& s) { s.workspace().dims[dim_w] = 13311; }},
        {"the least, depthwise", u8, depthwise, 0, [](Stored& s) { s.workspace().dims[dim_w] = 1136; }},
        {"less, depthwise", f32, depthwise, 101, [](Stored& s) { s.workspace().dims[dim_w] = 1359; }},
        {"the least, which needs the heap", u8, packed, 0, [](Stored& s) { s.workspace().dims[dim_w] = 1186; }},
        {"the least, and no heap", u8, packed, 1,
         [](Stored& s) { s.workspace().dims[dim_w] = 1186, host::fail_allocation(1); }},
        {"no plan", f32, direct, 0, [](Stored& s) { s.state().scratch_size = 0; }},
        {"no plan and no heap", u8, direct, 1, [](Stored& s) { s.state().scratch_size = 0, host::fail_allocation(1); }},
        {"packed weights, direct", f32, direct, 7, [](Stored& s) { s.constant(0).layout = TarnLayout::packed_3x3; }},
        {"border mode 4", u8, direct, 2, [](Stored& s) { s.l().border_mode = BorderMode(4); }},
        {"border mode 4, real", f32, direct, 2, [](Stored& s) { s.l().border_mode = BorderMode(4); }},
        {"groups that don't divide", f32, direct, 2, [](Stored& s) { s.l().group = 2; }},
        {"no data", f32, direct, 7, [](Stored& s) { output(s.net, s.layer).host = nullptr; }},
        {"a shift of 64, direct", u8, direct, 2, [](Stored& s) { s.l().out_shift = 64; }},
        {"blocks that don't divide", u8, direct, 0, [](Stored& s) { s.l().out_channel_blocks = 2; }},
        {"a pad value for a table kernel", u8, direct, 0, [](Stored& s) { s.l().pad_value = 0; }},
        {"no multipliers", u8, per_channel, 2, [](Stored& s) { s.state().multipliers = 0; }},
        {"shifts that are no tensor", u8, per_channel, 2, [](Stored& s) { s.state().shifts += 8; }},
        {"shifts above 63", u8, per_channel, 2, [](Stored& s) { s.state().shifts = s.state().multipliers; }},
        {"too few multipliers", u8, per_channel, 2, [](Stored& s) { s.constant(2).dims[dim_c] = 2; }},
        {"zero points of floats", u8, per_channel, 2, [](Stored& s) { s.constant(4).type = f32; }},
    };
    const auto expect = [](const Change& change, DataType type) {
        SCOPED_TRACE(testing::Message() << change.what << ", type " << int(type));
        // A new net for each change, so that no damage carries over to the next.
        Stored stored(type, change.options);
        // Copied first, since the second run clears and rewrites the same buffer.
        const std::vector<float> before = stored.result;
        change.apply(stored);
        EXPECT_EQ(stored.run(), change.status);
        if (change.status) return;
        // Bits are compared, so NaN equals itself and -0 differs from 0. The whole buffer takes
        // part: smaller types fill only its beginning, and the rest is 0 both times.
        EXPECT_EQ(std::memcmp(stored.result.data(), before.data(), before.size() * sizeof(float)), 0);
    };
    for (const Change& change : changes) {
        expect(change, change.type);
        // The limits given for floats have to hold for halves unchanged, as the same row serves
        // both.
        if (change.type == f32 && has_half_arithmetic()) expect(change, f16);
    }
}

// Points the net's workspace offset at places that belong to something else or to nothing; each
// has to be refused when the net is opened, before any layer can write there.
TEST(Convolution, AWorkspaceTensorIsNobodyElses) {
    const Blobs sound = Stored::model(DataType::f32, {.kernel = 3});
    for (int damage = 0; damage < 5; ++damage) {
        // A copy of the sound model, so that just one thing is wrong each time.
        Blobs model = sound;
        TarnNet* const net = reinterpret_cast<TarnNet*>(model.graph.data());
        TarnLayer& layer = *at<TarnLayer>(net, inner_layer(net));
        // In turn: 8 bytes into the real tensor, the layer's output, its weights, the layer
        // itself, and an offset far beyond the graph.
        const uint32_t places[] = {net->workspace_tensor + 8, first(net, layer.outputs), first(net, layer.constants),
                                   inner_layer(net), 0xfffffff0};
        net->workspace_tensor = places[damage];
        EXPECT_EQ(OpenNet(model).status, tarn_mismatch) << damage;
    }
}

// Weights that arrive as an input have the row stride of an ordinary tensor, unlike stored
// constants, so the kernel must not read them as one dense run.
TEST(Convolution, HalfWeightsMayComeFromTheNet) {
    if (!has_half_arithmetic()) return;
    Plain x({1, 4, 5, 7});
    x.data = whole_numbers(x.data.size(), 1);
    // The 12 planes of 3 x 3 are 6 outputs times the 2 input channels of a group.
    const std::vector<float> w = whole_numbers(12 * 9, 2);
    const ConvOptions o = {.kernel = 3, .pad = 1, .groups = 2};
    NetBuilder b(DataType::f16);
    const Tensor image = b.input(x.shape), y = conv(b, image, o, b.input({12, 1, 3, 3}));      // rows of 3 in 4
    b.output(y);
    EXPECT_EQ(OpenNet(b.finish(Backend::cpu)).run({x.data, w}), plain_conv(x, b.shape(y), o, w, {}).data);
}

// Calls the kernels directly, without the net and its plan, so they have to check their arguments
// and find memory themselves.
TEST(Convolution, KernelsServeCallersOfTheirOwn) {
    // Without scratch, and with a border that repeats the edge.
    const std::vector<float> x = {1, 2, 3, 4, 5, 6, 7, 8, 9}, ones(9, 1), bias = {0.5f};
    // Three elements more than the 9 results. They must still be -1 afterwards, or the kernel
    // wrote too far.
    std::vector<float> y(12, -1);
    // Zeroed, because fields that aren't set below, the scratch among them, count as absent.
    TarnConvKernelArgs args = {};
    args.src = x.data(), args.weights = ones.data(), args.dst = y.data(), args.bias = bias.data();
    args.in_c = args.out_c = args.bias_flag = 1;
    args.in_h = args.in_w = args.out_h = args.out_w = 3;
    args.pad_top = args.pad_left = args.pad_bottom = args.pad_right = 1;
    args.border_mode = BorderMode::replicate;
    // The first result repeats the corner's edges: rows 1 1 2, 1 1 2 and 4 4 5 sum to 21, and the
    // bias makes it 21.5. The middle one sees all nine numbers, 45 + 0.5.
    EXPECT_EQ(tarn_conv_generic_fp32(&args, {3, 3, 1, 1, 1, 1}), 0);
    EXPECT_EQ(y, (std::vector<float>{21.5f, 27.5f, 33.5f, 39.5f, 45.5f, 51.5f, 57.5f, 63.5f, 69.5f, -1, -1, -1}));
    // With no scratch given, the kernel has to allocate, and a failure must come back as a status.
    host::fail_allocation(1);
    EXPECT_EQ(tarn_conv_generic_fp32(&args, {3, 3, 1, 1, 1, 1}), tarn_no_room);
    // 3 columns with 1 of padding on both sides give 3 positions for a window of 3, so an output
    // width of 4 contradicts the rest.
    args.out_w = 4;
    EXPECT_EQ(tarn_conv_generic_fp32(&args, {3, 3, 1, 1, 1, 1}), tarn_bad_argument);

    float whole;
    EXPECT_EQ(tarn_conv_dw_global_fp32(x.data(), 1, 3, 3, &whole, 3, 3, ones.data(), bias.data()), 0);
    EXPECT_EQ(whole, 45.5f);
    // This kernel needs a window as large as the input; 3 x 2 over 3 x 3 is refused.
    EXPECT_EQ(tarn_conv_dw_global_fp32(x.data(), 1, 3, 3, &whole, 3, 2, ones.data(), bias.data()), tarn_bad_argument);

    // One sample spreads over the window as it is stored; what it doesn't reach keeps the bias.
    std::vector<float> spread(16, -1);
    TarnDeconvKernelArgs deconv = {};
    // The roles are swapped against the convolution above: the source is a single 1, and the
    // numbers 1 to 9 are the weights, so the result shows their order.
    deconv.src = ones.data(), deconv.weights = x.data(), deconv.dst = spread.data(), deconv.bias = bias.data();
    deconv.in_c = deconv.in_h = deconv.in_w = deconv.out_c = deconv.bias_flag = 1;
    // One row and one column more than the 3 x 3 that the sample reaches.
    deconv.out_h = deconv.out_w = 4;
    EXPECT_EQ(deconv_generic_f32(&deconv, {3, 3, 1, 1, 1, 1}, 1), 0);
    EXPECT_EQ(spread, (std::vector<float>{1.5f, 2.5f, 3.5f, 0.5f, 4.5f, 5.5f, 6.5f, 0.5f, 7.5f, 8.5f, 9.5f, 0.5f, 0.5f,
                                          0.5f, 0.5f, 0.5f}));
    EXPECT_EQ(deconv_generic_f32(&deconv, {3, 3, 1, 1, 1, 1}, 2), tarn_bad_argument);
}
