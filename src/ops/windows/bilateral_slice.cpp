// Bilateral slice: maps each pixel's channels by a matrix, which it looks up in a grid by its place and guide value.
//
// The inputs are the grid, the guide (0 … 1) and the image.
#include "common/fixed_point.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct BilateralSliceLayer {
    TarnLayer head;
    uint32_t has_offset = 0;                  // each row of a matrix ends in a term that is added
    int32_t items = 0;                        // of the output
    int32_t grid_depth = 0, grid_h = 0, grid_w = 0;
    int32_t coefficients = 0;                 // of one matrix
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(BilateralSliceLayer) == 88 && offsetof(BilateralSliceLayer, coefficients) == 52);

int shape(TarnNet* net, uint32_t offset) {
    const BilateralSliceLayer& l = *at<BilateralSliceLayer>(net, offset);
    const Dims image = dims_of(input(net, offset, 2));
    const int64_t rows = quotient<int64_t>(l.coefficients, image.c + (l.has_offset ? 1 : 0));
    return set_shape(output(net, offset), l.items, rows, image.h, image.w);
}
}

const TarnOpTypeDescriptor op_desc_bilateral_slice =
    op_type<BilateralSliceLayer, 0x187>(54, with_tensors<{3}, one_or_more, shape>);
const Operator op_bilateral_slice = {"BilateralSliceApply", &op_desc_bilateral_slice};
}
