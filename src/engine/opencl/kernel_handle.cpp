// Kernels as operators hold them, by a handle in their state.
#include <algorithm>
#include <bit>
#include <cstring>

#include "engine/opencl/kernel.h"
#include "engine/opencl/opencl.h"

namespace {
bool is_filled(const TarnClKernelHandle* handle) { return handle && handle->kernel; }
}

void tarn_cl_kernel_create(TarnClKernelHandle* handle, const char* name, TarnDataType type) {
    if (!handle || !name) return;
    auto kernel = std::make_unique<TarnClKernel>();
    tarn_cl_kernel_ctor(kernel.get(), type == TarnDataType::f16);
    // When the build fails, no cl_kernel has been made, so plain deletion by the unique_ptr is
    // enough.
    handle->kernel = tarn_cl_kernel_build(kernel.get(), name, handle->variant) ? kernel.release() : nullptr;
}

bool tarn_cl_kernel_is(const TarnClKernelHandle* handle, std::string_view name) {
    if (!is_filled(handle)) return false;
    const std::string_view full = handle->kernel->name;
    // Compares without the suffix: "add_buffer_half" is "add" when the suffix is "_buffer_half".
    return full.substr(0, full.size() - handle->kernel->suffix.size()) == name;
}

int tarn_cl_kernel_set_arg(TarnClKernelHandle* handle, size_t size, const void* value) {
    if (!is_filled(handle)) return -1;
    // The index moves on even if the call fails. Arguments therefore have to be set in the order
    // of the kernel's parameters.
    return tarn_cl_kernel_object_set_arg(handle->kernel, handle->next_argument++, size, value) ? 0 : -1;
}

int tarn_cl_kernel_set_work_size(TarnClKernelHandle* handle, uint32_t w, uint32_t h, uint32_t d, uint32_t c,
                                 uint32_t n) {
    if (!is_filled(handle) || !w || !h || !c) return -1;
    // The handle keeps the first shape that it gets, and tuning uses that one. Later calls change
    // just the kernel's own ranges.
    if (!(handle->x | handle->y | handle->z | handle->extent3 | handle->extent5))
        handle->x = w, handle->y = h, handle->z = c, handle->extent3 = d, handle->extent5 = n;
    if (!handle->extent3) handle->extent3 = 1;
    if (!handle->extent5) handle->extent5 = 1;
    tarn_cl_kernel_compute_global(handle->kernel, {w, h, std::max(d, 1u), c, std::max(n, 1u)});
    // After tuning, zeros mean that the driver's choice won; passing the flag keeps {4, 4, 4} from
    // being tried instead.
    tarn_cl_kernel_choose_local(handle->kernel, {handle->local_x, handle->local_y, handle->local_z}, handle->tuned);
    return 0;
}

size_t tarn_cl_kernel_work_group_limit(const TarnClKernelHandle* handle) {
    return is_filled(handle) ? tarn_cl_kernel_work_group_limit(handle->kernel) : 0;
}

uint32_t tarn_cl_kernel_max_work_group(TarnClKernelHandle* handle) {
    // The largest power of two within the limit: 384 gives 256, and 0 stays 0.
    return uint32_t(std::bit_floor(tarn_cl_kernel_work_group_limit(handle)));
}

int tarn_cl_kernel_run(TarnClKernelHandle* handle) {
    // An empty handle counts as done here, whereas setting an argument on it answers -1.
    return !is_filled(handle) || tarn_cl_kernel_enqueue(handle->kernel) ? 0 : -1;
}

void tarn_cl_kernel_release(TarnClKernelHandle* handle) {
    if (!handle) return;
    tarn_cl_kernel_dtor(handle->kernel);
    handle->kernel = nullptr;
}

void tarn_cl_kernel_tune(TarnClKernelHandle* handle) { tarn_cl_kernel_tune_ex(handle, -1); }

void tarn_cl_kernel_tune_ex(TarnClKernelHandle* handle, int32_t local_memory_argument) {
    if (!is_filled(handle)) return;
    // The handle holds the channels in z and the depth in extent3, so the two change places here.
    const TarnClWorkDims shape = {handle->x, handle->y, handle->extent3, handle->z, handle->extent5};
    ClRange local = {};
    uint64_t microseconds = 0;
    if (tarn_cl_kernel_tune_variant(handle->kernel, 0, shape, &local, &microseconds, local_memory_argument)) {
        handle->local_x = uint32_t(local[0]);
        handle->local_y = uint32_t(local[1]);
        handle->local_z = uint32_t(local[2]);
    }
    // Set even when tuning fails; the local sizes then stay as they were.
    handle->tuned = 1;
}

uint32_t tarn_cl_set_local_size_1d(uint32_t n, TarnClKernelHandle* handle) {
    // A power of two near a quarter of n: 20 gives 23 / 8 = 2, then 2 * 2 = 4. From 5 on the
    // quotient is at least 1, and 64 bits keep n + 3 from wrapping.
    const uint32_t wanted = n < 5 ? 1 : 2 * std::bit_floor(uint32_t((uint64_t{n} + 3) / 8));
    handle->local_x = std::min(wanted, tarn_cl_kernel_max_work_group(handle));
    handle->local_y = handle->local_z = 1;
    return handle->local_x;
}

std::array<uint32_t, 4> tarn_cl_channel_tail_mask(uint32_t channels, TarnDataType type) {
    // Six channels leave 2 lanes in the last group of four, so 8 bytes are set, or 4 for f16. A
    // multiple of 4 fills all four lanes.
    const size_t lanes = channels % 4 ? channels % 4 : 4;
    std::array<uint32_t, 4> mask = {};
    std::memset(mask.data(), 0xff, lanes * (type == TarnDataType::f16 ? 2 : 4));
    return mask;
}
