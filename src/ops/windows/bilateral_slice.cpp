// Bilateral slice: maps each pixel's channels by a matrix, which it looks up in a grid by its place and guide value.
//
// The inputs are the grid, the guide (0 … 1) and the image. Coefficient k of level z lies in the grid's channel
// k · depth + z. It is sampled trilinearly, clamped, at (x + ½) / W · width − ½, likewise y, and guide · depth − ½.
// Output o is Σ coefficient[o · K + c] · image[c], with K = C, or C + 1 where a last term is added.
#include "common/fixed_point.h"
#include "ops/frame/opencl/record.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"
#include "ops/windows/windows.h"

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

void on_opencl(ClLayer& l) {
    const BilateralSliceLayer& p = l.parameters<BilateralSliceLayer>();
    const ClPass pass = l.pass(l.state<ClState<204>>().kernel, "bilateral_slice_apply");
    if (!pass) return;
    const ClTensor grid = l.in(0), guide = l.in(1), image = l.in(2), out = l.out();
    const int32_t terms = image.c + (p.has_offset != 0), coefficients = out.c * terms;
    require(guide.shape() == Shape{image.n, 1, image.h, image.w} && image.d == 1, tarn_bad_argument);
    require(out.shape() == Shape{image.n, out.c, image.h, image.w}, tarn_bad_argument);
    require(grid.shape() == Shape{image.n, grid.c, p.grid_h, p.grid_w}, tarn_bad_argument);
    require(grid.c == int64_t{coefficients} * p.grid_depth, tarn_bad_argument);
    pass.bind(out, {image, guide, grid, out,
                    Int16{image.pitch, image.plane, image.c, guide.pitch, guide.plane, grid.pitch, grid.plane,
                          out.pitch, out.plane, p.grid_depth, p.grid_h, p.grid_w, terms, coefficients},
                    std::array{1 / float(image.w), 1 / float(image.h)}});
}
}

const TarnOpTypeDescriptor op_desc_bilateral_slice =
    op_type<BilateralSliceLayer, 0x187>(54, with_tensors<{3}, one_or_more, shape>);
const ClRecord cl_kernel_bilateral_slice_apply = cl_record<ClState<204>, 0x189>(on_opencl);
const Operator op_bilateral_slice = {
    "BilateralSliceApply", &op_desc_bilateral_slice, {}, {&cl_kernel_bilateral_slice_apply}};

Tensor bilateral_slice(NetBuilder& b, Tensor grid, Tensor guide, Tensor image, int levels, bool has_offset) {
    const Shape cells = b.shape(grid);
    require(levels > 0, tarn_bad_argument);
    return b.add<BilateralSliceLayer>(op_bilateral_slice, {{grid, guide, image}}, [&](BilateralSliceLayer& l) {
        l.has_offset = has_offset;
        l.items = b.shape(image).n;
        l.grid_depth = levels, l.grid_h = cells.h, l.grid_w = cells.w;
        l.coefficients = cells.c / levels;
    });
}
}
