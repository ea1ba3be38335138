/*
 * Takes a kernel from its name to the queue. The constructor derives suffix and build options from
 * the GPU, the build gets a program from the runtime and makes the kernel, and then arguments and
 * sizes are set before it is enqueued. The global size needs the launch record that the build
 * brings, and the local size is fitted to the global one, so the steps have to come in this order.
 * Without a kernel, setting arguments and enqueuing do nothing and answer 1.
 */
#include "engine/opencl/kernel.h"

#include <algorithm>

void tarn_cl_kernel_ctor(TarnClKernel* kernel, bool half) {
    TarnClRuntime& runtime = tarn_cl_runtime();
    kernel->runtime = &runtime;
    kernel->suffix = std::string(runtime.gpu.image_mode ? "_image" : "_buffer") + (half ? "_half" : "");

    const ClVendor vendor = runtime.gpu.vendor;
    const bool by_amd = vendor == ClVendor::amd || vendor == ClVendor::samsung;
    std::string& options = kernel->options;
    options = cl_fast_math;
    if (vendor == ClVendor::qualcomm) options += " -DWORK_GROUP_SIZE_HINT_ENABLE";
    if ((vendor == ClVendor::arm || vendor == ClVendor::huawei) &&
        mentions(runtime.extensions, {"cl_arm_non_uniform_work_group_size"}))
        options += " -cl-arm-non-uniform-work-group-size";     // others refuse programs that ask for it
    options += by_amd ? " -DMAD=fma" : " -DMAD=mad";
    // AMD and Samsung get USE_HALF_IO even where cl_khr_fp16 is listed.
    if (half) options += !by_amd && mentions(runtime.extensions, {"cl_khr_fp16"}) ? " -DUSE_HALF" : " -DUSE_HALF_IO";
}

void tarn_cl_kernel_reset(TarnClKernel* kernel) {
    if (kernel->kernel) tarn_clReleaseKernel(kernel->kernel);
    kernel->kernel = nullptr;
}

void tarn_cl_kernel_dtor(TarnClKernel* kernel) {
    if (kernel) tarn_cl_kernel_reset(kernel);
    delete kernel;
}

int tarn_cl_kernel_build(TarnClKernel* kernel, const char* name, uint32_t variant) {
    // A kernel that is already built stays, whatever name or variant is asked for now; a reset has
    // to come first.
    if (kernel->kernel) return 1;
    kernel->name = name + kernel->suffix;
    const TarnClProgramEntry* const entry =
        tarn_cl_program_get(kernel->runtime, kernel->name, variant, kernel->options);
    if (!entry) return 0;
    kernel->launch_record = &entry->launch_record;
    kernel->kernel = tarn_clCreateKernel(entry->program, entry->entry_point.c_str(), nullptr);
    return kernel->kernel != nullptr;
}

int tarn_cl_kernel_object_set_arg(TarnClKernel* kernel, uint32_t index, size_t size, const void* value) {
    // OpenCL answers 0 for success, hence the negation.
    return !kernel->kernel || !tarn_clSetKernelArg(kernel->kernel, index, size, value);
}

int tarn_cl_kernel_object_set_svm_arg(TarnClKernel* kernel, uint32_t index, const void* pointer) {
    return !kernel->kernel || !tarn_clSetKernelArgSVMPointer(kernel->kernel, index, pointer);
}

int tarn_cl_kernel_compute_global(TarnClKernel* kernel, const TarnClWorkDims& shape) {
    if (!kernel->launch_record || std::ranges::count(shape, 0u)) return 0;
    const auto items = [&](size_t axis) -> size_t {
        const int32_t each = (*kernel->launch_record)[axis];
        // Rounds up, so that a last, partly filled item is run too: a width of 10 at 4 elements
        // each gives (10 + 4 - 1) / 4 = 3 items.
        return each > 0 ? (size_t{shape[axis]} + size_t(each) - 1) / size_t(each) : 0;
    };
    // The range has three axes, so depth, channels and batch are multiplied into the last one.
    kernel->global = {items(0), items(1), items(2) * items(3) * items(4)};
    return 1;
}

bool divides(const ClRange& local, const ClRange& global) {
    // The part is tested before the remainder, as a division by zero is undefined.
    return std::ranges::equal(local, global, [](size_t part, size_t whole) { return part && whole % part == 0; });
}

// A zero in the wanted size means no wish. A global size of {8, 8, 3} then cuts {4, 4, 4} down to
// {4, 4, 3}, which divides it and is kept. With {10, 8, 3} the 10 leaves a remainder of 2, so
// local stays empty.
int tarn_cl_kernel_choose_local(TarnClKernel* kernel, const ClRange& wanted, bool driver_chooses) {
    const ClGpuKind& gpu = kernel->runtime->gpu;
    kernel->local.reset();
    ClRange local = wanted;
    if (std::ranges::count(wanted, 0u)) {
        if (driver_chooses || gpu.vendor != ClVendor::qualcomm || mentions(gpu.family, {"adreno_509"})) return 1;
        local = {4, 4, 4};
    }
    if (!kernel->global) return 1;
    for (size_t axis = 0; axis < local.size(); ++axis) local[axis] = std::min(local[axis], (*kernel->global)[axis]);
    if (divides(local, *kernel->global)) kernel->local = local;
    return 1;
}

// Before the build this answers the stored limit, 1 at first. A failed query answers 0 and leaves
// the stored one alone.
size_t tarn_cl_kernel_work_group_limit(TarnClKernel* kernel) {
    if (!kernel->kernel) return kernel->work_group_limit;
    const cl_device_id device = kernel->runtime->device;
    size_t of_device = 0, of_kernel = 0;
    if (tarn_clGetDeviceInfo(device, CL_DEVICE_MAX_WORK_GROUP_SIZE, sizeof of_device, &of_device, nullptr)) return 0;
    if (tarn_clGetKernelWorkGroupInfo(kernel->kernel, device, CL_KERNEL_WORK_GROUP_SIZE, sizeof of_kernel, &of_kernel,
                                      nullptr))
        return 0;
    return kernel->work_group_limit = std::min(of_device, of_kernel);
}

int tarn_cl_kernel_enqueue(TarnClKernel* kernel) {
    if (!kernel->kernel || !kernel->global) return 1;
    return !tarn_clEnqueueNDRangeKernel(kernel->runtime->queue, kernel->kernel, 3, nullptr, kernel->global->data(),
                                        kernel->local ? kernel->local->data() : nullptr, 0, nullptr, nullptr);
}
