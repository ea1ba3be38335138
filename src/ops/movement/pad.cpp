// Pad: puts a border around a tensor. Of the two operators, one knows D too. Negative amounts cut.
#include "ops/frame/opencl/padding.h"
#include "ops/frame/run.h"
#include "ops/frame/shape_rules.h"
#include "ops/movement/movement.h"
#include "ops/movement/rearrange.h"
#include "ops/movement/rearrange_vulkan.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Puts a border around H and W and, for the 3D operator, around D, where negative amounts cut. Two
// records hold the amounts in different orders, and templates serve both by their field names. The
// shape rules count borders along N and C as well, but the kernels refuse them. The CPU and Vulkan
// need only the leading amounts, since the output's extents settle the rest. The plain operator
// has no CPU kernel.
struct PadLayer {
    TarnLayer head;
    uint32_t mode = 0;                        // BorderMode
    float value = 0;                          // of a constant border
    int32_t before_n = 0, after_n = 0, before_c = 0, after_c = 0;
    int32_t top = 0, bottom = 0, left = 0, right = 0;
    uint32_t reserved[8] = {};
};
// The names match those of the other record while the offsets don't, so a record must be read by
// its own type. The templates recognise this one by its front field.
struct Pad3dLayer {
    TarnLayer head;
    uint32_t mode = 0;
    int32_t before_n = 0, after_n = 0;
    int32_t top = 0, bottom = 0, left = 0, right = 0;
    int32_t before_c = 0, after_c = 0;
    float value = 0;
    int32_t front = 0, back = 0;
    uint32_t reserved[6] = {};
};
#pragma pack(pop)
static_assert(sizeof(PadLayer) == 104 && offsetof(PadLayer, top) == 56);
static_assert(sizeof(Pad3dLayer) == 104 && offsetof(Pad3dLayer, value) == 68);

// A height of 10 with a top of 2 and a bottom of −3 becomes 9. D is passed on, and the 3D rule
// replaces it afterwards.
template <class Layer> Dims with_border(const Layer& l, const Dims& in) {
    return {in.n + l.before_n + l.after_n, in.c + l.before_c + l.after_c, in.h + l.top + l.bottom,
            in.w + l.left + l.right, in.d};
}

int shape(PadLayer& l, const Dims& in, TarnTensor& out) { return set_four(out, with_border(l, in)); }

int shape3d(Pad3dLayer& l, const Dims& in, TarnTensor& out) {
    Dims padded = with_border(l, in);
    padded.d = in.d + l.front + l.back;
    return set_five(out, padded);
}

// An unknown mode gives a border of zeros.
int run(TarnNet* net, uint32_t, uint32_t layer) {
    const Pad3dLayer& l = *at<Pad3dLayer>(net, layer);
    const Demands demands = {.takes_depth = true, .any_steps = true, .other_type = tarn_bad_argument};
    return run_as<float, Half>(net, layer, demands, [&]<class T>(const ViewOf<T>& in, const ViewOf<T>& out) {
        // The copy gets no amounts for N and C, so these are refused rather than ignored.
        if (l.before_n || l.after_n || l.before_c || l.after_c) return tarn_bad_argument;
        const bool known = BorderMode(l.mode) <= BorderMode::replicate;
        // The value is converted once to the element type, float or half. An unknown mode drops
        // the record's value, so its border is 0 whatever was stored.
        const T value(known ? l.value : 0.0f);
        // The border value is passed by address and has to outlive the copy.
        copy_with_border(in, out, {l.top, l.left, l.front, known ? BorderMode(l.mode) : BorderMode::constant, &value});
        return tarn_ok;
    });
}

template <class Layer> Pads pads_on_opencl(const Layer& l) {
    require(!l.before_n && !l.after_n && !l.before_c && !l.after_c, tarn_bad_argument);
    // The order here is top, left, bottom, right, unlike the records, which keep top and bottom
    // together.
    return {l.top, l.left, l.bottom, l.right};
}

template <class Layer> void planes_on_opencl(ClLayer& l) {
    const Layer& p = l.parameters<Layer>();
    const Pads pads = pads_on_opencl(p);
    if (const ClPass pass = l.pass(l.state<ClOneKernel>().kernel, border_kernel("padding", BorderMode(p.mode)))) {
        const ClTensor in = l.in(), out = l.out();
        // This kernel works plane by plane and can't add or drop any depth.
        require(in.d == out.d, tarn_bad_argument);
        bind_border(pass, in, out, BorderMode(p.mode), p.value, pads);
    }
}

void volume_on_opencl(ClLayer& l) {
    const Pad3dLayer& p = l.parameters<Pad3dLayer>();
    // A result less than 2 deep goes to the planar kernel. With front at 0, a back amount still
    // changes the depth and fails the comparison there: a depth of 3 cut by 2 at the back is
    // refused.
    if (l.record_out().dims[dim_d] < 2) {
        require(p.front == 0, tarn_bad_argument);
        return planes_on_opencl<Pad3dLayer>(l);
    }
    // The N and C amounts are checked on this path too, as the pads are read.
    const VolumePads pads = {pads_on_opencl(p), p.front, p.back};
    if (const ClPass pass = l.pass(l.state<ClOneKernel>().kernel, border_kernel("padding3d", BorderMode(p.mode))))
        bind_border(pass, l.in(), l.out(), p.value, pads);
}

template <class Layer> Tensor describe(NetBuilder& b, const Operator& op, Tensor x, const PadOptions& o) {
    return b.add<Layer>(op, {.inputs = {x}, .passes_range = true}, [&](Layer& l) {
        l.mode = uint32_t(o.mode);
        l.value = o.value;
        l.top = o.pad.top, l.bottom = o.pad.bottom;
        l.left = o.pad.left, l.right = o.pad.right;
        // A record without a front field has nowhere to keep amounts along D, so they are refused
        // instead of being lost. The branch is chosen at compile time, as naming a missing field
        // wouldn't compile.
        if constexpr (requires { l.front; }) l.front = o.front, l.back = o.back;
        else require(!o.front && !o.back, tarn_bad_argument);
    });
}

// An unknown mode gives zeros here too.
template <class Layer> void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const Layer l = layer.parameters<Layer>();
    const VulkanTensor in = layer.in(), out = layer.out();
    require(!l.before_n && !l.after_n && !l.before_c && !l.after_c, tarn_bad_argument);
    int32_t front = 0;
    // Without a front field, the depth has to stay as it is and the shader gets a front of 0.
    if constexpr (requires { l.front; }) front = l.front;
    else require(in.d == out.d, tarn_bad_argument);
    constexpr int32_t farthest = INT32_MAX / 2;           // the shader's places don't overflow
    // Both bounds are exclusive, so 1073741823 itself is refused. Only the leading amounts are
    // tested, because the shader isn't given the trailing ones.
    for (const int32_t before : {l.left, l.top, front})
        require(before > -farthest && before < farthest, tarn_bad_argument);
    // The mode and the value have to fall back together: a constant border with the record's value
    // would differ from the CPU's zeros.
    const bool known = BorderMode(l.mode) <= BorderMode::replicate;
    move_on_vulkan(layer, state,
                   {.shader = "pad",
                    .constants = known ? BorderMode(l.mode) : BorderMode::constant,
                    .words = {both_extents(in, out), l.left, l.top, known ? l.value : 0.0f, front},
                    .local = by_eight_channels(out)});
}
}

const TarnOpTypeDescriptor op_desc_pad = op_type<PadLayer, 0x26a>(68, one_to_one<shape>);
const ClRecord cl_kernel_padding = cl_record<ClState<204>, 0x2dd>(planes_on_opencl<PadLayer>);
const VulkanKernel vk_kernel_pad = vulkan_kernel<on_vulkan<PadLayer>, 0x3b0, 56>();
const Operator op_pad = {"Pad", &op_desc_pad, {}, {&cl_kernel_padding}, {&vk_kernel_pad, &vk_kernel_pad}};

const TarnOpTypeDescriptor op_desc_type26 = op_type<Pad3dLayer, 0x88>(26, one_to_one<shape3d>);
const TarnKernelRecord cpu_kernel_type26 = cpu_kernel<KernelState<9>, 0x442>(run);
const ClRecord cl_kernel_padding3d = cl_record<ClState<204>, 0x2dc>(volume_on_opencl);
const VulkanKernel vk_kernel_pad_type26 = vulkan_kernel<on_vulkan<Pad3dLayer>, 0x3b7, 56>();
const Operator op_pad3d = {
    "Pad3D", &op_desc_type26, {&cpu_kernel_type26}, {&cl_kernel_padding3d},
    {&vk_kernel_pad_type26, &vk_kernel_pad_type26}};

// Both builders share one helper; the record type decides whether front and back are stored or
// must be 0.
Tensor pad(NetBuilder& b, Tensor x, const PadOptions& o) { return describe<PadLayer>(b, op_pad, x, o); }
Tensor pad3d(NetBuilder& b, Tensor x, const PadOptions& o) { return describe<Pad3dLayer>(b, op_pad3d, x, o); }
}
