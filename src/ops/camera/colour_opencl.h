// Between semi-planar images and colour planes on OpenCL. Both hold 0 … 255, in the net's own type.
#pragma once
#include "ops/frame/opencl/record.h"

namespace ops {
extern const ClRecord cl_kernel_nv21_to_rgb, cl_kernel_rgb_to_nv21;
}
