// What the host and the engine's programs on the VPU say to each other.
//
// Buffers are blocks of the shared pool, which a request names by their descriptors and hands to numbered ports.
#pragma once
#include <cstddef>
#include <cstdint>

constexpr const char *vpu_load_algorithm = "vpu_lib_tarn_load", *vpu_forward_algorithm = "vpu_lib_tarn_forward",
                     *vpu_info_algorithm = "vpu_lib_tarn_getinfo";

constexpr uint32_t vpu_most_edges = 8;         // inputs, and outputs
enum VpuPort : uint32_t {
    vpu_port_net = 0, vpu_port_weights = 1, vpu_port_workspace = 2, vpu_port_extra = 3, vpu_port_forward = 5,
    vpu_port_inputs = 6, vpu_port_outputs = vpu_port_inputs + vpu_most_edges,
    vpu_port_info_data = 0, vpu_port_info = 1,
};

struct VpuBufferRecord {
    uint64_t tag = 0;
    const void* address = nullptr;             // on the host: nothing that the VPU could follow
    uint32_t size = 0, reserved = 0;
};

struct VpuLoadRecord {
    VpuBufferRecord net, weights, workspace;   // their tags are their descriptors
    uint32_t status, reserved = 0;
};

struct VpuForwardRecord {
    VpuBufferRecord net, weights, workspace, inputs[vpu_most_edges], outputs[vpu_most_edges], extra;
    uint32_t input_count = 0, output_count = 0, status = 0, reserved = 0;
};

enum class VpuQuestion : uint16_t { output_dims = 284, version = 532 };
struct VpuInfoRecord {
    VpuBufferRecord data;
    VpuQuestion command;
    uint8_t argument = 0, reserved = 0;
    uint32_t results[7] = {};
    uint32_t count = 0;                        // of results; for the version, a status
    uint32_t reserved2 = 0;
};
static_assert(sizeof(VpuLoadRecord) == 80 && sizeof(VpuForwardRecord) == 496 && sizeof(VpuInfoRecord) == 64);
static_assert(offsetof(VpuForwardRecord, extra) == 456 && offsetof(VpuInfoRecord, count) == 56);
