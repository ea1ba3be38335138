// Matrix product A · B, plane by plane. One of the two may be a constant.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
enum class Operands : uint32_t { inputs, constant_a, constant_b };    // a single one of `inputs` stands for both

#pragma pack(push, 1)
struct MatMulLayer {
    TarnLayer head;
    uint32_t activation = 0;                  // Act
    Operands operands = Operands::inputs;
    int32_t extent = 0;                       // rows of a constant A, columns of a constant B
    uint32_t reserved[5] = {};
};
#pragma pack(pop)
static_assert(sizeof(MatMulLayer) == 64);

int shape_of_inputs(const Dims& a, const Dims& b, TarnTensor& out) {
    const bool channels_are_rows = a.w == 1 && b.w == 1 && a.h == b.c;        // both are matrices of C x H
    if (channels_are_rows) return set_shape(out, a.n, 1, a.c, b.h);
    return a.w == b.h ? set_shape(out, a.n, a.c, a.h, b.w) : tarn_bad_argument;
}

int shape(TarnNet* net, uint32_t offset) {
    const MatMulLayer& l = *at<MatMulLayer>(net, offset);
    const Dims in = dims_of(input(net, offset));
    TarnTensor& out = output(net, offset);
    switch (l.operands) {
    case Operands::inputs: return shape_of_inputs(in, dims_of(input(net, offset, input_count(net, offset) - 1)), out);
    case Operands::constant_a: return set_shape(out, in.n, in.c, l.extent, in.w);
    case Operands::constant_b:                // one matrix, or one row that lies along the channels
        return in.c == 1 || (in.h == 1 && in.w == 1) ? set_shape(out, in.n, 1, in.h, l.extent) : tarn_bad_argument;
    }
    return tarn_bad_argument;
}
}

const TarnOpTypeDescriptor op_desc_matmul = op_type<MatMulLayer, 0x2da>(102, with_tensors<{1, 2}, {1}, shape>);
const Operator op_matmul = {"MatMul", &op_desc_matmul};
}
