// A caller's buffers at the edges of a net on OpenCL.
#include <cmath>

#include "../side.h"
#include "ops/elements/elements.h"
#include "ops/frame/opencl/record.h"
#include "pool.h"
#include "support/opencl.h"

namespace {
using enum TarnDataType;
using enum TarnLayout;

// The input is itself the output, with no operator between, so whatever changes a value is a
// conversion at one of the two edges.
Blobs passage(const Shape& shape, DataType type, TarnLayout layout = nchw) {
    NetBuilder b;
    b.output(b.input(shape, {.type = type, .layout = layout, .range = Range{0, 255}}));
    return b.finish(Backend::opencl);
}

// Here buffers of four dimensions are rounded up like those of five.
Side as_volume(Side side) {
    side.layout = side.layout == nchw ? ncdhw : side.layout == nhwc ? ndhwc : side.layout;
    return side;
}

// Lays the same values out once as the input side and once as the output side wants them, and
// compares whole buffers. The result starts out filled with pad, so a write into the gaps between
// rows fails as well as a wrong element. The sides go to the net unchanged; only the buffers are
// built as volumes.
void expect_arrival(TarnNet* net, const Shape& shape, const Side& in, const Side& out) {
    const std::vector<float> values = counting(in.places(shape).size(), size_t(in.type));
    std::vector<uint8_t> given = as_volume(in).buffer(shape, values);
    const std::vector<uint8_t> wanted = as_volume(out).buffer(shape, values);
    std::vector<uint8_t> result(wanted.size(), pad);
    EXPECT_EQ(forward(net, in, given.data(), out, result.data()), 0) << in << " to " << out;
    EXPECT_TRUE(result == wanted) << in << " to " << out;
}
}

// On one net for each tensor: every change of type has to be noticed.
TEST(OpenClEdges, EveryTypeAndLayoutKeepsEachElement) {
    NEEDS_OPENCL();
    const ClReference runtime;
    // The second gives planes of 4 × 6 the device's own pitches.
    const Alignments alignments[] = {none_aligned, {4, 1, 1, 1}, {3, 5, 7, 11}, {1, 1, 1, 128}};
    for (const Shape& shape : {Shape{2, 3, 5, 7}, Shape{2, 3, 4, 8}, Shape{2, 3, 4, 6}, Shape{2, 3, 5, 7, 3}})
        for (const DataType own : {f32, f16, u8, i16}) {
            OpenNet opened(passage(shape, own, shape.d > 1 ? ncdhw : nchw));
            ASSERT_EQ(opened.status, 0);
            for (const DataType type : {f32, f16, u8, i16})
                for (const TarnLayout layout : {nchw, nhwc, ncdhw, ndhwc})
                    for (const Alignments& align : alignments) {
                        // A quantised tensor takes no type but its own at the edges. So a u8 net
                        // makes 4 layouts × 4 alignments × 2 directions = 32 runs for each shape,
                        // a float net 128.
                        if (is_quantised(own) && type != own) continue;
                        // One side stays plain while the other varies, so a failure points to one
                        // direction.
                        expect_arrival(opened.net, shape, {type, layout, align}, {own, nchw});
                        expect_arrival(opened.net, shape, {own, nchw}, {type, layout, align});
                    }
        }
}

TEST(OpenClEdges, CameraImagesPassPlaneByPlane) {
    NEEDS_OPENCL();
    const Shape shape = {2, 2, 6, 10};
    // An image takes 60 bytes of luma and 30 of chroma. The values 1 to 180 are distinct and never
    // 0, so swapped or unwritten bytes show.
    std::vector<uint8_t> frames(2 * 90), result(frames.size());
    for (size_t i = 0; i < frames.size(); ++i) frames[i] = uint8_t(i + 1);
    for (const DataType own : {f16, u8}) {
        OpenNet opened(passage(shape, own, nv21));
        EXPECT_EQ(forward(opened.net, {u8, nv21}, frames.data(), {u8, nv21}, result.data()), 0);
        // Puts a zeroed buffer in place of the result, or the next type could pass on what this
        // one left behind.
        EXPECT_EQ(std::exchange(result, std::vector<uint8_t>(frames.size())), frames);
        // The order of the chroma bytes isn't converted: the caller's layout has to be that of the
        // tensor. A request for alignment is turned down with a status of its own.
        EXPECT_EQ(forward(opened.net, {u8, nv12}, frames.data(), {u8, nv21}, result.data()), tarn_bad_argument);
        EXPECT_EQ(forward(opened.net, {u8, nv21}, frames.data(), {u8, nchw}, result.data()), tarn_bad_argument);
        EXPECT_EQ(forward(opened.net, {u8, nv21, all_16}, frames.data(), {u8, nv21}, result.data()), tarn_no_data);
    }
}

TEST(OpenClEdges, WholeTypesCutOffAndSaturate) {
    NEEDS_OPENCL();
    // As a half, 70000 becomes infinity and still has to arrive as 65535. Fractions are cut, not
    // rounded, and NaN becomes 0.
    std::vector<float> values = {-INFINITY, -1, 0.9f, 254.75f, 300, 70000, INFINITY, NAN};
    for (const DataType own : {f32, f16}) {
        OpenNet opened(passage({1, 1, 1, 8}, own));
        std::array<uint8_t, 8> bytes;
        // Unsigned, as i16 runs up to 65535 at this edge.
        std::array<uint16_t, 8> words;
        EXPECT_EQ(forward(opened.net, {f32, nchw}, values.data(), {u8, nchw}, bytes.data()), 0);
        EXPECT_EQ(bytes, (std::array<uint8_t, 8>{0, 0, 0, 254, 255, 255, 255, 0}));
        EXPECT_EQ(forward(opened.net, {f32, nchw}, values.data(), {i16, nchw}, words.data()), 0);
        EXPECT_EQ(words, (std::array<uint16_t, 8>{0, 0, 0, 254, 300, 65535, 65535, 0}));
    }
}

TEST(OpenClEdges, TypesWithoutAConversionAreRefused) {
    NEEDS_OPENCL();
    std::vector<float> buffer(8);
    // Each entry is the tensor's type, then the caller's input and output types. Only the first
    // needs to name std::array; the rest follow from it.
    for (const auto& [own, in, out] : {std::array{f32, i32, f32}, {f32, f32, i32}, {u8, f32, u8}, {u8, u8, i16},
                                       {f16, DataType(7), f16}, {f16, f16, DataType(98)}}) {
        OpenNet opened(passage({1, 1, 1, 8}, own));
        EXPECT_EQ(forward(opened.net, {in, nchw}, buffer.data(), {out, nchw}, buffer.data()), tarn_bad_argument);
        // A refusal must leave the net usable: the same net runs right after it. Eight floats are
        // room enough for each type used here.
        EXPECT_EQ(forward(opened.net, {own, nchw}, buffer.data(), {own, nchw}, buffer.data()), 0);
    }
}

// As a caller does who has kernels of his own; here they are the two plain copies.
TEST(OpenClEdges, WithoutBuffersTheTensorsAreTheCallers) {
    NEEDS_OPENCL();
    NetBuilder b;
    b.output(scale(b, b.input({1, 1, 1, 4}), std::vector<float>{3}));
    OpenNet opened(b.finish(Backend::opencl));
    TarnTensor *in = nullptr, *out = nullptr;
    Tarn_Net_GetInputTensor(opened.net, 0, &in);
    Tarn_Net_GetOutputTensor(opened.net, 0, &out);
    ASSERT_TRUE(in && out);
    // The test creates this buffer and destroys it at the end. The memory of the two tensors stays
    // the net's and is only borrowed.
    const ClTensor own = {{1, 1, 1, 4}, tarn_cl_mem_create_buffer(f32, 4, 1, 1, {1, 1, 1})};
    const auto copy = [&](const char* name, const ClTensor& from, const ClTensor& to) {
        TarnClKernelHandle kernel = {};
        tarn_cl_kernel_create(&kernel, name, f32);
        ClPass{true, &kernel}.bind(own, {from, to, Int4{4, 16, 4, 16}});
        EXPECT_EQ(tarn_cl_kernel_run(&kernel), 0);
        tarn_cl_kernel_release(&kernel);
    };
    std::array<float, 4> values = {1, 2, 3, 4};
    EXPECT_EQ(tarn_cl_mem_write({4, 4}, values.data(), {4, 4, 4}, own.memory, {4, 4, 4}), 0);
    // The order matters: the input tensor has to be filled before the forward pass and the output
    // read after it, since no caller's buffer is set to do either. The pass itself only multiplies
    // by 3.
    copy("input", own, {{}, tarn_cl_tensor_memory(*in)});
    EXPECT_EQ(Tarn_Net_Forward(opened.net, nullptr), 0);
    copy("output", {{}, tarn_cl_tensor_memory(*out)}, own);
    EXPECT_EQ(tarn_cl_mem_read({4, 4}, own.memory, {4, 4, 4}, values.data(), {4, 4, 4}), 0);
    EXPECT_EQ(values, (std::array<float, 4>{3, 6, 9, 12}));
    tarn_cl_mem_destroy(own.memory);
}
