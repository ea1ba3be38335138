// Finds a kernel's fastest local size by trying them.
#include "engine/opencl/kernel.h"

namespace {
// As the largest value it loses every comparison with a real time, so the search needs no special
// case for failed runs.
constexpr uint64_t never = UINT64_MAX;         // the time of a run that fails

// A queue that keeps times. What the runtime's queue holds has been done before it begins.
class Stopwatch {
public:
    // Waiting first keeps earlier work from sharing the GPU with the timed runs. If the wait or
    // the creation fails, queue stays null and every measurement answers never.
    explicit Stopwatch(const TarnClKernel& kernel) : kernel(kernel.kernel) {
        const TarnClRuntime& runtime = *kernel.runtime;
        if (tarn_clFinish(runtime.queue) == CL_SUCCESS)
            queue = tarn_clCreateCommandQueue(runtime.context, runtime.device, CL_QUEUE_PROFILING_ENABLE, nullptr);
    }
    ~Stopwatch() { if (queue) tarn_clReleaseCommandQueue(queue); }
    Stopwatch(const Stopwatch&) = delete;

    // Time on the device from start to end, without the wait in the queue, cut to whole
    // microseconds: 2999 ns give 2. Without a local size the driver picks one.
    uint64_t microseconds(const ClRange& global, const std::optional<ClRange>& local) const {
        cl_event run = nullptr;
        if (!queue || tarn_clEnqueueNDRangeKernel(queue, kernel, 3, nullptr, global.data(),
                                                  local ? local->data() : nullptr, 0, nullptr, &run))
            return never;
        cl_ulong start_ns = 0, end_ns = 0;
        const bool failed =
            tarn_clFinish(queue) || tarn_clWaitForEvents(1, &run) ||
            tarn_clGetEventProfilingInfo(run, CL_PROFILING_COMMAND_START, sizeof start_ns, &start_ns, nullptr) ||
            tarn_clGetEventProfilingInfo(run, CL_PROFILING_COMMAND_END, sizeof end_ns, &end_ns, nullptr);
        // The release stands first so that the event is given back after a failed run too.
        return tarn_clReleaseEvent(run) || failed ? never : (end_ns - start_ns) / 1000;
    }

private:
    cl_kernel kernel;
    cl_command_queue queue = nullptr;
};

// The most work items of a group along each axis.
std::optional<ClRange> largest_sides(cl_device_id device) {
    cl_uint axes = 0;
    ClRange sides = {};
    if (tarn_clGetDeviceInfo(device, CL_DEVICE_MAX_WORK_ITEM_DIMENSIONS, sizeof axes, &axes, nullptr)) return {};
    // ClRange has room for three axes, so a device with another number of them isn't tuned.
    if (axes != sides.size()) return {};
    if (tarn_clGetDeviceInfo(device, CL_DEVICE_MAX_WORK_ITEM_SIZES, sizeof sides, sides.data(), nullptr)) return {};
    return sides;
}

// Counts through the powers of two, x fastest. False: there is none left, or only the one group that covers it all.
bool advance(ClRange& local, const ClRange& global, const ClRange& sides) {
    // An axis that can't double goes back to 1 and the next one doubles. For a global size of 4,
    // 2, 1 and ample sides, 1,1,1 is followed by 2,1,1, then 4,1,1, then 1,2,1, then 2,2,1;
    // reaching 4,2,1 answers false.
    for (size_t axis = 0; axis < local.size(); local[axis++] = 1)
        if (2 * local[axis] <= std::min(global[axis], sides[axis])) {
            local[axis] *= 2;
            return global[0] >= 2 * local[0] || global[1] >= 2 * local[1] || global[2] >= 2 * local[2];
        }
    return false;
}

// A tile of floats with a border of one.
bool size_local_memory(TarnClKernel* kernel, int32_t argument, const ClRange& local) {
    // A negative index means that the kernel takes no local memory.
    if (argument < 0) return true;
    // For a local size of 8 by 4 and a record that starts 4, 1, this gives 34 columns and 6 rows,
    // so 816 bytes.
    const size_t columns = local[0] * size_t((*kernel->launch_record)[0]) + 2;
    const size_t rows = local[1] * size_t((*kernel->launch_record)[1]) + 2;
    return tarn_cl_kernel_object_set_arg(kernel, uint32_t(argument), columns * rows * sizeof(float), nullptr);
}
}

int tarn_cl_kernel_enqueue_profiled(TarnClKernel* kernel, uint64_t* microseconds) {
    *microseconds =
        kernel->kernel && kernel->global ? Stopwatch(*kernel).microseconds(*kernel->global, kernel->local) : 0;
    return *microseconds != never;
}

int tarn_cl_kernel_tune_variant(TarnClKernel* kernel, uint32_t variant, const TarnClWorkDims& shape, ClRange* best,
                                uint64_t* best_time, int32_t local_memory_argument) {
    if (variant != 0 || !kernel->kernel || !kernel->global) return 0;
    // The computation writes its result into the kernel, so the range for this shape is taken from
    // there and the bound one put back.
    const ClRange bound_global = *kernel->global;
    if (!tarn_cl_kernel_compute_global(kernel, shape)) return 0;
    const ClRange global = *kernel->global;
    kernel->global = bound_global;

    const Stopwatch stopwatch(*kernel);
    *best = {};
    *best_time = never;
    // The driver's own choice is the time to beat; if nothing does, best stays all zeros. A kernel
    // with local memory can't run this way, as its buffer depends on the local size.
    if (local_memory_argument < 0 && (*best_time = stopwatch.microseconds(global, {})) == never) return 0;
    const size_t limit = tarn_cl_kernel_work_group_limit(kernel);
    const std::optional<ClRange> sides = largest_sides(kernel->runtime->device);
    if (!limit || !sides) return 0;

    ClRange local = {1, 1, 1};
    do {
        // In a do loop, continue still evaluates the condition, so a skipped size advances to the
        // next.
        if (local[0] * local[1] * local[2] > limit || !divides(local, global)) continue;
        if (!size_local_memory(kernel, local_memory_argument, local)) continue;
        if (const uint64_t time = stopwatch.microseconds(global, local); time < *best_time)
            *best = local, *best_time = time;
    } while (advance(local, global, *sides));
    // The argument still has the size of the last trial, so it is set again for the winner.
    return size_local_memory(kernel, local_memory_argument, *best);
}
