// Nearest-neighbour resize: every output is one sample of the input.
#include "ops/windows/resize_nearest.h"

#include "common/fixed_point.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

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
static_assert(sizeof(ResizeNearestLayer) == 88 && offsetof(ResizeNearestLayer, factor_h) == 56);

int shape(ResizeNearestLayer& l, const Dims& in, TarnTensor& out) {
    if (l.out_h || l.out_w) return set_shape(out, in.n, in.c, l.out_h, l.out_w);
    const auto scaled = [](int64_t size, float ratio) { return ratio == 0 ? 0 : to_int<int64_t>(float(size) / ratio); };
    const bool by_factor = l.factor_h != 0 || l.factor_w != 0;
    return set_shape(out, in.n, in.c, scaled(in.h, by_factor ? l.factor_h : l.ratio_h),
                     scaled(in.w, by_factor ? l.factor_w : l.ratio_w));
}
}

NearestSteps nearest_steps(TarnNet* net, uint32_t layer) {
    const bool at_corners = at<ResizeNearestLayer>(net, layer)->mode == 1;
    const auto step = [&](int64_t from, int64_t to) {
        return at_corners && to > 1 ? float(from - 1) / float(to - 1) : float(from) / float(to);
    };
    const Dims in = dims_of(input(net, layer)), out = dims_of(output(net, layer));
    return {step(in.h, out.h), step(in.w, out.w)};
}

const TarnOpTypeDescriptor op_desc_resize_nearest_neighbor = op_type<ResizeNearestLayer, 0xc3>(33, one_to_one<shape>);
const Operator op_resize_nearest = {"ResizeNearest", &op_desc_resize_nearest_neighbor};
}
