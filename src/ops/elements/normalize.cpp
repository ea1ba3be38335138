// Normalize: (x − mean) · scale, for up to four channels. Unnormalize undoes it, with the same numbers.
#include "common/check.h"
#include "ops/elements/elements.h"
#include "ops/elements/map_vulkan.h"
#include "ops/frame/copy.h"
#include "ops/frame/map.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
// Shifts and scales each channel by its own pair of numbers, or undoes that. The CPU kernel only
// normalizes; Vulkan does both, through shaders that take the same twelve words. describe writes
// the numbers into the layer for both builders, and each path checks the channel count against
// this limit before it uses them, since the arrays hold no more.
constexpr int most_channels = 4;

#pragma pack(push, 1)
struct NormalizeLayer {
    TarnLayer head;
    float mean[most_channels] = {}, scale[most_channels] = {};
    uint32_t reserved[9] = {};
};
#pragma pack(pop)
static_assert(sizeof(NormalizeLayer) == 100 && offsetof(NormalizeLayer, scale) == 48);

// It adds no fields, so with_numbers can read it as a NormalizeLayer.
struct UnnormalizeLayer : NormalizeLayer {
    UnnormalizeLayer() { reserved[0] = 1; }
};

// Halves have their numbers rounded to halves.
template <class T> void normalize_planes(const NormalizeLayer& l, const ViewOf<T>& in, const ViewOf<T>& out) {
    // The outer function runs for each channel and returns the one for its elements, with that
    // channel's numbers captured. With mean 128 and scale 1 / 128, 192 becomes 0.5.
    map_channels(out, [&](int, int c) {
        return [mean = float(T(l.mean[c])), scale = float(T(l.scale[c]))](Lanes x) { return (x - mean) * scale; };
    }, in);
}

int run(TarnNet* net, uint32_t, uint32_t layer) {
    const NormalizeLayer& l = *at<NormalizeLayer>(net, layer);
    // Halves stay halves; floats and bytes give floats.
    const DataType result = input(net, layer).type == DataType::f16 ? DataType::f16 : DataType::f32;
    const auto body = [&]<class T>(const TensorView& in, const TensorView& out) {
        if (in.shape.c > most_channels) return tarn_bad_argument;
        if constexpr (is_byte<T>) {
            // Bytes are first converted into the float output, which is then normalized in place.
            // That works because each result depends on the element at its own place alone.
            copy(in, out);
            normalize_planes<float>(l, out, out);
        } else {
            normalize_planes<T>(l, in, out);
        }
        return tarn_ok;
    };
    return run_as<float, Half, uint8_t>(net, layer, map_demands(tarn_unsupported, result), body);
}

// Lays out the words as four extents, four means and four scales. All four pairs are sent even for
// fewer channels, so the positions never move.
VulkanMap with_numbers(const VulkanLayer& layer, const char* shader) {
    const NormalizeLayer l = layer.parameters<NormalizeLayer>();
    const VulkanTensor out = layer.out();
    require(out.c <= most_channels, tarn_bad_argument);
    return {.shader = shader,
            .words = {out.w, out.h, out.blocks(), out.n, l.mean[0], l.mean[1], l.mean[2], l.mean[3], l.scale[0],
                      l.scale[1], l.scale[2], l.scale[3]}};
}

void normalize_on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    require(layer.inputs() == 1, tarn_bad_argument);
    const TarnTensor& x = input(layer.net, layer.layer);
    // A u8 input takes the second path only if the layer isn't quantised. It then needs its own
    // shader and is bound by of_any_type, not by layer.in().
    if (x.type != DataType::u8 || is_quantised(layer.type))
        return map_on_vulkan(layer, state, with_numbers(layer, "normalize"));
    map_on_vulkan(layer, state.pipeline, state.local, layer.of_any_type(x), with_numbers(layer, "normalize_from_u8"));
}

#pragma pack(push, 1)
// Unlike VulkanState, this is laid out here, with reserved words between the pipeline and the
// local size. The packing and the order of the fields fix where each lies.
struct VulkanUnnormalizeState {
    Word tag;
    VulkanPipeline pipeline;
    uint32_t reserved[4];
    TarnVkSize local;

    // Shows the pipeline, the one handle held here, to the caller's function.
    void list(VulkanHandles each) { each(pipeline); }
};
#pragma pack(pop)

void unnormalize_on_vulkan(const VulkanLayer& layer, VulkanUnnormalizeState& state) {
    map_on_vulkan(layer, state.pipeline, state.local, layer.in(), with_numbers(layer, "unnormalize"));
}

Tensor describe(NetBuilder& b, const Operator& op, const LayerDescription& layer, Floats mean, Floats scale) {
    // Both lists must be equally long and fit the arrays.
    require(mean.size() <= most_channels && scale.size() == mean.size(), tarn_bad_argument);
    return b.add<NormalizeLayer>(op, layer, [&](NormalizeLayer& l) {
        // Entries beyond the given numbers stay 0. A channel without numbers would thus come out
        // of the CPU kernel as 0, since its scale is 0.
        for (size_t c = 0; c < mean.size(); ++c) l.mean[c] = mean[c], l.scale[c] = scale[c];
    });
}
}

const TarnOpTypeDescriptor op_desc_normalize = op_type<NormalizeLayer, 0xed>(37, copy_four);
const TarnKernelRecord cpu_kernel_normalize = cpu_kernel<KernelState<9>, 0x199>(run);
const VulkanKernel vk_kernel_normalize = vulkan_kernel<normalize_on_vulkan, 0x392, 168>();
const Operator op_normalize = {
    "Normalize", &op_desc_normalize, {&cpu_kernel_normalize}, {}, {&vk_kernel_normalize, &vk_kernel_normalize}};

const TarnOpTypeDescriptor op_desc_unnormalize = op_type<UnnormalizeLayer, 0xfa>(41, copy_four);
const VulkanKernel vk_kernel_unnormalize = vulkan_kernel<unnormalize_on_vulkan, 0x393, 72>();
const Operator op_unnormalize = {
    "Unnormalize", &op_desc_unnormalize, {}, {}, {&vk_kernel_unnormalize, &vk_kernel_unnormalize}};

Tensor normalize(NetBuilder& b, Tensor x, Floats mean, Floats scale) {
    LayerDescription layer = {{x}};
    // Normalized values are fractions and may be negative, so a u8 input gets a float output, as
    // run demands. Other types leave the format unset.
    if (b.record(x).type == DataType::u8) layer.format.type = DataType::f32;
    return describe(b, op_normalize, layer, mean, scale);
}

Tensor unnormalize(NetBuilder& b, Tensor x, Floats mean, Floats scale) {
    return describe(b, op_unnormalize, {{x}}, mean, scale);
}
}
