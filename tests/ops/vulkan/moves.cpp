// What the table of operators can't show of the Vulkan records that map, move and sample.
#include <cmath>
#include <cstring>

#include "../open_net.h"
#include "common/check.h"
#include "engine/arena.h"
#include "ops/camera/camera.h"
#include "ops/elements/elements.h"
#include "ops/movement/movement.h"
#include "ops/operators.h"
#include "ops/windows/resize_bilinear.h"
#include "ops/windows/windows.h"
#include "support/test_gpu.h"

namespace {
using enum TarnDataType;
// Over this range a u8 step is exactly 1, so stored bytes equal real values, and an i16 step is
// 255 / 65535 = 1/257, hence the 257 in the tests of 16-bit colours.
constexpr Range bytes = {0, 255};

SUITE_IN_BOTH_MODES(VulkanMoves);

// The first status that isn't 0, from the writing of the model to its forward.
int status_of(const NetBuilder& b) {
    // Writing the model can fail before there is a net to ask, so guarded turns such a failure
    // into a status of the same kind. The values fed to run don't matter, only that 1000 of them
    // cover an input of 3 x 5 x 4 x 6 = 360 elements.
    return guarded([&] {
        OpenNet opened(b.finish(Backend::vulkan));
        if (!opened.status) opened.run({std::vector<float>(1000), std::vector<float>(1000)});
        return opened.status;
    });
}

// To and From must be what the net exchanges with its host: float for f32 and f16, the stored
// integers for u8 and i16. The net gets bare pointers without lengths, so count must be the
// output's number of elements. EXPECT is used because gtest's ASSERT can't return from a function
// with a result; after a failed forward the caller still gets a vector to compare.
template <class To, class From> std::vector<To> forward(const NetBuilder& b, std::vector<From> from, size_t count) {
    OpenNet opened(b.finish(Backend::vulkan));
    std::vector<To> to(count);
    Tarn_Net_SetInputData(opened.net, 0, from.data());
    Tarn_Net_SetOutputData(opened.net, 0, to.data());
    EXPECT_EQ(Tarn_Net_Forward(opened.net, nullptr), 0);
    return to;
}
}

TEST_P(VulkanMoves, RefuseWhatTheyCannotDo) {
    // Each limit is overstepped by the input's own sizes: three pieces for each of three items
    // make nine, the reshape asks for 450 elements of 360, the crop starts at column 6 of a width
    // of 6, and -6 in a height of 4 lies two rows before the first. The permutation names dim_w
    // twice and so leaves out dim_h. The lambdas capture nothing, which lets them become plain
    // function pointers.
    const struct {
        const char* what;
        DataType type;
        int status;
        Tensor (*describe)(NetBuilder&, Tensor);          // on an input of 3 x 5 x 4 x 6
    } refusals[] = {
        {"a ninth piece", f32, tarn_unsupported, [](auto& b, auto x) { return split(b, x, dim_w, 3)[0]; }},
        {"ReLU of bytes", u8, tarn_no_room, [](auto& b, auto x) { return b.fix(relu(b, x), {.range = bytes}); }},
        {"a quotient of bytes", u8, tarn_unsupported,
         [](auto& b, auto x) { return b.fix(eltwise(b, {x, x}, Combine::quotient), {.range = bytes}); }},
        {"a move into another type", f32, tarn_unsupported,
         [](auto& b, auto x) { return b.fix(flatten(b, x), {.type = f16}); }},
        {"more elements than there are", f32, tarn_bad_argument,
         [](auto& b, auto x) { return reshape(b, x, {3, 5, 5, 6}); }},
        {"a crop beside the input", f32, tarn_bad_argument, [](auto& b, auto x) { return crop(b, x, {0, 6, 2, 2}); }},
        {"a cut from before the input", f32, tarn_bad_argument,
         [](auto& b, auto x) { return strided_slice(b, x, {{dim_h, -6, 2}}); }},
        {"an axis named twice", f32, tarn_bad_argument,
         [](auto& b, auto x) { return permute(b, x, {dim_n, dim_w, dim_w, dim_c}); }},
        {"pads along the channels", f32, tarn_bad_argument,
         [](auto& b, auto x) {
             // A byte offset into the layer's record, for the pad before the channels. It has to
             // follow that record's layout, or the test sets another field.
             constexpr size_t before_c = 48;
             return b.add_layer(op_pad, {{x}}, [](void* layer) { static_cast<uint8_t*>(layer)[before_c] = 1; })[0];
         }},
        {"five channels to normalize", f32, tarn_bad_argument, [](auto& b, auto x) { return normalize(b, x, {}, {}); }},
        {"a grid of fewer items", f32, tarn_bad_argument,
         [](auto& b, auto x) { return grid_sample(b, x, std::vector<float>(2), {1, 1, 1, 2}); }},
    };
    for (const auto& refusal : refusals) {
        NetBuilder b(refusal.type);
        b.output(refusal.describe(b, b.input({3, 5, 4, 6}, {.range = bytes})));
        EXPECT_EQ(status_of(b), refusal.status) << refusal.what;
    }
}

TEST_P(VulkanMoves, WildGridsAreHarmless) {
    // Five points of two coordinates each. The last, (0, 0), is the centre of the 3 x 3 input and
    // gives 2 in every mode, which shows that the wild points before it do not disturb their
    // neighbours.
    const std::vector<float> grid = {NAN, 0, 0, NAN, 1e30f, -1e30f, -INFINITY, 1e30f, 0, 0};
    for (const GridOutside outside : {GridOutside::zeros, GridOutside::border, GridOutside::reflection}) {
        NetBuilder b;
        b.output(grid_sample(b, b.input({1, 1, 3, 3}), grid, {1, 1, 5, 2}, {.outside = outside}));
        // The input is 2 everywhere, so any place that border or reflection brings back inside
        // gives 2, whichever it is. NaN has to count as outside, since with zeros it must give 0
        // as well.
        const float beyond = outside == GridOutside::zeros ? 0 : 2;
        EXPECT_EQ(forward<float>(b, std::vector<float>(9, 2), 5),
                  (std::vector<float>{beyond, beyond, beyond, beyond, 2}));
    }
}

TEST_P(VulkanMoves, ALargePlaneIsPooledWhole) {
    constexpr Shape shape = {1, 1, 320, 320};
    constexpr PoolOptions mean = {.kind = PoolKind::average, .whole_plane = true};
    std::vector<float> plane = fractions(shape.elements(), 1);
    double sum = 0;
    // The value is stored as a float before it is added, so the sum is of exactly what the device
    // gets. 102,400 values near 1000 add up to about 1e8, where neighbouring 32-bit floats are 8
    // apart: one running sum in f32 would lose the fractions that the tolerance of 0.01 asks for.
    for (float& value : plane) sum += value = 1000 + std::sqrt(3.0f) * value;
    NetBuilder floats, words(i16);
    floats.output(pool(floats, floats.input(shape), mean));
    EXPECT_NEAR(forward<float>(floats, plane, 1)[0], sum / double(plane.size()), 1e-2);

    // Equal numbers of 1 and 65535 have the mean 32768 exactly. Their sum, 51,200 x 65,536 =
    // 3,355,443,200, fits 32 bits only without a sign, and since the halves lie one after the
    // other, a mean over part of the plane would come out different.
    std::vector<uint16_t> halves_apart(plane.size(), 65535);
    std::fill_n(halves_apart.begin(), plane.size() / 2, 1);
    words.output(pool(words, words.input(shape, {.range = Range{-1, 2}}), mean));
    EXPECT_EQ(forward<uint16_t>(words, halves_apart, 1)[0], 32768);
}

TEST_P(VulkanMoves, AnImageIsCroppedWithItsChroma) {
    std::vector<uint8_t> image(4 * 6 * 3 / 2);
    for (size_t i = 0; i < image.size(); ++i) image[i] = uint8_t(7 * i);
    NetBuilder b(u8);
    // The cut takes rows 1 to 2 and columns 3 to 4. Both offsets are odd, so its four pixels lie
    // in four different 2 x 2 blocks of the image, each with a chroma pair of its own.
    const Tensor cut = crop(b, camera_input(b, TarnLayout::nv21, {4, 6}).tensors[0], {1, 3, 2, 2});
    b.output(to_colours(b, {TarnLayout::nv21, {cut}}));
    // The wanted bytes come from the CPU backend, so this tests that the two backends agree. The
    // same builder is finished a second time, for Vulkan, inside forward.
    OpenNet on_cpu(b.finish(Backend::cpu));
    std::vector<uint8_t> wanted(12);
    Tarn_Net_SetInputData(on_cpu.net, 0, image.data());
    Tarn_Net_SetOutputData(on_cpu.net, 0, wanted.data());
    ASSERT_EQ(Tarn_Net_Forward(on_cpu.net, nullptr), 0);
    EXPECT_EQ(forward<uint8_t>(b, image, wanted.size()), wanted);
}

// Through the conversions that have no twin. Each way cuts off less than 1, and chroma counts up to 1.772 times.
TEST_P(VulkanMoves, AColourComesBackFromItsImage) {
    const float colour[] = {200, 90, 30};
    const struct {
        DataType type;
        TarnLayout format;
    } ways[] = {{f32, TarnLayout::i420}, {f16, TarnLayout::i420}, {f32, TarnLayout::nv21},
                {f16, TarnLayout::nv21}, {i16, TarnLayout::nv21}};
    for (const auto& [type, format] : ways) {
        NetBuilder b(type);
        const Tensor x = b.input({1, 3, 2, 2}, {.range = bytes});
        // The planes go in as BGR and come out as RGB, so the first and the last change places:
        // 200, 90, 30 must return as 30, 90, 200. All four pixels have one colour, so sharing a
        // chroma pair loses nothing.
        b.output(to_colours(b, to_yuv(b, x, format, ChannelOrder::bgr, type), ChannelOrder::rgb, type));
        constexpr float steps_of_a_byte = 257;
        std::vector<float> reals;
        std::vector<uint16_t> words;
        // Both forms of the input are filled in one pass, of which the net's type then picks one;
        // 200 becomes the word 51400.
        for (size_t i = 0; i < 12; ++i) words.push_back(uint16_t(steps_of_a_byte * reals.emplace_back(colour[i / 4])));
        if (type == i16) words = forward<uint16_t>(b, words, 12);
        else reals = forward<float>(b, reals, 12);
        for (size_t i = 0; i < 12; ++i)
            EXPECT_NEAR(type == i16 ? words[i] / steps_of_a_byte : reals[i], colour[2 - i / 4], 3) << i;
    }
}

TEST_P(VulkanMoves, BytesAreNormalizedToHalvesAsTheyAre) {
    // The bytes are taken as they are, whatever the input's range says: (0 - 100) x 0.5 = -50 and
    // (20 - 8) x -2 = -24. Read through the range of -1 to 1, byte 0 would be -1 and give -50.5.
    const std::vector<float> mean = {100, 8}, factor = {0.5f, -2};
    NetBuilder b(u8);
    b.output(b.fix(normalize(b, b.input({1, 2, 1, 2}, {.range = Range{-1, 1}}), mean, factor), {.type = f16}));
    EXPECT_EQ(forward<float>(b, std::vector<uint8_t>{0, 255, 7, 20}, 4), (std::vector<float>{-50, 77.5f, 2, -24}));
}

TEST_P(VulkanMoves, BytesOfAnImageBecomeRealColours) {
    // Four lumas of 100, then U = 88 and V = 148. With a single chroma pair, nv12 and i420 have
    // the same bytes. Red is 100 + 1.402 x 20 = 128.04, and blue is 100 - 1.772 x 40 = 29.12.
    const std::vector<uint8_t> u_first = {100, 100, 100, 100, 88, 148};
    const float wanted[] = {128.04f, 99.48f, 29.12f};
    for (const TarnLayout format : {TarnLayout::nv12, TarnLayout::i420})
        for (const DataType type : {f32, f16}) {
            NetBuilder b;
            b.output(to_colours(b, camera_input(b, format, {2, 2}), ChannelOrder::rgb, type));
            const std::vector<float> colours = forward<float>(b, u_first, 12);
            // Halves from 128 to 256 are 0.125 apart, so rounding alone may cost 0.0625, just
            // under the tolerance.
            for (size_t i = 0; i < colours.size(); ++i) EXPECT_NEAR(colours[i], wanted[i / 4], 0.07) << i;
        }
}

// No record makes such an image, and the edges take none: its planes are handed in as its lanes.
TEST_P(VulkanMoves, AnI420ImageOfSixteenBitsBecomesColours) {
    constexpr uint16_t steps_of_a_byte = 257;
    NetBuilder b(i16);
    const Tensor lanes = b.fix(tile(b, b.input({1, 3, 1, 1}, {.range = bytes}), {}), {.layout = TarnLayout::i420});
    b.output(to_colours(b, {TarnLayout::i420, {lanes}}, ChannelOrder::rgb, i16));
    const std::vector<uint16_t> yuv = {100 * steps_of_a_byte, 88 * steps_of_a_byte, 148 * steps_of_a_byte};
    // The same colours as from bytes, in steps of 1/257 and rounded to the nearest: 29.12 x 257 =
    // 7483.84 gives 7484.
    EXPECT_EQ(forward<uint16_t>(b, yuv, 3), (std::vector<uint16_t>{32906, 25567, 7484}));
}

TEST(VulkanResize, ItsTableOfCoordinatesHasAFieldOfItsOwn) {
    constexpr uint32_t half_pixel = 36, table_in_state = 12;
    std::vector<std::byte> block(4096);
    // The net is laid out by hand in a plain block, so no device is needed. Allocations return
    // offsets, which at() turns into pointers; the layer needs its tensors and shapes before the
    // table is made from them.
    TarnNet* const net = tarn_arena_init(block.data(), uint32_t(block.size()));
    const uint32_t layer = tarn_arena_alloc(net, op_resize_bilinear.type->record.size);
    op_resize_bilinear.type->record.init(net, at<std::byte>(net, layer));
    at<TarnLayer>(net, layer)->inputs = {tarn_tensor_alloc(net), 1};
    at<TarnLayer>(net, layer)->outputs = {tarn_tensor_alloc(net), 1};
    write_shape({1, 1, 3, 4}, input(net, layer).dims);
    write_shape({1, 1, 2, 8}, output(net, layer).dims);
    *at<Word>(net, layer + half_pixel) = 1;
    const uint32_t state = tarn_arena_alloc(net, op_resize_bilinear.vulkan.real->record.size);
    ASSERT_EQ(vk_resize_bilinear_coord_table(net, state, layer), 0);

    struct Entry {
        int32_t low, high;
        float fraction;
        bool operator==(const Entry&) const = default;
    } table[10];
    // The state holds the table's offset in the net. Its ten entries are the 8 output columns,
    // then the 2 rows.
    std::memcpy(table, at<std::byte>(net, *at<Word>(net, state + table_in_state)), sizeof table);
    // Column 0 lies at 0.5 x 4/8 - 0.5 = -0.25: the fraction is taken from -1, and only then are
    // both neighbours held to 0. Column 7, at 3.25, has its upper neighbour held to 3. Row 1 lies
    // at 1.5 x 3/2 - 0.5 = 1.75, between rows 1 and 2.
    EXPECT_EQ(table[0], (Entry{0, 0, 0.75f}));
    EXPECT_EQ(table[7], (Entry{3, 3, 0.25f}));
    EXPECT_EQ(table[9], (Entry{1, 2, 0.75f}));
}
