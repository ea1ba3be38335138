// Nearest-neighbour resize: every output is one sample of the input.
//
// With samples in the middle of their pixels, it is the one whose pixel holds the output's middle, in any mode.
#include "ops/windows/resize_nearest.h"

#include <cmath>

#include "common/check.h"
#include "common/fixed_point.h"
#include "ops/frame/run.h"
#include "ops/frame/shape_rules.h"
#include "ops/movement/rearrange_vulkan.h"
#include "ops/movement/reindex.h"
#include "ops/operators.h"
#include "ops/windows/resizable.h"
#include "ops/windows/windows.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct ResizeNearestLayer {
    TarnLayer head;
    uint32_t mode = 0;                        // 0: places round down, else to the nearest; 1: corners coincide too
    uint32_t half_pixel = 0;                  // samples lie in the middle of their pixels
    int32_t out_h = 0, out_w = 0;
    float ratio_h = 0, ratio_w = 0;           // input over output, for a layer without a size or factors
    float factor_h = 0, factor_w = 0;         // input over output too, for a layer without a size
    uint32_t reserved[6] = {};
};
#pragma pack(pop)
// Pins the byte layout: head takes 32 bytes, the six fields after it 24, which puts factor_h at
// 56. The two factors and the reserved words fill the other 32 up to 88, so a new field has to
// come out of reserved.
static_assert(sizeof(ResizeNearestLayer) == 88 && offsetof(ResizeNearestLayer, factor_h) == 56);

// A stored size wins as soon as one of its sides isn't 0, and then both sides are taken as they
// stand. Items and channels pass through unchanged.
int shape(ResizeNearestLayer& l, const Dims& in, TarnTensor& out) {
    if (l.out_h || l.out_w) return set_shape(out, in.n, in.c, l.out_h, l.out_w);
    // Divides, because the ratios are input over output: a height of 10 at 0.5 becomes 20. A ratio
    // of 0 gives a size of 0 instead of a division by zero.
    const auto scaled = [](int64_t size, float ratio) { return ratio == 0 ? 0 : to_int<int64_t>(float(size) / ratio); };
    // One factor that isn't 0 switches both sides to factors. The stored ratios then count for
    // neither, and a side whose own factor is 0 gets the size 0.
    const bool by_factor = l.factor_h != 0 || l.factor_w != 0;
    return set_shape(out, in.n, in.c, scaled(in.h, by_factor ? l.factor_h : l.ratio_h),
                     scaled(in.w, by_factor ? l.factor_w : l.ratio_w));
}

// The limit is needed where rounding goes up past the end. From 2 samples to 5 the step is 0.4, so
// output 4 lies at 1.6, which rounds to 2, and the last sample, 1, is taken.
int source_of(int i, float step, bool rounds, int size) {
    const float place = float(i) * step;
    return std::min(to_int(rounds ? std::round(place) : place), size - 1);
}

// A strip of columns at a time, whose sources are worked out once.
template <class T> void resize(const ViewOf<T>& in, const ViewOf<T>& out, NearestSteps steps, bool rounds) {
    // Bounds the table on the stack for any width: 2500 columns go as strips of 1024, 1024 and
    // 452.
    constexpr int strip = 1024;
    int columns[strip];
    for (int first = 0; first < out.shape.w; first += strip) {
        const int count = std::min(strip, out.shape.w - first);
        // Counts from the output's left edge, not the strip's, so that the places run on across
        // strips. They depend on the column alone and hold for all items, channels and rows below.
        for (int i = 0; i < count; ++i) columns[i] = source_of(first + i, steps.across, rounds, in.shape.w);
        for (int n = 0; n < out.items(); ++n)
            for (int c = 0; c < out.shape.c; ++c)
                for (int y = 0; y < out.shape.h; ++y) {
                    const T* const from = in.at(n, c, source_of(y, steps.down, rounds, in.shape.h));
                    T* const to = out.at(n, c, y, first);
                    for (int i = 0; i < count; ++i) to[i] = from[columns[i]];
                }
    }
}

// Values are only copied, so one template serves all three types. Modes 1 and 2 both round here;
// what sets them apart is the step that nearest_steps returns.
int run(TarnNet* net, uint32_t, uint32_t offset) {
    return run_as<float, Half, uint8_t>(net, offset, {}, [&]<class T>(const ViewOf<T>& in, const ViewOf<T>& out) {
        if (!is_resizable(in, out)) return tarn_bad_argument;
        resize(in, out, nearest_steps(net, offset), at<ResizeNearestLayer>(net, offset)->mode != 0);
        return tarn_ok;
    });
}

void on_opencl(ClLayer& l) {
    const ResizeNearestLayer& p = l.parameters<ResizeNearestLayer>();
    reindex(l, "resize_nearest", [&](const ClPass& pass, const ClTensor& in, const ClTensor& out) {
        require(in.d == out.d, tarn_bad_argument);
        const NearestSteps steps = nearest_steps(l.net, l.offset);
        // The steps go in as across, then down, the reverse of their order in NearestSteps. Unlike
        // the CPU's run, this hands on half_pixel too.
        pass.bind(out, {in, out,
                        Int8{in.pitch, in.plane, out.pitch, out.plane, int32_t(p.half_pixel), int32_t(p.mode), in.w,
                             in.h},
                        std::array{steps.across, steps.down}, geometry(out)});
    });
}

void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const ResizeNearestLayer l = layer.parameters<ResizeNearestLayer>();
    const VulkanTensor in = layer.in(), out = layer.out();
    // Only height and width may differ between the two.
    require(in.n == out.n && in.c == out.c && in.d == out.d, tarn_bad_argument);
    const NearestSteps steps = nearest_steps(layer.net, layer.layer);
    move_on_vulkan(layer, state,
                   {.shader = "resize_nearest_neighbor",
                    .words = {in.planes(in.blocks()), out.planes(out.blocks()), l.mode, steps.across, steps.down,
                              l.half_pixel},
                    .local = fitted_to_the_shape});
}
}

// With corners coinciding, the gaps between samples are what is divided: 4 samples to 7 give 3 / 6
// = 0.5, so output 6 takes sample 3. Otherwise the step is 4 / 7.
NearestSteps nearest_steps(TarnNet* net, uint32_t layer) {
    const bool at_corners = at<ResizeNearestLayer>(net, layer)->mode == 1;
    const auto step = [&](int64_t from, int64_t to) {
        // A single output has no gaps, and to - 1 would divide by zero. The plain ratio does as
        // well there, since output 0 lies at 0 with any step.
        return at_corners && to > 1 ? float(from - 1) / float(to - 1) : float(from) / float(to);
    };
    const Dims in = dims_of(input(net, layer)), out = dims_of(output(net, layer));
    return {step(in.h, out.h), step(in.w, out.w)};
}

const TarnOpTypeDescriptor op_desc_resize_nearest_neighbor = op_type<ResizeNearestLayer, 0xc3>(33, one_to_one<shape>);
const TarnKernelRecord cpu_kernel_resize_nearest_neighbor = cpu_kernel<KernelState<9>, 0x19a>(run);
const ClRecord cl_kernel_resize_nearest_neighbor = cl_record<ClState<212>, 0x12f>(on_opencl);
const VulkanKernel vk_kernel_resize_nearest_neighbor = vulkan_kernel<on_vulkan, 0x346, 56>();
const Operator op_resize_nearest = {
    "ResizeNearest", &op_desc_resize_nearest_neighbor,
    {&cpu_kernel_resize_nearest_neighbor, &cpu_kernel_resize_nearest_neighbor}, {&cl_kernel_resize_nearest_neighbor},
    {&vk_kernel_resize_nearest_neighbor, &vk_kernel_resize_nearest_neighbor}};

Tensor resize_nearest(NetBuilder& b, Tensor x, Extent size, Nearest mode, bool in_the_middle) {
    // The CPU's run never reads half_pixel and would quietly use plain places, so such a net is
    // refused there.
    const auto finish = [=](Finishing& f) { require(!in_the_middle || f.backend != Backend::cpu, tarn_unsupported); };
    const LayerDescription layer = {.inputs = {x}, .passes_range = true, .finish = finish};
    return b.add<ResizeNearestLayer>(op_resize_nearest, layer, [&](ResizeNearestLayer& l) {
        l.mode = uint32_t(mode);
        l.half_pixel = in_the_middle;
        // With a size that isn't 0, shape never looks at the ratios and factors, which stay 0
        // here.
        l.out_h = size.h, l.out_w = size.w;
    });
}
}
