/*
 * Converts between 4:2:0 images and colour planes with one Vulkan pass for a layer. Each kernel
 * function builds a Conversion, which reads the tensors and checks what both ways share, then adds
 * checks of its own and hands over the values its shader needs. Towards colours these travel as
 * constants, on the way back as flags among the words.
 */
#include "ops/camera/colour_vulkan.h"

#include "ops/camera/layers.h"
#include "ops/frame/vulkan/quantised.h"

namespace ops {
namespace {
// What both ways have. Bytes may become real numbers, or floats bytes: `mixed` says which the way allows.
struct Conversion {
    // `mixed` is asked only where the two types differ, so even `never` lets bytes to bytes or
    // floats to floats through. Heights aren't compared here, since a stacked image has more rows
    // than its colours.
    Conversion(const VulkanLayer& layer, const std::string& name, bool (*mixed)(DataType in, DataType out))
        : shader(name), out(layer.out()) {
        const ChannelOrder order = layer.parameters<ColourLayer>().order;
        require(layer.inputs() == 1 && is_known(order), tarn_unsupported);
        blue_first = order == ChannelOrder::bgr;
        in = layer.of_any_type(input(layer.net, layer.layer));
        require(in.d == 1 && out.d == 1 && (in.type == out.type || mixed(in.type, out.type)), tarn_unsupported);
        require(in.n == out.n && in.w == out.w, tarn_bad_argument);
        // The suffix names the input's type: I420 bytes to real numbers run I420_to_rgb_from_u8.
        if (in.type != out.type) shader += in.type == DataType::u8 ? "_from_u8" : "_from_f32";
    }

    VulkanPass pass(const VulkanWords& constants, const VulkanWords& flags) const {
        return {.shader = shader,
                .constants = constants,
                .bindings = {in.read(), out.written()},
                .words = {out.w, out.h, out.blocks(), flags, quantisation_words(in, out), out.n, in.h, in.blocks()},
                .global = {groups_of(2, out.w), groups_of(2, out.h), out.n}};
    }

    std::string shader;
    VulkanTensor in, out;
    bool blue_first;
};

bool bytes_to_real(DataType in, DataType out) { return in == DataType::u8 && !is_quantised(out); }
bool floats_to_bytes(DataType in, DataType out) { return in == DataType::f32 && out == DataType::u8; }
bool never(DataType, DataType) { return false; }

// An image of one channel has its chroma below its luma.
void semi_planar_to_colours(const VulkanLayer& layer, VulkanState& state) {
    const Conversion c(layer, shader_for(layer, "nv21_to_rgb"), bytes_to_real);
    const TarnLayout layout = input(layer.net, layer.layer).layout;
    require(is_semi_planar(layout), tarn_unsupported);
    const bool stacked = c.in.c == 1;
    require(c.out.c == 3 && c.out.h > 1 && c.out.w > 1, tarn_bad_argument);
    // Stacked chroma takes half as many rows again: 480 rows of colours need at least 720 in the
    // input, and more are accepted. With a chroma channel, the heights must be equal.
    require(stacked ? c.in.h >= c.out.h + c.out.h / 2 : c.in.h == c.out.h, tarn_bad_argument);
    layer.pass(state, c.pass({layout == TarnLayout::nv12, c.blue_first, stacked}, {}));
}

void i420_to_colours(const VulkanLayer& layer, VulkanState& state) {
    const Conversion c(layer, "I420_to_rgb", bytes_to_real);
    require(input(layer.net, layer.layer).layout == TarnLayout::i420, tarn_unsupported);
    require(c.out.c == 3 && c.in.c > 1 && c.in.h == c.out.h, tarn_bad_argument);
    layer.pass(state, c.pass(c.blue_first, {}));
}

void require_colours(const Conversion& c) {
    require(c.in.c >= 3 && c.out.c == 2 && c.in.h == c.out.h, tarn_bad_argument);
}

void colours_to_semi_planar(const VulkanLayer& layer, VulkanState& state) {
    const Conversion c(layer, shader_for(layer, "rgb_to_nv21"), floats_to_bytes);
    // An odd height is refused only while `recording` is set; the checks that follow apply either
    // way.
    require(c.out.h % 2 == 0 || !layer.recording, tarn_unsupported);
    require_colours(c);
    layer.pass(state, c.pass({}, {c.blue_first, output(layer.net, layer.layer).layout == TarnLayout::nv12}));
}

void colours_to_i420(const VulkanLayer& layer, VulkanState& state) {
    // With `never`, input and output must have the same type, so the shader's name gets no suffix.
    const Conversion c(layer, "rgb_to_I420", never);
    require(c.out.h % 2 == 0 && c.out.w % 2 == 0, tarn_bad_argument);
    require_colours(c);
    layer.pass(state, c.pass({}, c.blue_first));
}
}

// The _quant kernels run the same functions as the plain ones, under IDs of their own. Constants
// like these would be local to this source if the header didn't declare them extern first.
constexpr VulkanKernel vk_kernel_nv21_to_rgb = vulkan_kernel<semi_planar_to_colours, 0x390, 56>();
constexpr VulkanKernel vk_kernel_nv21_to_rgb_quant = vulkan_kernel<semi_planar_to_colours, 0x42a, 56>();
constexpr VulkanKernel vk_kernel_I420_to_rgb = vulkan_kernel<i420_to_colours, 0x40f, 56>();
constexpr VulkanKernel vk_kernel_rgb_to_nv21 = vulkan_kernel<colours_to_semi_planar, 0x391, 56>();
constexpr VulkanKernel vk_kernel_rgb_to_nv21_quant = vulkan_kernel<colours_to_semi_planar, 0x42b, 56>();
constexpr VulkanKernel vk_kernel_rgb_to_I420 = vulkan_kernel<colours_to_i420, 0x413, 56>();
}
