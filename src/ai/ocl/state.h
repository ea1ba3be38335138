// The OpenCL objects behind an OclParam.
#pragma once
#include "ai/ocl/log.h"
#include "ai/ocl/ocl.h"
#include "ai/ocl/programs.h"
#include "engine/opencl/entry_points.h"

enum OclKernel { proc0, proc1, proc2, proc3, proc0_quad, proc1_quad, proc2_quad, proc3_quad, ocl_kernel_count };

struct OclState {
    cl_platform_id platform;                   // these four are the engine's
    cl_device_id device;
    cl_context context;
    cl_command_queue queue;
    cl_program program = nullptr;
    cl_kernel kernels[ocl_kernel_count] = {};
    cl_mem input_buffer = nullptr, output_buffer = nullptr;   // without shared virtual memory
    cl_mem noise = nullptr;
};

inline size_t image_bytes(const OclParam& param) {
    return size_t(param.height) * size_t(param.width) * sizeof(uint16_t);
}
