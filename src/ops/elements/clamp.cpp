// Clamp: keeps each channel between two bounds. The first constant holds the upper ones, the second the lower.
#include "common/check.h"
#include "ops/elements/elements.h"
#include "ops/elements/map_opencl.h"
#include "ops/elements/map_vulkan.h"
#include "ops/frame/map.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
// Where the bounds cross, the lower one wins.
int run(TarnNet* net, uint32_t, uint32_t layer) {
    // The body is built for floats and for halves, and T is also the type in which the bounds are
    // read. So `finish` has to store them as halves when the data are halves.
    return run_as<float, Half>(net, layer, map_demands(), [&]<class T>(const ViewOf<T>& in, const ViewOf<T>& out) {
        const T* const upper = constant_data<T>(net, layer, 0, in.shape.c);
        const T* const lower = constant_data<T>(net, layer, 1, in.shape.c);
        if (!upper || !lower || constant(net, layer, 0)->layout != TarnLayout::plain) return tarn_bad_argument;
        // The outer function runs with a channel's number and returns the formula for that
        // channel, which holds its two bounds by value. They're widened to floats here, so halves
        // are compared as floats.
        map_channels(out, [&](int, int c) {
            const Lanes high = splat(float(upper[c])), low = splat(float(lower[c]));
            // The upper bound is applied first. With upper 1 and lower 2, an x of 5 becomes 1 and
            // then 2.
            return [=](Lanes x) { return at_least(at_most(x, high), low); };
        }, in);
        return tarn_ok;
    });
}

void finish(Finishing& f) {
    if (f.backend != Backend::cpu || f.in().type != DataType::f16) return;
    for (Constant& bounds : f.constants) bounds.store_as(DataType::f16);
}

void on_opencl(ClLayer& l) {
    map_on_opencl(l, "clamp", [&](const ClPass& pass, const ClTensor& in, const ClTensor& out) {
        // The numbers follow the stored order, upper before lower, and each vector needs an entry
        // for each output channel.
        const ClTensor upper = l.vector(0, out.c), lower = l.vector(1, out.c);
        pass.bind(out, {in, out, upper, lower,
                        Int8{in.pitch, in.plane, out.d, out.c, out.pitch, out.plane, upper.plane, lower.plane}});
    });
}

void describe_for_opencl(Finishing& f) {
    // The type is set before `store_vector` prepares the same constants.
    for (Constant& bounds : f.constants) bounds.store_as(f.out().type);
    store_vector(f, 0, true);
    store_vector(f, 1, true);
}

void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    // The list names constant 1 before constant 0, so the lower bounds precede the upper ones
    // here.
    map_on_vulkan(layer, state, {.shader = "clamp", .words = map_extents(layer.out()), .by_channel = {1, 0}});
}
}

const TarnOpTypeDescriptor op_desc_clamp =
    op_type<BareLayer<64>, 0x129>(44, with_tensors<{1}, one_or_more, first_four>);
const TarnKernelRecord cpu_kernel_clamp = cpu_kernel<KernelState<10>, 0x26e>(run);
const ClRecord cl_kernel_clamp = cl_record<ClMapState, 0x12d>(on_opencl, describe_for_opencl);
const VulkanKernel vk_kernel_clamp = vulkan_kernel<on_vulkan, 0x399, 64>();
const Operator op_clamp = {
    "Clamp", &op_desc_clamp, {&cpu_kernel_clamp}, {&cl_kernel_clamp}, {&vk_kernel_clamp, &vk_kernel_clamp}};

Tensor clamp(NetBuilder& b, Tensor x, Floats lower, Floats upper) {
    // `lower` is measured against the channels and `upper` against `lower`, so both have one entry
    // for each channel.
    require(std::ssize(lower) == b.shape(x).c && upper.size() == lower.size(), tarn_bad_argument);
    // The order turns round here: the caller gives lower first, but the kernels look for the upper
    // bounds in constant 0.
    const std::vector<Constant> bounds = {by_channel(Role::single, upper), by_channel(Role::single, lower)};
    return b.add_layer(op_clamp, {.inputs = {x}, .constants = bounds, .finish = finish})[0];
}
}
