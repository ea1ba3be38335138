// A kernel that runs several times in a forward, and learns from one argument which turn it is.
#pragma once
#include "ops/frame/opencl/record.h"

namespace ops {
inline void run_turn(ClLayer& l, TarnClKernelHandle& kernel, uint32_t argument, int32_t turn) {
    kernel.next_argument = argument;
    l.run_failed |= ClArgument(turn).set(&kernel) != 0;
    kernel.next_argument = 0;
    l.run_failed |= tarn_cl_kernel_run(&kernel) != 0;
}
}
