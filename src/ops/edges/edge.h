// What a net's inputs and outputs have in common. On the CPU, a tensor may take a caller's buffer and type for a while.
#pragma once
#include "ops/frame/host_layout.h"
#include "ops/net_builder.h"

namespace ops {
#pragma pack(push, 1)
// What a tensor had when its net was prepared.
struct OwnMemory {
    void* data;
    DataType type;

    static OwnMemory of(const TarnTensor& tensor) { return {tensor.host, tensor.type}; }
    void give_back(TarnTensor& tensor) const { tensor.host = data, tensor.type = type; }
};
#pragma pack(pop)

inline bool is_real(DataType type) { return type == DataType::f32 || type == DataType::f16; }
inline bool is_four_dimensional(TarnLayout layout) { return layout == TarnLayout::nchw || layout == TarnLayout::nhwc; }

// What the edge of a new model takes until its caller says otherwise.
inline void describe_edge(TarnEdgeLayer& edge, const TarnTensor& tensor) {
    edge.type = is_real(tensor.type) ? DataType::f32 : tensor.type;
    if (tensor.layout == TarnLayout::ncdhw || tensor.dims[dim_d] > 1) edge.layout = TarnLayout::ncdhw;
}

extern const struct ClRecord cl_kernel_input, cl_kernel_output;
extern const struct VulkanKernel vk_kernel_input, vk_kernel_input_quant, vk_kernel_output, vk_kernel_output_quant;
}
