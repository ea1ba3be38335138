// Hard swish: x · min(max(x + 3, 0), 6) / 6.
#include "ops/elements/elements.h"
#include "ops/elements/map.h"
#include "ops/elements/map_opencl.h"
#include "ops/elements/map_vulkan.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct HardSwishLayer {
    TarnLayer head;
    int32_t value_multiplier = 0;             // 8-bit data: input scale / output scale · 2^shift
    int32_t gate_multiplier = 0;              // input scale / 6 · 2^shift
    uint32_t shift = 0;
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(HardSwishLayer) == 76);

int run(TarnNet* net, uint32_t, uint32_t layer) {
    return map_floats(net, layer, [](Vector<float> x) {
        const Vector<float> gate = x + 3, closed = {}, open = closed + 6;
        return x * (1.0f / 6 * (gate < closed ? closed : gate > open ? open : gate));
    });
}

void on_opencl(ClLayer& layer) { map_on_opencl(layer, "hardswish"); }

void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const VulkanTensor out = layer.out();
    map_on_vulkan(layer, state, "hardswish", {out.w, out.h, out.slices()});
}
}

const TarnOpTypeDescriptor op_desc_hardswish = op_type<HardSwishLayer, 0x157>(52, copy_four);
const TarnKernelRecord cpu_kernel_hardswish = cpu_kernel<KernelState<9>, 0x26d>(run);
const ClRecord cl_kernel_hardswish = cl_record<ClMapState, 469>(on_opencl);
const VulkanKernel vk_kernel_hardswish = vulkan_kernel<on_vulkan, 0x398, 56>();
const Operator op_hardswish = {"HardSwish", &op_desc_hardswish, {&cpu_kernel_hardswish, &cpu_kernel_hardswish},
                               {&cl_kernel_hardswish}, {&vk_kernel_hardswish}};

Tensor hardswish(NetBuilder& b, Tensor x) { return b.add_layer(op_hardswish, {{x}})[0]; }
}
