// Shuffle channel: takes the first channel of each group, then the second of each, and so on.
#include "ops/frame/copy.h"
#include "ops/frame/run.h"
#include "ops/frame/vulkan/kernel.h"
#include "ops/movement/movement.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct ShuffleChannelLayer {
    TarnLayer head;
    int32_t groups = 1;
    uint32_t reserved[10] = {};
};
#pragma pack(pop)
static_assert(sizeof(ShuffleChannelLayer) == 76);

int run(TarnNet* net, uint32_t, uint32_t offset) {
    const int groups = at<ShuffleChannelLayer>(net, offset)->groups;
    return move_as<float, Half, uint8_t>(net, offset, {.same_shape = true}, [&](const TensorView& in, const TensorView& out) {
        if (groups < 1 || in.shape.c % groups != 0) return tarn_bad_argument;
        const int of_group = in.shape.c / groups;
        for (int g = 0; g < groups; ++g) copy(in.part(dim_c, g * of_group, of_group), out.part(dim_c, g, of_group, groups));
        return tarn_ok;
    });
}

void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const int groups = layer.parameters<ShuffleChannelLayer>().groups;
    const VulkanTensor in = layer.in(), out = layer.out();
    require(in.d == 1, tarn_unsupported);
    require(in.shape() == out.shape() && groups > 0 && in.shape().c % groups == 0, tarn_bad_argument);
    layer.pass(state, {.shader = "shufflechannel",
                       .bindings = {in.read(), out.written()},
                       .words = {in.w, in.h, in.c, out.w, out.h, out.blocks(), groups, out.n},
                       .global = out.texels()});
}
}

const TarnOpTypeDescriptor op_desc_shufflechannel = op_type<ShuffleChannelLayer, 0x3a>(18, copy_four);
const TarnKernelRecord cpu_kernel_shufflechannel = cpu_kernel<KernelState<1>, 0x103>(run);
const VulkanKernel vk_kernel_shufflechannel = vulkan_kernel<on_vulkan, 0x39d, 56>();
const Operator op_shufflechannel = {
    "ShuffleChannel", &op_desc_shufflechannel, {&cpu_kernel_shufflechannel, &cpu_kernel_shufflechannel},
    {}, {&vk_kernel_shufflechannel}};

Tensor shuffle_channel(NetBuilder& b, Tensor x, int groups) {
    return b.add<ShuffleChannelLayer>(op_shufflechannel, {.inputs = {x}, .passes_range = true},
                                      [&](ShuffleChannelLayer& l) { l.groups = groups; });
}
}
