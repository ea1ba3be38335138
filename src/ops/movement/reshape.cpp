// Reshape: the same elements in the same order, under other extents.
//
// Two targets that make no sense as extents ask for an axis of length 1 to be taken out, or put in.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
constexpr int32_t as_input = 0, what_remains = -1;            // targets other than extents
using Targets = std::array<int32_t, 4>;
constexpr Targets squeeze_mark = {-1, -2, -3, -4}, unsqueeze_mark = {-4, -3, -2, -1};

#pragma pack(push, 1)
struct ReshapeLayer {
    TarnLayer head;
    int32_t target[4] = {1, 1, 1, 1};         // N, C, H, W
    TarnLayout order = TarnLayout{1};         // nhwc: elements count channels last; ncdhw, ndhwc: the output has a D
    int32_t target_d = 1;                     // or the axis to take out or put in
    uint32_t reserved[7] = {};
};
#pragma pack(pop)
static_assert(sizeof(ReshapeLayer) == 84 && offsetof(ReshapeLayer, order) == 48);

// Axes behind the one that goes move up.
int squeeze(size_t axis, const Dims& in, TarnTensor& out) {
    Dims result = in;
    if (in.is_volume()) {
        if (in[volume_axes[axis]] != 1) return tarn_bad_argument;
        for (size_t k = 0; k < 4; ++k) result[k] = in[volume_axes[k < axis ? k : k + 1]];
        result.d = 1;
    } else if (in[axis] == 1) {
        for (size_t k = axis; k < 4; ++k) result[k] = in[k + 1];
    } else if (in[volume_axes[axis]] != 1) {  // counted as in a volume it has length 1: nothing moves
        return tarn_bad_argument;
    }
    return set_five(out, result);
}

// The result is a volume, unless a W of 1 can make way.
int unsqueeze(size_t axis, const Dims& in, TarnTensor& out) {
    if (in.is_volume()) return tarn_bad_argument;
    const auto extent = [&](size_t k) { return k == axis ? 1 : in[k < axis ? k : k - 1]; };
    Dims result = in;
    for (size_t k = 0; k < dimensions; ++k) result[in.w == 1 ? k : size_t(volume_axes[k])] = extent(k);
    return set_five(out, result);
}

int to_targets(const ReshapeLayer& l, const Dims& in, TarnTensor& out) {
    Dims result = {l.target[dim_n], l.target[dim_c], l.target[dim_h], l.target[dim_w], l.target_d};
    int64_t known = 1;
    for (size_t k = 0; k < dimensions; ++k) {
        if (result[k] == as_input) result[k] = in[k];
        if (result[k] == what_remains) continue;
        if (result[k] < 1) return tarn_bad_argument;
        known = extent_product({known, result[k]});
    }
    for (size_t k = 0; k < dimensions; ++k)
        if (result[k] == what_remains) result[k] = extent_product({in.n, in.c, in.h, in.w, in.d}) / known;
    if (l.target_d == as_input) return set_four(out, result);
    if (l.order == TarnLayout::ncdhw || l.order == TarnLayout::ndhwc) return set_five(out, result);
    return set_shape(out, result.n, extent_product({result.c, result.d}), result.h, result.w);
}

int shape(ReshapeLayer& l, const Dims& in, TarnTensor& out) {
    const Targets targets = {l.target[dim_n], l.target[dim_c], l.target[dim_h], l.target[dim_w]};
    if (targets != squeeze_mark && targets != unsqueeze_mark) return to_targets(l, in, out);
    const size_t axis = size_t(l.target_d);
    if (axis >= dimensions) return tarn_bad_argument;
    return targets == squeeze_mark ? squeeze(axis, in, out) : unsqueeze(axis, in, out);
}
}

const TarnOpTypeDescriptor op_desc_reshape = op_type<ReshapeLayer, 0x25>(10, one_to_one<shape>, tarn_op_return_one);
const Operator op_reshape = {"Reshape", &op_desc_reshape};
}
