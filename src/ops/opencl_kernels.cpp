// All OpenCL kernels of this engine.
#include "engine/opencl/programs.h"

bool tarn_cl_source(const char*, TarnClSource*) { return false; }
