// OpenCL as a device (backend.h): it starts the runtime, and puts a net's constants and its external object on the GPU.
//
// It chooses no kernels: a model names them, and carries their states.
#pragma once
#include "engine/backend.h"

class GpuMemory;

extern const TarnDeviceTable opencl_device_table;

// The copy of the net's external object; null: it has none.
GpuMemory* tarn_cl_external_memory(const TarnNet* net);
