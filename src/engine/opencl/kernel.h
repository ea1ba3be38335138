// One kernel of one operator: built by its name, sized by a tensor's shape, enqueued.
//
// Functions answer 1 when done, else 0. Operators reach them through a TarnClKernelHandle (opencl.h).
#pragma once
#include <optional>

#include "engine/opencl/runtime.h"

using TarnClWorkDims = std::array<uint32_t, 5>;        // W, H, D, C, N, in elements
using ClRange = std::array<size_t, 3>;                 // work items

struct TarnClKernel {
    TarnClRuntime* runtime = nullptr;
    std::string options;                       // for a build from source
    std::string name;                          // with the suffix
    std::string suffix;                        // kind of memory, precision
    std::optional<ClRange> global, local;      // without a local size the driver chooses
    size_t work_group_limit = 1;
    cl_kernel kernel = nullptr;
    const TarnClLaunchRecord* launch_record = nullptr;
};

void tarn_cl_kernel_ctor(TarnClKernel* kernel, bool half);
void tarn_cl_kernel_reset(TarnClKernel* kernel);       // releases what the build has made
void tarn_cl_kernel_dtor(TarnClKernel* kernel);        // and deletes it

// A variant that the program lacks means the first.
int tarn_cl_kernel_build(TarnClKernel* kernel, const char* name, uint32_t variant);
int tarn_cl_kernel_object_set_arg(TarnClKernel* kernel, uint32_t index, size_t size, const void* value);
int tarn_cl_kernel_object_set_svm_arg(TarnClKernel* kernel, uint32_t index, const void* pointer);
int tarn_cl_kernel_compute_global(TarnClKernel* kernel, const TarnClWorkDims& shape);
int tarn_cl_kernel_choose_local(TarnClKernel* kernel, const ClRange& wanted, bool driver_chooses);
size_t tarn_cl_kernel_work_group_limit(TarnClKernel* kernel);
int tarn_cl_kernel_enqueue(TarnClKernel* kernel);

// Whether work groups of the local size cover the global one exactly, as OpenCL 1.2 demands.
bool divides(const ClRange& local, const ClRange& global);

// Both wait for the runtime's queue, then time on one of their own.
int tarn_cl_kernel_enqueue_profiled(TarnClKernel* kernel, uint64_t* microseconds);
// The fastest local size, or zeros when the driver's choice wins. An object has one variant to tune, 0: the entry point
// that it was built with and that has its arguments. Without an argument of local memory: −1.
int tarn_cl_kernel_tune_variant(TarnClKernel* kernel, uint32_t variant, const TarnClWorkDims& shape, ClRange* local,
                                uint64_t* microseconds, int32_t local_memory_argument);
