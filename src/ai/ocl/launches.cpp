// The kernels of stages.cl with their arguments. Only the quad forms are launched: they serve both kinds of sensor.
#include <algorithm>

#include "ai/ai.h"
#include "ai/ocl/state.h"
#include "common/fixed_point.h"
#include "engine/opencl/opencl.h"

namespace {
struct Image {
    uint16_t* shared;                          // null: it lies in the buffer
    cl_mem buffer;
};
Image input_image(const OclParam& param) { return {param.input_image, param.state->input_buffer}; }
Image output_image(const OclParam& param) { return {param.output_image, param.state->output_buffer}; }

struct Planes {
    explicit Planes(const TarnTensor* tensor)
        : buffer(tarn_cl_ext_tensor_buffer(tensor)), row_pitch(cl_int(tarn_cl_ext_tensor_row_pitch(tensor))),
          slice_pitch(cl_int(tarn_cl_ext_tensor_plane_size(tensor))) {}
    cl_mem buffer;
    cl_int row_pitch, slice_pitch;             // elements
};

// OpenCL compares the size with that of the kernel's parameter, so the C++ type counts. A bool
// would go as one byte, hence the cl_int around it in the launches below.
template <class Value> cl_int set_argument(cl_kernel kernel, cl_uint index, const Value& value) {
    return ocl_logged("clSetKernelArg", tarn_clSetKernelArg(kernel, index, sizeof value, &value));
}

// An Image prefers this overload to the template; the cl_mem inside it then goes through the
// template.
cl_int set_argument(cl_kernel kernel, cl_uint index, const Image& image) {
    if (!image.shared) return set_argument(kernel, index, image.buffer);
    return ocl_logged("clSetKernelArgSVMPointer", tarn_clSetKernelArgSVMPointer(kernel, index, image.shared));
}

struct Cells {
    int columns, rows;
};

// With a work item for each cell. Stops at the first failure.
template <class... Arguments>
int launch(const OclParam& param, OclKernel which, Cells cells, const Arguments&... arguments) {
    const cl_kernel kernel = param.state->kernels[which];
    const cl_command_queue queue = param.state->queue;
    cl_int status = CL_SUCCESS;
    // The comma fold runs from left to right, so the arguments of a launch must stand in the order
    // of the kernel's parameters.
    cl_uint index = 0;
    ((status = status ? status : set_argument(kernel, index++, arguments)), ...);
    if (status) return status;
    const size_t items[] = {size_t(cells.columns), size_t(cells.rows)};
    // Without a local size the driver picks the work groups. The flush submits the kernel now, but
    // doesn't wait for it.
    status = tarn_clEnqueueNDRangeKernel(queue, kernel, 2, nullptr, items, nullptr, 0, nullptr, nullptr);
    return status ? ocl_logged("clEnqueueNDRangeKernel", status) : ocl_logged("clFlush", tarn_clFlush(queue));
}

// A cell is 2 × 2 samples: 4000 × 3000 samples give 2000 × 1500 work items.
Cells whole_image(const OclParam& param) { return {(param.width + 1) / 2, (param.height + 1) / 2}; }
cl_int white_of(uint32_t depth) { return (1 << depth) - 1; }
// Relies on the order of the enum: whatever comes after ai_gbrg counts as quad.
cl_int is_quad_bayer(const OclParam& param) { return param.family > ai_gbrg; }
}

int Ocl_Pre(const OclParam& param) {
    const Image image = input_image(param);
    const cl_int white = white_of(param.input_depth), quad = is_quad_bayer(param);
    // The gains change the input image itself, so they must run once for a frame and before a tile
    // is read: tile 0 has to come first. The in-order queue lets proc1_quad follow without a wait.
    // A gain of 1.5 goes as 1536.
    if (param.tile.index == 0) {
        constexpr float one_q10 = 1024;
        std::array<cl_int, 4> gains_q10;
        std::ranges::transform(param.gains, gains_q10.begin(), [](float gain) { return to_int(gain * one_q10); });
        const int status = launch(param, proc0_quad, whole_image(param), image, param.width, gains_q10, white, quad);
        if (status) return status;
    }
    const Planes to(param.net_input);
    return launch(param, proc1_quad, {tile_side, tile_side}, image, param.width, to.buffer, to.row_pitch,
                  to.slice_pitch, param.tile.row, param.tile.column, float(param.black), float(white),
                  cl_int{param.use_pow}, quad);
}

int Ocl_Pro(const OclParam& param) {
    const Image image = output_image(param);
    const cl_int white = white_of(param.output_depth), quad = is_quad_bayer(param);
    const DenoiseTile& tile = param.tile;
    const Planes from(param.net_output);
    // The work items cover the tile's rectangle, whose right and bottom are exclusive: its size is
    // the plain difference.
    const int status = launch(param, proc2_quad, {tile.right - tile.left, tile.bottom - tile.top}, from.buffer,
                              from.row_pitch, from.slice_pitch, param.state->noise, tile_side, image, param.width,
                              tile.row, tile.column, float(param.black), float(white), tile.top, tile.bottom,
                              tile.left, tile.right, cl_int{param.use_pow}, cl_int{param.add_noise}, quad);
    // The index, not a count of finished tiles, sets off the final pass over the whole image, so
    // the tile with the last index must run last. The pass takes the same image for both of its
    // image arguments, and the gains as floats.
    if (status || tile.index + 1 < param.tile_count) return status;
    return launch(param, proc3_quad, whole_image(param), image, param.width, image, param.width, white, param.gains,
                  quad);
}
