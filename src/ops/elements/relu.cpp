// ReLU and its kin: x where x ≥ 0. Below, ReLU gives 0 and PReLU x · slope; ReLU6 is a ReLU that ends at 6.
//
// PReLU's constant holds its slopes, one for each channel; of real data, one for all where its N is 1.
#include "common/check.h"
#include "ops/elements/elements.h"
#include "ops/elements/map_opencl.h"
#include "ops/elements/map_vulkan.h"
#include "ops/frame/activation.h"
#include "ops/frame/byte_map.h"
#include "ops/frame/map.h"
#include "ops/frame/requantise.h"
#include "ops/frame/saturating.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Runs ReLU, ReLU6 and PReLU through shared helpers on each backend. On the CPU, real data go to
// activate and bytes to rectify_bytes, with one multiplier above the zero point and one below.
// PReLU's slopes are stored by channel at first; finish_prelu then recasts them for the backend,
// and the kernels rely on that form. OpenCL uses one kernel for all three, told apart by slopes
// and a bound that describe_for_opencl puts into the state.
struct PReluLayer {
    TarnLayer head;
    int32_t multiplier = 0;                   // 8-bit data: of the positive side, and
    uint32_t shift = 0;                       // the shift after it
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(PReluLayer) == 72);

// `below` is the multiplier of bytes below the zero point.
void rectify_bytes(const TensorView& in, const TensorView& out, int64_t above, int64_t below, int shift) {
    map_bytes(in, out, [&](int64_t x) {
        const int64_t value = x - in.zero_point;
        // The multiplier already holds input scale / output scale, so the shift and the zero point
        // complete the change of scale. The product saturates instead of wrapping round.
        return requantise(saturated_product(value, value < 0 ? below : above), shift, out.zero_point);
    });
}

int run_relu(TarnNet* net, uint32_t, uint32_t layer) {
    return run_as<float, Half, uint8_t>(net, layer, map_demands(), [&]<class T>(auto& in, auto& out) -> int {
        if (!is_byte<T>) return activate(in, out, Act::relu);
        // ReLU's layer has no fields for a multiplier, so it is worked out on each run with a
        // fixed shift. It must be constexpr: the braces accept 1 << shift as a float only because
        // it is a constant that fits exactly.
        constexpr int shift = 22;
        // With scales 0.5 and 0.25 the multiplier is 2 · 2^22 = 8388608, and 10 above the input's
        // zero point becomes 20 above the output's. The 0 sends everything below to the output's
        // zero point.
        rectify_bytes(in, out, to_int<int64_t>(in.scale * float{1 << shift} / out.scale), 0, shift);
        return tarn_ok;
    });
}

int run_relu6(TarnNet* net, uint32_t, uint32_t layer) {
    return run_as<float, Half>(net, layer, map_demands(),
                               []<class>(const auto& in, const auto& out) { return activate(in, out, Act::relu6); });
}

int prelu_of_bytes(TarnNet* net, uint32_t layer, const TensorView& in, const TensorView& out) {
    const PReluLayer& l = *at<PReluLayer>(net, layer);
    // These are no longer slopes but the integer multipliers from finish_prelu, one for each
    // channel and with the ratio of the scales included.
    const int32_t* const slopes = constant_data<int32_t>(net, layer, 0, out.shape.c);
    if (!slopes || !is_shift(l.shift)) return tarn_bad_argument;
    // Each channel is rectified as a tensor of its own. The positive side shares one multiplier,
    // and the shift is the same for both sides.
    for (int c = 0; c < out.shape.c; ++c)
        rectify_bytes(in.part(dim_c, c, 1), out.part(dim_c, c, 1), l.multiplier, slopes[c], int(l.shift));
    return tarn_ok;
}

int run_prelu(TarnNet* net, uint32_t, uint32_t layer) {
    return run_as<float, Half, uint8_t>(net, layer, map_demands(), [&]<class T>(auto& in, auto& out) -> int {
        if (is_byte<T>) return prelu_of_bytes(net, layer, in, out);
        const TarnTensor* const slopes = constant(net, layer, 0);
        // An N of 1 marks a single slope for all channels. The pointer is tested before its dims
        // are read.
        return activate(in, out, Act::prelu, slopes_in(net, layer, 0, out, slopes && slopes->dims[dim_n] == 1));
    });
}

// The CPU counts slopes along N, and wants multipliers for bytes. A single slope stays single only for its real data.
void finish_prelu(Finishing& f) {
    Constant& slopes = f.constants[0];
    const bool on_cpu = f.backend == Backend::cpu, bytes = is_quantised(f.in().type);
    // Copied out because slopes itself is replaced below.
    std::vector<float> values(slopes.elements<float>().begin(), slopes.elements<float>().end());
    // A single slope is repeated for each channel: 0.25 with three channels becomes 0.25, 0.25,
    // 0.25. A full list already has that length and stays as it is.
    if (bytes || !on_cpu) values.resize(size_t(f.in().dims[dim_c]), float{values[0]});
    slopes = on_cpu ? Constant(Role::single, values, {int32_t(values.size())}) : by_channel(Role::single, values);
    // The other backends keep float slopes, and the layer's multiplier and shift stay 0.
    if (!on_cpu) return;
    if (!bytes) return slopes.store_as(f.in().type);

    PReluLayer& l = f.parameters<PReluLayer>();
    const double ratio = double(f.in().scale) / f.out().scale;
    const Range range = range_of(values);
    // The shift must suit the positive side and the slopes at both ends, as all multipliers share
    // it. With a ratio of 2 and slopes from −0.5 to 0.25, it is chosen for 2, −1 and 0.5.
    const int shift = shift_for({ratio, ratio * range.low, ratio * range.high});
    l.shift = uint32_t(shift);
    l.multiplier = multiplier(ratio, shift);
    std::vector<int32_t> multipliers;
    for (const float slope : values) multipliers.push_back(multiplier(ratio * slope, shift));
    // From here on the constant holds int32 values, the type that prelu_of_bytes asks for.
    slopes.assign<int32_t>(multipliers);
}

// On OpenCL all three are min(x > 0 ? x : slope · x, bound).
#pragma pack(push, 1)
struct ClReluState : ClOneKernel {
    // Set by describe_for_opencl and read when on_opencl binds the arguments.
    float bound;
    uint8_t reserved[124];
};
#pragma pack(pop)
// The same size as the state of the other maps, ClMapState. The kernel comes first, where
// map_on_opencl looks for it.
static_assert(sizeof(ClReluState) == 204);

void on_opencl(ClLayer& l) {
    map_on_opencl(l, "relu", [&](const ClPass& pass, const ClTensor& in, const ClTensor& out) {
        // All three ask for a vector of out.c slopes, even ReLU and ReLU6, whose builders give no
        // constants.
        const ClTensor slopes = l.vector(0, out.c);
        pass.bind(out, {in, out, slopes, +l.state<ClReluState>().bound,
                        Int8{in.pitch, in.plane, out.d, out.c, out.pitch, out.plane, slopes.pitch, slopes.plane}});
    });
}

template <Act act> void describe_for_opencl(Finishing& f) {
    f.state<ClReluState>().bound = ClActivation::of(uint32_t(act)).bound;
    // Without constants this loop does nothing. PReLU's slopes take the type of the output.
    for (Constant& slopes : f.constants) slopes.store_as(f.out().type);
    store_vector(f, 0, act == Act::prelu);
}

// ReLU and ReLU6 share one shader, and the bound alone tells them apart. Infinity never cuts
// anything off, which leaves a plain ReLU.
VulkanMap rectifier(const VulkanLayer& layer, float upper_bound) {
    return {.shader = "relu6", .constants = upper_bound, .words = map_extents(layer.out())};
}

void relu_on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    TarnVkSize local = {0, 0, 0};             // this state doesn't keep it
    map_on_vulkan(layer, state.pipeline, local, layer.in(), rectifier(layer, INFINITY));
}

void relu6_on_vulkan(const VulkanLayer& layer, VulkanState& state) { map_on_vulkan(layer, state, rectifier(layer, 6)); }

void prelu_on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    // Constant 0 is bound between input and output. It holds one slope for each channel, because
    // finish_prelu has repeated a single one.
    map_on_vulkan(layer, state, {.shader = "prelu", .words = map_extents(layer.out()), .by_channel = {0}});
}
}

const TarnOpTypeDescriptor op_desc_relu = op_type<BareLayer<76>, 0x5>(4, copy_five, tarn_op_return_one);
const TarnKernelRecord cpu_kernel_relu = cpu_kernel<KernelState<9>, 0x6f>(run_relu);
const ClRecord cl_kernel_relu = cl_record<ClReluState, 0x80>(on_opencl, describe_for_opencl<Act::relu>);
const VulkanKernel vk_kernel_relu = vulkan_kernel<relu_on_vulkan, 0x430, 36>();
const Operator op_relu = {
    "ReLU", &op_desc_relu, {&cpu_kernel_relu, &cpu_kernel_relu}, {&cl_kernel_relu}, {&vk_kernel_relu}};

const TarnOpTypeDescriptor op_desc_relu6 = op_type<BareLayer<76>, 0xcc>(34, copy_five, tarn_op_return_one);
const TarnKernelRecord cpu_kernel_relu6 = cpu_kernel<KernelState<10>, 0x105>(run_relu6);
const ClRecord cl_kernel_relu_c = cl_record<ClReluState, 0x11c>(on_opencl, describe_for_opencl<Act::relu6>);
const VulkanKernel vk_kernel_relu6 = vulkan_kernel<relu6_on_vulkan, 0x397, 56>();
const Operator op_relu6 = {
    "ReLU6", &op_desc_relu6, {&cpu_kernel_relu6}, {&cl_kernel_relu_c}, {&vk_kernel_relu6, &vk_kernel_relu6}};

const TarnOpTypeDescriptor op_desc_prelu = op_type<PReluLayer, 0x31>(16, copy_five, tarn_op_return_one);
const TarnKernelRecord cpu_kernel_prelu = cpu_kernel<KernelState<1>, 0x101>(run_prelu);
const ClRecord cl_kernel_relu_b = cl_record<ClReluState, 0x11a>(on_opencl, describe_for_opencl<Act::prelu>);
const VulkanKernel vk_kernel_prelu = vulkan_kernel<prelu_on_vulkan, 0x396, 60>();
const Operator op_prelu = {
    "PReLU", &op_desc_prelu, {&cpu_kernel_prelu, &cpu_kernel_prelu}, {&cl_kernel_relu_b},
    {&vk_kernel_prelu, &vk_kernel_prelu}};

Tensor relu(NetBuilder& b, Tensor x) { return b.add_layer(op_relu, {{x}})[0]; }
Tensor relu6(NetBuilder& b, Tensor x) { return b.add_layer(op_relu6, {{x}})[0]; }

Tensor prelu(NetBuilder& b, Tensor x, Floats slopes) {
    // Either one slope for all channels or exactly one for each; finish_prelu relies on this when
    // it widens the list.
    require(slopes.size() == 1 || std::ssize(slopes) == b.shape(x).c, tarn_bad_argument);
    const Constant stored = by_channel(Role::single, slopes);
    return b.add_layer(op_prelu, {.inputs = {x}, .constants = {stored}, .finish = finish_prelu})[0];
}
}
