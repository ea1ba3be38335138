// The back ends that this engine has. The stand-ins for accelerators link their own two lookups in place of this file.
#include "engine/backend.h"
#include "engine/opencl/device.h"

const TarnRuntimeTable* tarn_backend_runtime_table(uint32_t backend) {
    switch (TarnBackendId(backend)) {
    case TarnBackendId::cpu: return &cpu_runtime_table;
    case TarnBackendId::opencl:
    case TarnBackendId::vulkan: return &gpu_runtime_table;
    case TarnBackendId::hexagon: return &dsp_runtime_table;
    case TarnBackendId::vpu: return &vpu_runtime_table;
    default: return nullptr;
    }
}

const TarnDeviceTable* tarn_backend_device_table(uint32_t backend) {
    switch (TarnBackendId(backend)) {
    case TarnBackendId::cpu: return &cpu_device_table;
    case TarnBackendId::opencl: return &opencl_device_table;
    case TarnBackendId::vulkan: return &vulkan_device_table;
    default: return nullptr;
    }
}
