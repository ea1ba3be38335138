// How the host reaches the two images.
#include "ai/ocl/state.h"

// The map blocks. On an in-order queue the kernels enqueued before it are therefore done when it
// returns, and the host sees what they wrote.
int Ocl_SvmMap(uint16_t* image, const OclParam& param) {
    if (!image) return CL_SUCCESS;
    const cl_int status = tarn_clEnqueueSVMMap(param.state->queue, CL_TRUE, CL_MAP_READ | CL_MAP_WRITE, image,
                                               image_bytes(param), 0, nullptr, nullptr);
    if (status) ocl_log("OpenCL Error: func clEnqueueSVMMap failed! error code = %d.\n", status);
    return status;
}

// Doesn't wait: the unmap takes its place in the queue, so kernels enqueued later find the host's
// data. The pointer is then the device's until the next map.
int Ocl_SvmUnmap(uint16_t* image, const OclParam& param) {
    if (!image) return CL_SUCCESS;
    const cl_int status = tarn_clEnqueueSVMUnmap(param.state->queue, image, 0, nullptr, nullptr);
    if (status) ocl_log("OpenCL Error: func clEnqueueSVMUnMap failed! error code = %d.\n", status);
    return status;
}

// Shared memory needs no copy, just the hand-over. The write to a buffer blocks, so the caller may
// reuse its memory at once.
int Ocl_WriteInput(uint16_t* image, const OclParam& param) {
    if (param.svm) return Ocl_SvmUnmap(image, param);
    const cl_int status = tarn_clEnqueueWriteBuffer(param.state->queue, param.state->input_buffer, CL_TRUE, 0,
                                                    image_bytes(param), image, 0, nullptr, nullptr);
    return ocl_logged("clEnqueueWriteBuffer", status);
}

int Ocl_ReadOutput(uint16_t* image, const OclParam& param) {
    if (param.svm) return Ocl_SvmMap(image, param);
    const cl_int status = tarn_clEnqueueReadBuffer(param.state->queue, param.state->output_buffer, CL_TRUE, 0,
                                                   image_bytes(param), image, 0, nullptr, nullptr);
    return ocl_logged("clEnqueueReadBuffer", status);
}
