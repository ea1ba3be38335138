// The names of all OpenCL kernels that the library has a source for (tarn_cl_source, engine/opencl/programs.h).
#pragma once
#include <string>
#include <vector>

namespace ops {
std::vector<std::string> cl_kernel_names();
}
