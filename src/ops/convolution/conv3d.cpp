// Convolution of a volume, along D, H and W.
//
// The constants are the weights, the bias if there is one, and PReLU's slopes.
#include "ops/convolution/conv3d.h"

#include "common/check.h"
#include "ops/convolution/conv3d_cpu.h"
#include "ops/convolution/conv3d_finish.h"
#include "ops/frame/opencl/record.h"
#include "ops/frame/scratch.h"
#include "ops/frame/shape_rules.h"
#include "ops/frame/vulkan/kernel.h"
#include "ops/frame/weighted.h"
#include "ops/frame/window.h"
#include "ops/operators.h"

namespace ops {
namespace {
// Replaces the layer's pads by the resolved ones, so that the CPU kernel can read plain numbers
// whatever the pad type was. The output's channel count comes from num_output, which must
// therefore be set beforehand.
int shape(Conv3dLayer& l, const Dims& in, TarnTensor& out) {
    if (l.pad_type > 3) return tarn_bad_argument;
    const WindowAxis deep = {in.d, l.kernel_d, l.stride_d, l.dilation_d},
                     down = {in.h, l.kernel_h, l.stride_h, l.dilation_h},
                     across = {in.w, l.kernel_w, l.stride_w, l.dilation_w};
    const AxisPads slices = deep.pads(l.pad_type, {l.pad_d_begin, l.pad_d_end}),
                   rows = down.pads(l.pad_type, {l.pad_h_begin, l.pad_h_end}),
                   columns = across.pads(l.pad_type, {l.pad_w_begin, l.pad_w_end});
    l.pad_d_begin = slices.begin, l.pad_d_end = slices.end;
    l.pad_h_begin = rows.begin, l.pad_h_end = rows.end;
    l.pad_w_begin = columns.begin, l.pad_w_end = columns.end;
    // A window that doesn't fit its padded axis gives an extent of 0, which is left to set_five()
    // to judge.
    const auto extent = [](const WindowAxis& axis, AxisPads pads) {
        return axis.fits(axis.in, pads.begin, pads.end) ? axis.outputs(pads.begin, pads.end) : 0;
    };
    // Depth goes last in this list, after H and W, although the layer's fields name it first.
    return set_five(out, {in.n, l.num_output, extent(down, rows), extent(across, columns), extent(deep, slices)});
}
}

const TarnOpTypeDescriptor op_desc_conv3d = op_type<Conv3dLayer, 0x1ba>(57, one_to_one<shape>);
const Operator op_conv3d = {"Conv3D", &op_desc_conv3d, {.volume = &cpu_kernel_conv3d},
                            {&cl_kernel_conv3d, &cl_kernel_conv3d_winograd}, {&vk_kernel_conv3d, &vk_kernel_conv3d}};

Tensor conv3d(NetBuilder& b, Tensor x, const Conv3dOptions& o, Floats weights, Floats bias) {
    const Extent3d k = o.kernel;
    // The maximum keeps a group count of 0 from dividing. More groups than channels give 0 inputs,
    // which the next check refuses.
    const int inputs = b.shape(x).c / std::max(1, o.groups);
    require(std::min({inputs, k.d, k.h, k.w}) > 0 && !weights.empty(), tarn_bad_argument);
    // The output count isn't an option but follows from the number of weights. With 16 channels in
    // 2 groups and a 3 x 3 x 3 kernel, an output takes 8 * 27 = 216 weights, so 3456 weights make
    // 16 outputs. A remainder is refused.
    const ptrdiff_t of_output = times(times(inputs, k.d), times(k.h, k.w));
    require(std::ssize(weights) % of_output == 0, tarn_bad_argument);
    const int outputs = int(std::ssize(weights) / of_output);

    require(o.act != Act::prelu || std::ssize(o.slopes) >= outputs, tarn_bad_argument);
    const Constant kernels = {Role::weights, weights, {outputs, inputs, k.h, k.w, k.d}};
    LayerDescription layer = {{x}, weighted_constants(b.record(x).type, kernels, bias, o.act, o.slopes)};
    layer.format.layout = TarnLayout::ncdhw;
    if (o.winograd_on_opencl) layer.kernel = &cl_kernel_conv3d_winograd;
    // The options are captured by value because the layer keeps this function, and the caller's
    // object may be a temporary.
    layer.finish = [o](Finishing& f) { conv3d_finish(f, o); };
    // The pads are stored as they were requested, and shape() later writes the resolved ones over
    // them.
    return b.add<Conv3dLayer>(op_conv3d, std::move(layer), [&](Conv3dLayer& l) {
        l.pad_type = uint32_t(o.pad_mode), l.pad_value = o.border_value, l.pad_mode = uint32_t(o.border);
        l.group = o.groups, l.num_output = outputs;
        l.kernel_d = k.d, l.kernel_h = k.h, l.kernel_w = k.w;
        l.stride_d = o.stride.d, l.stride_h = o.stride.h, l.stride_w = o.stride.w;
        l.dilation_d = o.dilation.d, l.dilation_h = o.dilation.h, l.dilation_w = o.dilation.w;
        l.pad_d_begin = o.pad_begin.d, l.pad_h_begin = o.pad_begin.h, l.pad_w_begin = o.pad_begin.w;
        l.pad_d_end = o.pad_end.d, l.pad_h_end = o.pad_end.h, l.pad_w_end = o.pad_end.w;
        // The CPU's run_item() takes constant 1 as the bias only if this is set, so it must agree
        // with the constants recorded above.
        l.bias_term = !bias.empty();
        l.activation = uint32_t(o.act);
    });
}
}
