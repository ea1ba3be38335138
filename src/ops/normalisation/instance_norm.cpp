// Instance norm: (x − mean) / √(variance + epsilon), over each plane.
//
// Its second form multiplies the result by a second input and adds a third, before the activation.
#include <cmath>

#include "common/check.h"
#include "ops/frame/activation.h"
#include "ops/frame/byte_finish.h"
#include "ops/frame/byte_map.h"
#include "ops/frame/map.h"
#include "ops/frame/opencl/record.h"
#include "ops/frame/requantise.h"
#include "ops/frame/shape_rules.h"
#include "ops/frame/totals.h"
#include "ops/frame/vulkan/kernel.h"
#include "ops/normalisation/norm_layers.h"
#include "ops/operators.h"

namespace ops {
namespace {
template <class T> int normalise(TarnNet* net, uint32_t offset, const ViewOf<T>& in, const ViewOf<T>& out) {
    const InstanceNormLayer& l = *at<InstanceNormLayer>(net, offset);
    const bool affine = l.affine == scaled_and_shifted;
    const T* const scales = constant_data<T>(net, offset, 0, in.shape.c);
    // The second constant is asked for only if there is one. Both pointers count for the affine
    // form alone, so nulls are an error only there.
    const T* const shifts = constant_data<T>(net, offset, constant_count(net, offset) > 1 ? 1 : 0, in.shape.c);
    if (affine && (!scales || !shifts)) return tarn_bad_argument;
    for (int n = 0; n < in.items(); ++n)
        for (int c = 0; c < in.shape.c; ++c) {
            const Plane<T> plane = plane_of(in, n, c);
            const float mean = float(sum_of(plane) / in.samples());
            // The sum of squares is divided by the number of samples, not by one less.
            const float variance = float(squares_about(plane, mean) / in.samples());
            // Epsilon keeps a plane of equal values from dividing by zero.
            const float scale = (affine ? float(scales[c]) : 1) / std::sqrt(variance + l.epsilon);
            // Normalising, scaling and shifting are folded into one scale and one shift. For
            // samples 1 and 3 with epsilon 0, a scale of 2 and a shift of 5, the mean is 2 and the
            // variance 1, so scale is 2 and shift −2 · 2 + 5 = 1. That gives 3 and 7, the same as
            // (x − 2) · 2 + 5.
            const float shift = __builtin_fmaf(-scale, mean, affine ? float(shifts[c]) : 0);
            map_elements<T>(out.part(dim_n, n, 1).part(dim_c, c, 1),
                            [=](Lanes x) { return fused_add(splat(scale), x, splat(shift)); },
                            ViewOf<T>(in.part(dim_n, n, 1).part(dim_c, c, 1)));
        }
    return activate(net, offset, out, l.activation);
}

// Bytes know no scale, shift or activation, and their mean is cut to a byte.
int normalise(TarnNet* net, uint32_t offset, const ViewOf<uint8_t>& in, const ViewOf<uint8_t>& out) {
    constexpr int factor_bits = 16;
    // The variance below is in squared steps of the input, so epsilon is brought to the same unit.
    // The input's scale then cancels out, and only the output's appears in the factor.
    const float epsilon = at<InstanceNormLayer>(net, offset)->epsilon / (in.scale * in.scale);
    for (int n = 0; n < in.items(); ++n)
        for (int c = 0; c < in.shape.c; ++c) {
            const Plane<uint8_t> plane = plane_of(in, n, c);
            // Integer division cuts the mean: 1, 2 and 2 give 1. The squares are taken about this
            // cut mean too.
            const int64_t mean = int64_t(sum_of(plane)) / in.samples();
            const float variance = float(squares_about(plane, float(mean))) * (1 / float(in.samples()));
            const float factor = float(1 / (std::sqrt(double{variance + epsilon}) * out.scale));
            // The factor becomes fixed point with 16 bits of fraction. Bytes 10 and 14 have mean
            // 12 and variance 4; with a negligible epsilon and an output scale of 0.02 the factor
            // is 25, so 14 lands 50 steps above the zero point, which is 1.0. The product needs 64
            // bits: a factor of 200 at a distance of 255 already passes int32.
            const int64_t multiplier = to_int(factor * (1 << factor_bits));
            map_bytes(in.part(dim_n, n, 1).part(dim_c, c, 1), out.part(dim_n, n, 1).part(dim_c, c, 1), [&](int x) {
                return requantise((x - mean) * multiplier, factor_bits, uint8_t(out.zero_point));
            });
        }
    return tarn_ok;
}

int run(TarnNet* net, uint32_t, uint32_t offset) {
    // For uint8_t both forms of normalise fit the call, and C++ prefers the plain function to the
    // template; floats and halves take the template.
    return run_as<float, Half, uint8_t>(
        net, offset, {.same_shape = true, .other_type = tarn_bad_argument},
        [&]<class T>(const ViewOf<T>& in, const ViewOf<T>& out) { return normalise(net, offset, in, out); });
}

void finish(Finishing& f) {
    const InstanceNormLayer& l = f.parameters<InstanceNormLayer>();
    if (!is_quantised(f.in().type)) return;
    // The CPU's byte form reads neither scales nor shifts, so an affine layer is refused when the
    // model is written rather than run without them.
    require(!l.affine || f.backend != Backend::cpu, tarn_unsupported);
    // That form applies no activation either, so the output's range has to do its work.
    require_implied_by_range(f, Act(l.activation));
}
}

const TarnOpTypeDescriptor op_desc_instancenorm = op_type<InstanceNormLayer, 0xce>(35, copy_four);
const TarnKernelRecord cpu_kernel_instancenorm = cpu_kernel<KernelState<11>, 0x1dd>(run);
const Operator op_instance_norm = {
    "InstanceNorm", &op_desc_instancenorm, {&cpu_kernel_instancenorm, &cpu_kernel_instancenorm},
    {&cl_kernel_instancenorm},
    {&vk_kernel_instancenorm, &vk_kernel_instancenorm}};

const TarnOpTypeDescriptor op_desc_instance_norm_mad =
    op_type<InstanceNormMadLayer, 0x347>(105, with_tensors<{3}, {1}, first_five>);
// There is no CPU kernel for this form, which runs on OpenCL and Vulkan only.
const Operator op_instance_norm_mad = {
    "InstanceNormMad", &op_desc_instance_norm_mad, {}, {&cl_kernel_mad_in},
    {&vk_kernel_instancenorm_mad, &vk_kernel_instancenorm_mad}};

Tensor instance_norm(NetBuilder& b, Tensor x, const NormOptions& options) {
    return add_norm<InstanceNormLayer>(b, op_instance_norm, {.inputs = {x}, .finish = finish}, options, [](auto&) {});
}

Tensor instance_norm_mad(NetBuilder& b, Tensor x, Tensor times, Tensor plus, const NormOptions& options) {
    return add_norm<InstanceNormMadLayer>(b, op_instance_norm_mad, {{x, times, plus}}, options, [](auto&) {});
}
}
