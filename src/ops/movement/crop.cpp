// Crop: a window of a tensor, or of a camera's image that comes as two or three planes.
#include <algorithm>

#include "ops/camera/plane_set.h"
#include "ops/frame/image.h"
#include "ops/frame/run.h"
#include "ops/frame/shape_rules.h"
#include "ops/movement/movement.h"
#include "ops/movement/rearrange.h"
#include "ops/movement/rearrange_vulkan.h"
#include "ops/movement/reindex.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Cuts a window out of a tensor, or out of a semi-planar image whose chroma has half the extents
// of its first plane. The shape rule clips the window's size to the input and leaves the offsets
// to the kernels, which count negative ones as 0 and refuse a left offset past the last column.
// The CPU and Vulkan kernels handle chroma themselves; the OpenCL kernel takes one input that
// isn't an image. The builder asks for the input's layout again, so that an image stays one.
struct CropLayer {
    TarnLayer head;
    int32_t left = 0, top = 0;                // negative ones count as 0
    int32_t height = 0, width = 0;            // at most the input's
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(CropLayer) == 80);

int shape(TarnNet* net, uint32_t offset) {
    const auto takes = [&](PlaneSet set) { return takes_planes(net, offset, set); };
    if (!takes(PlaneSet::semi_planar) && !takes(PlaneSet::planar_uv) && !takes(PlaneSet::planar_vu))
        return tarn_bad_argument;
    const CropLayer& l = *at<CropLayer>(net, offset);
    const Dims in = dims_of(input(net, offset));
    int64_t channels = 0;
    // Planes that come as separate inputs add up along C: one of 1 channel and one of 2 give 3.
    for (uint32_t i = 0; i < input_count(net, offset); ++i) channels += input(net, offset, i).dims[dim_c];
    // Only the size is clipped, not size plus offset. A height of 50 on 40 rows gives 40; with a
    // top of 10, the last 10 rows of the window then hang over the edge.
    return set_shape(output(net, offset), in.n, channels, std::min(in.h, int64_t{l.height}),
                     std::min(in.w, int64_t{l.width}));
}

// The second channel of an image holds half as many rows of pairs: these are all the first samples, or the second.
TensorView chroma(const TensorView& image, int sample) {
    // A part is given by axis, first place, count and step. In a row of 4 samples, sample 0 takes
    // columns 0 and 2, and sample 1 takes 1 and 3.
    return image.part(dim_c, 1, 1).part(dim_h, 0, image.shape.h / 2).part(dim_w, sample, image.shape.w / 2, 2);
}

int run(TarnNet* net, uint32_t, uint32_t layer) {
    const CropLayer& l = *at<CropLayer>(net, layer);
    return move_as<float, uint8_t>(net, layer, {}, [&](const TensorView& in, const TensorView& out) {
        // The unary plus makes plain copies, because std::max takes references and the fields are
        // packed.
        const int top = std::max(+l.top, 0), left = std::max(+l.left, 0);
        if (left >= in.shape.w || in.shape.n != out.shape.n || in.shape.c != out.shape.c) return tarn_bad_argument;
        const TarnLayout layout = input(net, layer).layout;
        if (layout == TarnLayout::nchw) {
            // A negative border cuts: with a top of 3, row 0 of the output is row 3 of the input.
            copy_with_border(in, out, {.top = -top, .left = -left});
            return tarn_ok;
        }
        // Chroma can be halved only if the window is even. The test reads the size in the record,
        // before any clipping to the input.
        if (!is_semi_planar(layout) || l.height % 2 || l.width % 2 || in.shape.c < 2) return tarn_bad_argument;
        copy_with_border(in.part(dim_c, 0, 1), out.part(dim_c, 0, 1), {.top = -top, .left = -left});
        // Each sample of the pairs is copied as a plane of its own, so an overhang repeats a
        // sample of the same kind. Offsets are halved with the plane: a top of 6 cuts 3 rows, and
        // an odd 5 rounds down to 2.
        for (const int sample : {0, 1})
            copy_with_border(chroma(in, sample), chroma(out, sample), {.top = -(top / 2), .left = -(left / 2)});
        return tarn_ok;
    });
}

// The kernel knows nothing of an image's chroma.
void on_opencl(ClLayer& l) {
    const CropLayer& p = l.parameters<CropLayer>();
    require(l.head.inputs.count == 1 && !image_format(l.record_in().layout), tarn_bad_argument);
    reindex(l, "strided_slice", [&](const ClPass& pass, const ClTensor& in, const ClTensor& out) {
        require(p.left < in.w, tarn_bad_argument);
        // The starts are in the order N, C, H, W, D, so the window moves along H and W only.
        bind_strided(pass, in, out, {0, 0, std::max(+p.top, 0), std::max(+p.left, 0), 0}, {});
    });
}

void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const CropLayer& l = layer.parameters<CropLayer>();
    VulkanTensor in = layer.in(), out = layer.out();
    // A top beyond the image is pulled back to its height, 50 on 40 rows becoming 40, while such a
    // left is refused below.
    const int top = std::clamp(+l.top, 0, in.shape().h), left = std::max(+l.left, 0);
    require(in.d == 1 && out.d == 1, tarn_unsupported);
    require(left < in.shape().w && in.n == out.n && in.c == out.c, tarn_bad_argument);
    const TarnLayout layout = input(layer.net, layer.layer).layout;
    const bool has_chroma = layout != TarnLayout::nchw;
    if (has_chroma) {
        require(is_semi_planar(layout) && l.height % 2 == 0 && l.width % 2 == 0, tarn_bad_argument);
        require(in.c == 2 && in.h > 1 && in.w > 1, tarn_bad_argument);
        // This has to follow the check of two channels and precede the words below, whose slices
        // and shapes are computed from the changed tensors.
        in.c = out.c = 3;                     // lanes
    }
    const VulkanMove move = {.shader = "crop",
                             .constants = has_chroma,
                             .words = {in.shape_block(in.slices()), out.shape_block(out.slices()), left, top, 0},
                             .local = by_eight_channels(out)};
    layer.pass(state, move_pass(in, out, move));
}
}

const TarnOpTypeDescriptor op_desc_crop = op_type<CropLayer, 0x271>(69, with_tensors<{1, 3}, {1}, shape>);
const TarnKernelRecord cpu_kernel_crop = cpu_kernel<KernelState<9>, 0x284>(run);
const ClRecord cl_kernel_strided_slice_b = cl_record<ClMoveState, 0x379>(on_opencl);
const VulkanKernel vk_kernel_crop = vulkan_kernel<on_vulkan, 0x3af, 56>();
const Operator op_crop = {
    "Crop", &op_desc_crop, {&cpu_kernel_crop, &cpu_kernel_crop}, {&cl_kernel_strided_slice_b},
    {&vk_kernel_crop, &vk_kernel_crop}};

Tensor crop(NetBuilder& b, Tensor x, CropWindow window) {
    const LayerDescription layer = {.inputs = {x}, .format = {.layout = b.record(x).layout}, .passes_range = true};
    return b.add<CropLayer>(op_crop, layer, [&](CropLayer& l) {
        l.top = window.top, l.left = window.left;
        l.height = window.height, l.width = window.width;
    });
}
}
