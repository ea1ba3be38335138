// Math: one of the usual functions, of each element.
//
// The codes: 0 |x|, 1 −x, 2 exp, 3 log, 4 √x, 5 x to the power of the layer's exponent, 6 1 / x.
#include "ops/elements/elements.h"
#include "ops/elements/map_opencl.h"
#include "ops/elements/map_vulkan.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Applies one function, chosen by a code in the layer, to each element on OpenCL or Vulkan. Both
// paths refuse codes above the reciprocal before they describe a pass. OpenCL rewrites the
// reciprocal as a power, while Vulkan passes the code on as it is. math() fills in the code and
// the exponent when the network is built.
struct MathLayer {
    TarnLayer head;
    uint32_t function = 2;                    // MathFunction
    float exponent = 0;                       // of the power
    uint8_t reserved[25] = {};
};
#pragma pack(pop)
// The 25 reserved bytes give an odd size, which the packing keeps from being padded to 68.
static_assert(sizeof(MathLayer) == 65);

void on_opencl(ClLayer& l) {
    const MathLayer& p = l.parameters<MathLayer>();
    require(MathFunction(p.function) <= MathFunction::reciprocal, tarn_bad_argument);
    const bool inverts = MathFunction(p.function) == MathFunction::reciprocal;
    // The kernel gets 1 / x as x to the power of −1, so code 6 never reaches it: x = 4 gives 0.25.
    // The layer's own exponent is then ignored.
    const int32_t function = inverts ? int32_t(MathFunction::power) : int32_t(p.function);
    const float exponent = inverts ? -1.0f : +p.exponent;
    map_on_opencl(l, "math_function", [&](const ClPass& pass, const ClTensor& in, const ClTensor& out) {
        pass.bind(out, {in, out, exponent, Int8{in.pitch, in.plane, out.pitch, out.plane, function}});
    });
}

void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const MathLayer l = layer.parameters<MathLayer>();
    require(MathFunction(l.function) <= MathFunction::reciprocal, tarn_bad_argument);
    // The function is a constant of the shader, while the exponent goes among the words, after the
    // three extents.
    map_on_vulkan(layer, state,
                  {.shader = "math", .constants = l.function, .words = {map_extents(layer.out()), l.exponent}});
}
}

const TarnOpTypeDescriptor op_desc_math = op_type<MathLayer, 0x130>(46, copy_five);
const ClRecord cl_kernel_math = cl_record<ClMapState, 0x31a>(on_opencl);
const VulkanKernel vk_kernel_math = vulkan_kernel<on_vulkan, 0x3b8, 56>();
const Operator op_math = {"Math", &op_desc_math, {}, {&cl_kernel_math}, {&vk_kernel_math, &vk_kernel_math}};

Tensor math(NetBuilder& b, Tensor x, MathFunction function, float exponent) {
    return b.add<MathLayer>(op_math, {{x}}, [&](MathLayer& l) {
        l.function = uint32_t(function);
        l.exponent = exponent;
    });
}
}
