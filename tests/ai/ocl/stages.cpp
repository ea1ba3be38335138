// All sixteen kernels of stages.cl by themselves, on an image so small that Oclgrind runs them too.
#include <gtest/gtest.h>

#include "ai/denoiser.h"
#include "ai/ocl/state.h"
#include "engine/opencl/opencl.h"
#include "support/opencl.h"

namespace {
const cv::Size image_cells = {8, 4}, part_cells = {4, 2};
constexpr int white = 16383;
constexpr std::array<cl_int, 4> gains_q10 = {2048, 1024, 1024, 1536};
constexpr std::array<float, 4> gains = {2, 1, 1, 1.5f};

template <class... Arguments> void launch(const OclState& state, int which, cv::Size cells, Arguments... arguments) {
    const cl_kernel kernel = state.kernels[which];
    cl_int status = CL_SUCCESS;
    cl_uint index = 0;
    ((status |= tarn_clSetKernelArg(kernel, index++, sizeof arguments, &arguments)), ...);
    const size_t items[] = {size_t(cells.width), size_t(cells.height)};
    status |= tarn_clEnqueueNDRangeKernel(state.queue, kernel, 2, nullptr, items, nullptr, 0, nullptr, nullptr);
    EXPECT_EQ(status, CL_SUCCESS) << which;
}

// Part by part into the net's input and straight out of it again, with the noise. The quad kernels take a flag.
template <class... Flag>
cv::Mat1s there_and_back(const OclParam& ocl, int first, const cv::Mat1s& frame, Flag... quad) {
    const OclState& state = *ocl.state;
    const cl_mem in = state.input_buffer, out = state.output_buffer, planes = tarn_cl_ext_tensor_buffer(ocl.net_input);
    constexpr int row_pitch = tile_side, slice_pitch = tile_cells, use_pow = 1, add_noise = 1;
    cv::Mat1s result = frame.clone();
    EXPECT_EQ(Ocl_WriteInput(result.ptr<uint16_t>(), ocl), ok);
    launch(state, first, image_cells, in, ocl.width, gains_q10, white, quad...);
    for (int row = 0; row < image_cells.height; row += part_cells.height)
        for (int column = 0; column < image_cells.width; column += part_cells.width) {
            launch(state, first + 1, part_cells, in, ocl.width, planes, row_pitch, slice_pitch, row, column, 0.0f,
                   float(white), use_pow, quad...);
            launch(state, first + 2, part_cells, planes, row_pitch, slice_pitch, state.noise, tile_side, out, ocl.width,
                   row, column, 0.0f, float(white), 0, part_cells.height, 0, part_cells.width, use_pow, add_noise,
                   quad...);
        }
    launch(state, first + 3, image_cells, out, ocl.width, out, ocl.width, white, gains, quad...);
    EXPECT_EQ(Ocl_ReadOutput(result.ptr<uint16_t>(), ocl), ok);
    return result;
}

// What the noise makes of each sample, whose colour covers `side` x `side` of them.
cv::Mat1s brightened(const cv::Mat1s& frame, double noise, int side) {
    cv::Mat1s result(frame.size());
    for (int y = 0; y < frame.rows; ++y)
        for (int x = 0; x < frame.cols; ++x) {
            const double scale = gains[size_t(y / side % 2 * 2 + x / side % 2)] / double(white);
            const auto curve = [](double v, double power) { return std::copysign(std::pow(std::abs(v), power), v); };
            result(y, x) = cv::saturate_cast<int16_t>(curve(curve(frame(y, x) * scale, 1 / 2.2) + noise, 2.2) / scale);
        }
    return result;
}
}

TEST(OclStages, EveryFamilyOfKernelsGivesEachColourItsGain) {
    NEEDS_OPENCL();
    constexpr int half_precision = 14;         // codes
    const std::vector<float> noise(tile_cells, 0.1f);
    const ops::Blobs blobs = scaling_net();
    EngineModel net;
    ASSERT_EQ(net.open(nullptr, blobs.graph, blobs.weights), ok);
    for (const bool has_sign : {false, true}) {
        SCOPED_TRACE(has_sign);
        cv::Mat1s frame(image_cells * 2);
        cv::RNG(7).fill(frame, cv::RNG::UNIFORM, has_sign ? -white / 3 : 0, white / 3);
        OclParam ocl = {.height = frame.rows, .width = frame.cols, .signed_samples = has_sign, .svm = false};
        ASSERT_EQ(Ocl_Init(ocl, net.net(), noise.data()), ok);
        const cv::Mat1s plain = there_and_back(ocl, proc0, frame);
        EXPECT_LE(largest_difference(plain, brightened(frame, noise[0], 1)), half_precision);
        EXPECT_EQ(largest_difference(there_and_back(ocl, proc0_quad, frame, 0), plain), 0);
        EXPECT_LE(largest_difference(there_and_back(ocl, proc0_quad, frame, 1), brightened(frame, noise[0], 2)),
                  half_precision);
        EXPECT_EQ(Ocl_Release(ocl), ok);
    }
}
