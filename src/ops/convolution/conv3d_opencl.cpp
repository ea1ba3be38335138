// Convolution of a volume on OpenCL: the kernels of planes, with a window's slices as further inputs (layer.cl).
#include "ops/convolution/conv3d_opencl.h"

#include "ops/convolution/layer_opencl.h"
#include "ops/frame/window.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// `describe` fills `padding.enabled` and `activation` when the model is written, and `passes`
// reads them. The reserved bytes bring the state to the size asserted below, so a new field has to
// take its room from them.
struct ClConv3dState {
    Word tag;
    TarnClKernelSlot kernel;
    ClSidePass padding;
    ClActivation activation;
    uint8_t reserved[128];

    void each_part(auto& visit) { visit(kernel), padding.each_part(visit); }
};
#pragma pack(pop)
static_assert(sizeof(ClConv3dState) == 404);

// 0 for a window that is larger than its source, which a stride may hide from the shape rule.
int32_t places(const WindowAxis& axis) { return axis.reach() <= axis.in ? int32_t(axis.outputs(0, 0)) : 0; }

void passes(ClLayer& l) {
    const Conv3dLayer& p = l.parameters<Conv3dLayer>();
    ClConv3dState& state = l.state<ClConv3dState>();
    // Comes first, because the sizes below are measured on the padded source rather than on the
    // input.
    const ClTensor source = padded_source(l, state.padding);
    const std::string name = kernel_name("conv3d_k%dx%dx%d_s%dx%dx%d_d%dx%dx%d", p.kernel_d, p.kernel_h, p.kernel_w,
                                         p.stride_d, p.stride_h, p.stride_w, p.dilation_d, p.dilation_h, p.dilation_w);
    if (const ClPass pass = l.pass(state.kernel, name)) {
        // The source has its border by now, so outputs are counted without pads: a depth of 5 with
        // pads of 1 and 1 arrives as 7, and a window of 3 with stride 1 has 5 places in it.
        const ClTensor out = l.out_like({source.n, p.num_output,
                                         places({source.h, p.kernel_h, p.stride_h, p.dilation_h}),
                                         places({source.w, p.kernel_w, p.stride_w, p.dilation_w}),
                                         places({source.d, p.kernel_d, p.stride_d, p.dilation_d})});
        // Pads that the state has no padding enabled for are refused, as the output would come out
        // too small without them.
        require(state.padding.enabled || !has_pads(p), tarn_bad_argument);
        const ClTensor weights = checked_weights(l, p, source, out, p.kernel_d);
        const ClTensor bias = l.vector(1, out.c), slopes = l.slopes(2, out.c, state.activation.code);
        pass.bind(out, {source, out, weights, bias, slopes, +state.activation.bound,
                        Int16{source.w, source.h, source.d, source.c, source.pitch, source.plane,
                              out.w, out.h, out.d, out.c, out.pitch, out.plane},
                        Int8{weights.pitch, weights.plane, bias.pitch, bias.plane, slopes.pitch, slopes.plane, p.group,
                             int32_t(state.activation.code)}});
    }
    // Stands outside the condition, so it also happens when there is no pass to bind.
    l.convert_constants();
}

void describe(Finishing& f) {
    const Conv3dLayer& p = f.parameters<Conv3dLayer>();
    ClConv3dState& state = f.state<ClConv3dState>();
    state.activation = store_window_constants(f, p);
    state.padding.enabled = may_have_border(p);
}
}

const ClRecord cl_kernel_conv3d = cl_record<ClConv3dState, 0x1c0>(passes, describe);
}
