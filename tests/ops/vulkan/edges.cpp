// A caller's buffers on Vulkan, against the formulas for their places.
#include <cmath>

#include "../side.h"
#include "support/test_gpu.h"

namespace {
using enum TarnDataType;
using enum TarnLayout;

// Five channels leave one over after a group of four, and the height and width are odd. Images
// have even ones, since a chroma sample covers two rows and two columns.
constexpr Shape plain_shape = {2, 5, 3, 7}, image_shape = {2, 2, 6, 10};

// The input is the output too, with no layer between, so what comes back has gone through the
// conversions alone.
Blobs passage(const Shape& shape, DataType type, TarnLayout layout = nchw) {
    NetBuilder b;
    b.output(b.input(shape, {.type = type, .layout = layout, .range = Range{0, 255}}));
    return b.finish(Backend::vulkan);
}

// The caller gives the count, as input and output may differ in length: 12 bytes of an image come
// out as 16 below.
template <class To, class From>
std::vector<To> passed(TarnNet* net, Side in, std::vector<From> from, Side out, size_t count) {
    std::vector<To> to(count);
    EXPECT_EQ(forward(net, in, from.data(), out, to.data()), 0);
    return to;
}

SUITE_IN_BOTH_MODES(VulkanEdges);
}

TEST_P(VulkanEdges, EveryAcceptedPairKeepsEachElement) {
    for (const DataType own : {f32, f16, u8, i16, i32}) {
        OpenNet opened(passage(plain_shape, own));
        const Side known = {own, nchw};
        // A floating-point tensor is tried with f32, f16 and u8 on the caller's side, an integer
        // one with its own type alone.
        for (const Alignments& align : {none_aligned, all_16})
            for (const DataType type : own == f32 || own == f16 ? std::vector{f32, f16, u8} : std::vector{own}) {
                for (const TarnLayout layout : {nchw, nhwc})
                    expect_passage(opened.net, plain_shape, {type, layout, align}, known);
                for (const TarnLayout layout : {nchw, nhwc, ncdhw})
                    expect_passage(opened.net, plain_shape, known, {type, layout, align}, 5);
            }
    }
}

TEST_P(VulkanEdges, ImagesLieInLanes) {
    for (const DataType own : {f16, u8})
        for (const TarnLayout layout : {nv21, nv12, i420}) {
            OpenNet opened(passage(image_shape, own, layout));
            // Each side is the aligned one once, so that a mistake in reading can't be hidden by
            // the same mistake in writing.
            const Side dense = {u8, layout, none_aligned, true}, spread = {u8, layout, all_16, true};
            expect_passage(opened.net, image_shape, dense, spread);
            expect_passage(opened.net, image_shape, spread, dense, 5);
        }
    OpenNet opened(passage({1, 2, 2, 4}, f32, nv21));
    // Eight bytes of luma, then the pairs (10, 20) and (11, 21). A pair covers two by two pixels,
    // so V fills both rows of lane 1 with 20, 20, 21, 21, though the tensor itself is described as
    // nv21.
    const std::vector<uint8_t> u_first = {1, 2, 3, 4, 5, 6, 7, 8, 10, 20, 11, 21};
    using Bytes = std::vector<uint8_t>;
    EXPECT_EQ(passed<uint8_t>(opened.net, {u8, nv12}, u_first, {u8, nchw}, 16),       // lanes 0 and 1, which is V
              (Bytes{1, 2, 3, 4, 5, 6, 7, 8, 20, 20, 21, 21, 20, 20, 21, 21}));
    EXPECT_EQ(passed<uint8_t>(opened.net, {u8, nv12}, u_first, {u8, i420}, 12),
              (Bytes{1, 2, 3, 4, 5, 6, 7, 8, 10, 11, 20, 21}));
}

TEST_P(VulkanEdges, BytesAreCutOffAndHalvesRounded) {
    // Between 1 and 2 a half has steps of 2^-10, so the last three lie 0.75, 0.5 and 1.5 steps
    // above 1: one clear case and two ties. As bytes, fractions are dropped, 300 stops at 255, and
    // −1 and NaN give 0.
    const std::vector<float> values = {0.99f, 254.9f, 300, -1, NAN, 1 + 0x1.8p-11f, 1 + 0x1p-11f, 1 + 0x1.8p-10f};
    OpenNet floats(passage({1, 1, 1, 8}, f32)), halves(passage({1, 1, 1, 8}, f16));
    EXPECT_EQ(passed<uint8_t>(floats.net, {f32, nchw}, values, {u8, nchw}, 8),
              (std::vector<uint8_t>{0, 254, 255, 0, 0, 1, 1, 1}));
    for (TarnNet* net : {floats.net, halves.net}) {
        const std::vector<uint16_t> bits = passed<uint16_t>(net, {f32, nchw}, values, {f16, nchw}, 8);
        // A NaN has many bit patterns, so its bits are left open; the rest must agree exactly.
        for (size_t i = 0; i < values.size(); ++i)
            EXPECT_TRUE(std::isnan(values[i]) || bits[i] == tarn_float_to_half(values[i])) << values[i];
    }
}

TEST_P(VulkanEdges, WhatTheyCannotConvertIsRefused) {
    OpenNet opened(passage(plain_shape, f32));
    const Side known = {f32, nchw};
    std::vector<float> from(plain_shape.elements()), to(from.size());
    const struct {
        Side in, out;
        int status;
        const char* text;
    } cases[] = {
        {{f32, ncdhw}, known, 3, "Unsupported data layout in Input OpEnv!\n"},
        {known, {f32, ndhwc}, 3, "Unsupported data layout in Output OpEnv!\n"},
        {{i16, nchw}, known, tarn_unsupported, ""},
        {known, {i32, nchw}, tarn_unsupported, ""},
        {{u8, nv21}, known, tarn_bad_argument, ""},       // five channels
    };
    for (const auto& c : cases) {
        // Captured anew for each case, since the last three must print nothing.
        testing::internal::CaptureStdout();
        EXPECT_EQ(forward(opened.net, c.in, from.data(), c.out, to.data()), c.status) << c.in << " to " << c.out;
        EXPECT_EQ(testing::internal::GetCapturedStdout(), c.text);
    }
    const int submissions = vulkan_stand_in.submissions;
    EXPECT_EQ(forward(opened.net, known, nullptr, known, nullptr), 0);
    EXPECT_EQ(vulkan_stand_in.submissions, submissions + 1);
}
