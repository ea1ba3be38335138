// Hard swish: x · min(max(x + 3, 0), 6) / 6.
#include "ops/elements/elements.h"
#include "ops/elements/map_opencl.h"
#include "ops/elements/map_vulkan.h"
#include "ops/frame/byte_map.h"
#include "ops/frame/map.h"
#include "ops/frame/requantise.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Computes hard swish on floats directly and on CPU bytes with integers alone. For quantised
// input, finish turns the tensors' scales into two multipliers and a common shift, which on_bytes
// later reads from this layer. OpenCL and Vulkan leave the function to a shader and don't read
// these fields.
struct HardSwishLayer {
    TarnLayer head;
    int32_t value_multiplier = 0;             // 8-bit data: input scale / output scale · 2^shift
    int32_t gate_multiplier = 0;              // input scale / 6 · 2^shift
    uint32_t shift = 0;
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(HardSwishLayer) == 76);

void on_opencl(ClLayer& layer) { map_on_opencl(layer, "hardswish"); }

void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    map_on_vulkan(layer, state, {.shader = "hardswish", .words = map_extents(layer.out())});
}

// The gate runs from 0 to 2^shift, so the product is shifted twice.
int on_bytes(const HardSwishLayer& l, const TensorView& in, const TensorView& out) {
    // The shift is applied twice, so its double must be valid as well. Widening it first keeps the
    // doubling from overflowing.
    if (!is_shift(2 * int64_t{l.shift})) return tarn_bad_argument;
    // This stands for a gate of 1, fully open.
    const int64_t open = int64_t{1} << l.shift;
    map_bytes(in, out, [&](int64_t x) {
        const int64_t value = x - in.zero_point;
        // Half of open is the 3 / 6 of the formula. With both scales 0.1, zero points 0 and shift
        // 10, the multipliers are 1024 and 17; x = 10, a real 1, gives a gate of 170 + 512 = 682.
        // Then gated is 682 · 10240 >> 10 = 6820, and the second shift rounds 6.66 to 7, a real
        // 0.7 for the exact 0.667.
        const int64_t gate = std::clamp<int64_t>(value * l.gate_multiplier + open / 2, 0, open);
        // What the first shift cuts off lies below the half that the second rounds by.
        const int64_t gated = int64_t(__int128{gate} * (value * l.value_multiplier) >> l.shift);
        return requantise(gated, int(l.shift), out.zero_point);
    });
    return tarn_ok;
}

int run(TarnNet* net, uint32_t, uint32_t layer) {
    const auto body = [&]<class T>(const ViewOf<T>& in, const ViewOf<T>& out) -> int {
        // Bytes must leave here: the float formula knows neither scales nor zero points.
        if constexpr (is_byte<T>) return on_bytes(*at<HardSwishLayer>(net, layer), in, out);
        else map_elements(out, [](Lanes x) { return x * (1.0f / 6 * within(x + 3, 0, 6)); }, in);
        return tarn_ok;
    };
    return run_as<float, uint8_t>(net, layer, map_demands(), body);
}

void finish(Finishing& f) {
    // Real data need no multipliers, so the fields stay 0.
    if (!is_quantised(f.in().type)) return;
    HardSwishLayer& l = f.parameters<HardSwishLayer>();
    const double value = double(f.in().scale) / f.out().scale, gate = f.in().scale / 6.0;
    // One shift has to suit both ratios, because on_bytes uses the same one for value and gate.
    const int shift = shift_for({value, gate});
    l.shift = uint32_t(shift);
    l.value_multiplier = multiplier(value, shift);
    l.gate_multiplier = multiplier(gate, shift);
}
}

const TarnOpTypeDescriptor op_desc_hardswish = op_type<HardSwishLayer, 0x157>(52, copy_four);
const TarnKernelRecord cpu_kernel_hardswish = cpu_kernel<KernelState<9>, 0x26d>(run);
const ClRecord cl_kernel_hardswish = cl_record<ClMapState, 0x1d5>(on_opencl);
const VulkanKernel vk_kernel_hardswish = vulkan_kernel<on_vulkan, 0x398, 56>();
const Operator op_hardswish = {
    "HardSwish", &op_desc_hardswish, {&cpu_kernel_hardswish, &cpu_kernel_hardswish}, {&cl_kernel_hardswish},
    {&vk_kernel_hardswish, &vk_kernel_hardswish}};

Tensor hardswish(NetBuilder& b, Tensor x) { return b.add_layer(op_hardswish, {.inputs = {x}, .finish = finish})[0]; }
}
