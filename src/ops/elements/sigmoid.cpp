// Sigmoid: 1 / (1 + exp(−x)).
#include "ops/elements/elements.h"
#include "ops/elements/map.h"
#include "ops/elements/map_opencl.h"
#include "ops/elements/map_vulkan.h"
#include "ops/frame/exponential.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct SigmoidLayer {
    TarnLayer head;
    uint8_t table[256] = {};                  // 8-bit data: the output for each input
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(SigmoidLayer) == 320);

int run(TarnNet* net, uint32_t, uint32_t layer) {
    return map_floats(net, layer, [](Vector<float> x) { return 1 / (1 + exponential(-x)); });
}

void on_opencl(ClLayer& layer) { map_on_opencl(layer, "sigmoid"); }

void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const VulkanTensor out = layer.out();
    map_on_vulkan(layer, state, "sigmoid", {out.shape_block(out.slices()), out.shape_block(out.slices())});
}
}

const TarnOpTypeDescriptor op_desc_sigmoid = op_type<SigmoidLayer, 0x26>(11, copy_five);
const TarnKernelRecord cpu_kernel_sigmoid = cpu_kernel<KernelState<1>, 0x102>(run);
const ClRecord cl_kernel_sigmoid = cl_record<ClMapState, 289>(on_opencl);
const VulkanKernel vk_kernel_sigmoid = vulkan_kernel<on_vulkan, 0x37e, 56>();
const Operator op_sigmoid = {"Sigmoid", &op_desc_sigmoid, {&cpu_kernel_sigmoid, &cpu_kernel_sigmoid},
                             {&cl_kernel_sigmoid}, {&vk_kernel_sigmoid}};

Tensor sigmoid(NetBuilder& b, Tensor x) { return b.add_layer(op_sigmoid, {{x}})[0]; }
}
