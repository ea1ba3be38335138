// ELU: x where x > 0, else alpha · (exp(x) − 1).
#include "ops/elements/elements.h"
#include "ops/elements/map_opencl.h"
#include "ops/elements/map_vulkan.h"
#include "ops/frame/exponential.h"
#include "ops/frame/map.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Computes ELU on three backends from the one parameter alpha, which elu() writes into the layer
// when the network is built. The CPU maps floats directly, while OpenCL and Vulkan hand alpha to a
// shader together with the layout of the tensors. The operator record at the end ties the layer
// type to these kernels.
struct EluLayer {
    TarnLayer head;
    float alpha = 0;
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(EluLayer) == 68);

int run(TarnNet* net, uint32_t, uint32_t layer) {
    // Alpha is spread over all lanes once, before the loop over the elements.
    const Lanes alpha = splat(at<EluLayer>(net, layer)->alpha);
    const Demands demands = map_demands(tarn_bad_argument);
    return run_as<float>(net, layer, demands, [&]<class T>(const ViewOf<T>& in, const ViewOf<T>& out) {
        // The lower branch is exp(x) · alpha − alpha in one fused step. With alpha 1 and x = −1 it
        // gives 0.368 − 1 = −0.632.
        map_elements(out, [=](Lanes x) { return x >= 0 ? x : fused_add(exponential(x), alpha, -alpha); }, in);
        return tarn_ok;
    });
}

void on_opencl(ClLayer& l) {
    map_on_opencl(l, "elu", [&](const ClPass& pass, const ClTensor& in, const ClTensor& out) {
        // The plus makes a copy of alpha, since a reference can't bind to a field of a packed
        // struct.
        pass.bind(out, {in, out, +l.parameters<EluLayer>().alpha, pitches(in, out)});
    });
}

void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const float alpha = layer.parameters<EluLayer>().alpha;
    map_on_vulkan(layer, state, {.shader = "elu", .words = {alpha, map_extents(layer.out())}});
}
}

const TarnOpTypeDescriptor op_desc_elu = op_type<EluLayer, 0x36a>(109, copy_five, tarn_op_return_one);
const TarnKernelRecord cpu_kernel_elu = cpu_kernel<KernelState<9>, 0x433>(run);
const ClRecord cl_kernel_elu = cl_record<ClMapState, 0x36c>(on_opencl);
const VulkanKernel vk_kernel_elu = vulkan_kernel<on_vulkan, 0x38f, 56>();
const Operator op_elu = {"Elu", &op_desc_elu, {&cpu_kernel_elu}, {&cl_kernel_elu}, {&vk_kernel_elu, &vk_kernel_elu}};

Tensor elu(NetBuilder& b, Tensor x, float alpha) {
    return b.add<EluLayer>(op_elu, {{x}}, [&](EluLayer& l) { l.alpha = alpha; });
}
}
