// Space to batch, and back: each place of a block of b x b samples has an item of its own.
//
// Item (n · b + dy) · b + dx holds the samples of item n that lie at (dy, dx) in their blocks.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct BlockLayer {
    TarnLayer head;
    int32_t block = 1;
};
#pragma pack(pop)
static_assert(sizeof(BlockLayer) == 36);

int to_batch(BlockLayer& l, const Dims& in, TarnTensor& out) {
    const int64_t b = l.block;
    if (b < 1 || in.h % b || in.w % b) return tarn_bad_argument;
    return set_shape(out, extent_product({in.n, b, b}), in.c, in.h / b, in.w / b);
}

int to_space(BlockLayer& l, const Dims& in, TarnTensor& out) {
    const int64_t b = l.block;
    if (b < 1 || in.n % (b * b)) return tarn_bad_argument;
    return set_shape(out, in.n / (b * b), in.c, in.h * b, in.w * b);
}
}

const TarnOpTypeDescriptor op_desc_type87 = op_type<PaddedLayer<BlockLayer, 72>, 0x2b8>(87, one_to_one<to_batch>);
const Operator op_space_to_batch = {"SpaceToBatch", &op_desc_type87};

const TarnOpTypeDescriptor op_desc_type86 = op_type<PaddedLayer<BlockLayer, 68>, 0x2b6>(86, one_to_one<to_space>);
const Operator op_batch_to_space = {"BatchToSpace", &op_desc_type86};
}
