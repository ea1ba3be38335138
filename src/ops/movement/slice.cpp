// Slice: cuts a tensor into pieces along one axis.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
constexpr uint32_t most_pieces = 10;

#pragma pack(push, 1)
struct SliceLayer {
    TarnLayer head;
    uint32_t axis = 0;                        // of a volume: N, C, D, H, W
    int32_t points[most_pieces] = {};         // where the second piece begins, the third, …; two zeros: equal pieces
    int32_t sizes[most_pieces] = {};          // the shape rule writes these, and
    uint32_t outer = 0, inner = 0;            // the elements before and after the axis
    uint32_t pieces = 0;
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(SliceLayer) == 160 && offsetof(SliceLayer, pieces) == 124);

int64_t piece_size(const SliceLayer& l, uint32_t piece, int64_t extent) {
    if (!l.points[0] && !l.points[1]) return extent / l.pieces;
    return (piece + 1 < l.pieces ? l.points[piece] : extent) - (piece ? l.points[piece - 1] : 0);
}

int shape(TarnNet* net, uint32_t offset) {
    SliceLayer& l = *at<SliceLayer>(net, offset);
    const Dims in = dims_of(input(net, offset));
    const size_t axes = in.is_volume() ? 5 : 4;
    const auto dimension = [&](size_t axis) { return in.is_volume() ? size_t(volume_axes[axis]) : axis; };
    if (l.axis >= axes) return tarn_unsupported;
    if (l.pieces > most_pieces || output_count(net, offset) > l.pieces) return tarn_bad_argument;

    Dims piece = in;
    for (uint32_t k = 0; k < l.pieces; ++k) {
        const int64_t size = piece[dimension(l.axis)] = piece_size(l, k, in[dimension(l.axis)]);
        l.sizes[k] = int32_t(size);
        if (k >= output_count(net, offset)) continue;
        if (const int status = (in.is_volume() ? set_five : set_four)(output(net, offset, k), piece)) return status;
    }
    l.outer = l.inner = 1;
    for (size_t axis = 0; axis < l.axis; ++axis) l.outer *= uint32_t(in[dimension(axis)]);
    for (size_t axis = l.axis + 1; axis < axes; ++axis) l.inner *= uint32_t(in[dimension(axis)]);
    return tarn_ok;
}
}

const TarnOpTypeDescriptor op_desc_slice = op_type<SliceLayer, 0x34>(17, with_tensors<{1}, one_or_more, shape>);
const Operator op_slice = {"Slice", &op_desc_slice};
}
