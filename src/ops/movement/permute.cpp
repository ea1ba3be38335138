// Permute: puts N, C, H and W into another order.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct DenseStrides {
    uint32_t n, c, h, w;
};
struct PermuteLayer {
    TarnLayer head;
    uint32_t order[4] = {dim_n, dim_h, dim_w, dim_c};   // the input's dimension for each of the output's
    DenseStrides in_strides = {}, out_strides = {};   // the shape rule writes these, and
    uint32_t elements = 0;                    // this
    uint32_t axes = 4;                        // entries of the order that count
    uint32_t reserved[9] = {1};
};
#pragma pack(pop)
static_assert(sizeof(PermuteLayer) == 124 && offsetof(PermuteLayer, axes) == 84);

DenseStrides dense_strides(const Dims& dims) {
    const uint32_t row = uint32_t(dims.w), plane = row * uint32_t(dims.h);
    return {plane * uint32_t(dims.c), plane, row, 1};
}

int shape(PermuteLayer& l, const Dims& in, TarnTensor& out) {
    if (l.axes > 4) return tarn_bad_argument;
    Dims permuted = in;
    for (size_t k = 0; k < 4; ++k) {
        if (l.order[k] > dim_w) return tarn_bad_argument;
        permuted[k] = in[l.order[k]];
    }
    l.in_strides = dense_strides(in);
    l.out_strides = dense_strides(permuted);
    l.elements = l.out_strides.n * uint32_t(permuted.n);
    return set_four(out, permuted);
}
}

const TarnOpTypeDescriptor op_desc_permute = op_type<PermuteLayer, 0x1d>(7, one_to_one<shape>);
const Operator op_permute = {"Permute", &op_desc_permute};
}
