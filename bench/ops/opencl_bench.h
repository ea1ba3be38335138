// Times on the OpenCL device: of a net, and of a plain kernel to hold it against. Both want a ClReference to live.
//
//     const double ratio = forward_time(b, shape) / PlainKernel(source).time({items}, out, in);
#pragma once
#include "device_net.h"
#include "engine/opencl/entry_points.h"
#include "engine/opencl/opencl.h"

// In milliseconds.
inline double forward_time(const ops::NetBuilder& b, const ops::Shape& input) {
    return fastest(DeviceNet(b, ops::Backend::opencl, input, tarn_cl_finish), device_turns);
}

// So many ones on the device.
class PlainBuffer {
public:
    explicit PlainBuffer(size_t floats) {
        std::vector<float> ones(floats, 1);
        memory = tarn_clCreateBuffer(tarn_cl_get_context(), CL_MEM_COPY_HOST_PTR, sizeof(float) * floats, ones.data(),
                                     nullptr);
    }
    PlainBuffer(const PlainBuffer&) = delete;
    ~PlainBuffer() { tarn_clReleaseMemObject(memory); }

    cl_mem memory;
};

// The kernel of a source that is called `plain`.
class PlainKernel {
public:
    explicit PlainKernel(const char* source)
        : program(tarn_clCreateProgramWithSource(tarn_cl_get_context(), 1, &source, nullptr, nullptr)) {
        check(program && !tarn_clBuildProgram(program, 0, nullptr, "-cl-mad-enable", nullptr, nullptr));
        kernel = tarn_clCreateKernel(program, "plain", nullptr);
    }
    PlainKernel(const PlainKernel&) = delete;
    ~PlainKernel() { tarn_clReleaseKernel(kernel), tarn_clReleaseProgram(program); }

    // In milliseconds. The driver chooses the work groups, as it does for a layer that hasn't been tuned.
    double time(const std::vector<size_t>& items, const auto&... arguments) const {
        cl_uint index = 0;
        (check(!tarn_clSetKernelArg(kernel, index++, sizeof arguments, &arguments)), ...);
        const cl_command_queue queue = tarn_cl_get_queue();
        return fastest([&] {
            check(!tarn_clEnqueueNDRangeKernel(queue, kernel, cl_uint(items.size()), nullptr, items.data(), nullptr, 0,
                                               nullptr, nullptr));
            check(!tarn_cl_finish());
        }, device_turns);
    }

private:
    cl_program program;
    cl_kernel kernel;
};
