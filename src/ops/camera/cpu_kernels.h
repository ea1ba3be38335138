// The camera operators' kernels on the CPU.
#pragma once
#include "engine/registry.h"

namespace ops {
// Makes the CPU's camera kernel records known to other sources. They are constants, which would
// stay local to cpu_kernels.cpp without extern, so that source must include this header before it
// defines them.
extern const TarnKernelRecord cpu_kernel_nv21_to_rgb, cpu_kernel_I420_to_rgb, cpu_kernel_yuv420p_to_rgb,
    cpu_kernel_yuv422p_to_rgb, cpu_kernel_yuyv_to_rgb, cpu_kernel_type89, cpu_kernel_I420_resize_to_rgb,
    cpu_kernel_type73, cpu_kernel_type91, cpu_kernel_type93, cpu_kernel_type74, cpu_kernel_type119, cpu_kernel_type121,
    cpu_kernel_nv_warp_to_rgb, cpu_kernel_type101, cpu_kernel_yuv420p_affine_to_rgb, cpu_kernel_type92,
    cpu_kernel_yuyv_warp_to_rgb, cpu_kernel_rotate_crop, cpu_kernel_rgb_affine_to_gray, cpu_kernel_rotate_crop_gray,
    cpu_kernel_type100, cpu_kernel_rgb_to_nv21, cpu_kernel_rgb_to_I420, cpu_kernel_rgb_to_yv12,
    cpu_kernel_rgb_to_yuv422p, cpu_kernel_type81;
}
