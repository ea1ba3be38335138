// Shuffle channel: takes the first channel of each group, then the second of each, and so on.
#include "ops/frame/copy.h"
#include "ops/frame/opencl/record.h"
#include "ops/frame/run.h"
#include "ops/frame/shape_rules.h"
#include "ops/movement/movement.h"
#include "ops/movement/rearrange_vulkan.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct ShuffleChannelLayer {
    TarnLayer head;
    // Has to divide the number of channels. Each kernel checks this for itself.
    int32_t groups = 1;
    uint32_t reserved[2] = {};
    int32_t for_kernel = 0;           // OpenCL hands it on
    int32_t channel_divisor = 0;      // older releases run only 1 there
    uint32_t reserved2[6] = {};
};
#pragma pack(pop)
// With a head of 32 bytes, the divisor follows groups, two reserved words and for_kernel: 32 + 4 +
// 8 + 4 = 48.
static_assert(sizeof(ShuffleChannelLayer) == 76 && offsetof(ShuffleChannelLayer, channel_divisor) == 48);

// Spreads each group over every groups-th channel of the output. Six channels in 2 groups: 0, 1, 2
// go to places 0, 2, 4 and 3, 4, 5 to places 1, 3, 5, so the output reads 0 3 1 4 2 5.
int run(TarnNet* net, uint32_t, uint32_t offset) {
    const int groups = at<ShuffleChannelLayer>(net, offset)->groups;
    const auto body = [&](const TensorView& in, const TensorView& out) {
        // The order of the tests matters, as a remainder by 0 is undefined.
        if (groups < 1 || in.shape.c % groups != 0) return tarn_bad_argument;
        const int of_group = in.shape.c / groups;
        for (int g = 0; g < groups; ++g)
            copy(in.part(dim_c, g * of_group, of_group), out.part(dim_c, g, of_group, groups));
        return tarn_ok;
    };
    // The body looks only at the input's extents and relies on same_shape for those of the output.
    return move_as<float, Half, uint8_t>(net, offset, {.same_shape = true}, body);
}

void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const int groups = layer.parameters<ShuffleChannelLayer>().groups;
    const VulkanTensor in = layer.in(), out = layer.out();
    require(in.d == 1, tarn_unsupported);
    // Groups must be known to be above 0 before the remainder is taken.
    require(in.shape() == out.shape() && groups > 0 && in.shape().c % groups == 0, tarn_bad_argument);
    move_on_vulkan(layer, state,
                   {.shader = "shufflechannel", .words = {in.w, in.h, in.c, out.w, out.h, out.blocks(), groups}});
}

void on_opencl(ClLayer& l) {
    const ShuffleChannelLayer& p = l.parameters<ShuffleChannelLayer>();
    // The checks below run only when a pass is there to be bound.
    if (const ClPass pass = l.pass(l.state<ClState<204>>().kernel, "shuffle_channel")) {
        const ClTensor in = l.in();
        require(in.d == 1, tarn_unsupported);
        const ClTensor out = l.out_like(in);
        require(p.groups > 0 && in.c % p.groups == 0, tarn_bad_argument);
        pass.bind(out, {in, out, Int8{in.pitch, in.plane, out.pitch, out.plane, in.c, p.groups, p.for_kernel}});
    }
}

// Writes the divisor into the layer's own parameters while the net is being finished. The kernels
// here don't read it.
void describe_for_opencl(Finishing& f) { f.parameters<ShuffleChannelLayer>().channel_divisor = 1; }
}

const TarnOpTypeDescriptor op_desc_shufflechannel = op_type<ShuffleChannelLayer, 0x3a>(18, copy_four);
const TarnKernelRecord cpu_kernel_shufflechannel = cpu_kernel<KernelState<1>, 0x103>(run);
const ClRecord cl_kernel_shufflechannel = cl_record<ClState<204>, 0x120>(on_opencl, describe_for_opencl);
const VulkanKernel vk_kernel_shufflechannel = vulkan_kernel<on_vulkan, 0x39d, 56>();
const Operator op_shufflechannel = {
    "ShuffleChannel", &op_desc_shufflechannel, {&cpu_kernel_shufflechannel, &cpu_kernel_shufflechannel},
    {&cl_kernel_shufflechannel}, {&vk_kernel_shufflechannel, &vk_kernel_shufflechannel}};

// Takes groups as it comes; a number that doesn't divide the channels is refused once a kernel
// runs or binds.
Tensor shuffle_channel(NetBuilder& b, Tensor x, int groups) {
    return b.add<ShuffleChannelLayer>(op_shufflechannel, {.inputs = {x}, .passes_range = true},
                                      [&](ShuffleChannelLayer& l) { l.groups = groups; });
}
}
