// Space to batch, and back: each place of a block of b x b samples has an item of its own.
//
// Item (n · b + dy) · b + dx holds the samples of item n that lie at (dy, dx) in their blocks.
#include "ops/frame/shape_rules.h"
#include "ops/movement/movement.h"
#include "ops/movement/reindex.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct BlockLayer {
    TarnLayer head;
    int32_t block = 1;
    int32_t order = 0;                        // OpenCL's kernels take it for a DepthOrder
};
#pragma pack(pop)
static_assert(sizeof(BlockLayer) == 40);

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

// On OpenCL four items pass for one with four times the channels. There are kernels for blocks of 2 only.
constexpr int32_t places = 4;

int32_t checked_order(const ClLayer& l, const ClTensor& in, const ClTensor& out) {
    const BlockLayer& p = l.parameters<BlockLayer>();
    require(p.block == 2 && in.d == 1 && out.d == 1, tarn_bad_argument);
    return p.order;
}

void to_batch_on_opencl(ClLayer& l) {
    reindex(l, "space2depth", [&](const ClPass& pass, const ClTensor& in, const ClTensor& out) {
        const Shape deep = {out.n / places, places * out.c, out.h, out.w};
        const int32_t order = checked_order(l, in, out);
        pass.bind(deep, {in, out, Int8{in.c, in.pitch, in.plane, deep.c, out.pitch, out.plane, order}, geometry(deep)});
    });
}

void to_space_on_opencl(ClLayer& l) {
    reindex(l, "depth2space", [&](const ClPass& pass, const ClTensor& in, const ClTensor& out) {
        const int32_t order = checked_order(l, in, out);
        pass.bind(out, {in, out, Int8{places * in.c, in.pitch, in.plane, out.c, out.pitch, out.plane, order}});
    });
}

Tensor describe(NetBuilder& b, const Operator& op, Tensor x, int block) {
    return b.add<BlockLayer>(op, {.inputs = {x}, .passes_range = true}, [&](BlockLayer& l) { l.block = block; });
}
}

const TarnOpTypeDescriptor op_desc_type87 = op_type<PaddedLayer<BlockLayer, 72>, 0x2b8>(87, one_to_one<to_batch>);
const ClRecord cl_kernel_space_to_depth_b = cl_record<ClMoveState, 0x2bb>(to_batch_on_opencl);
const Operator op_space_to_batch = {"SpaceToBatch", &op_desc_type87, {}, {&cl_kernel_space_to_depth_b}};

const TarnOpTypeDescriptor op_desc_type86 = op_type<PaddedLayer<BlockLayer, 68>, 0x2b6>(86, one_to_one<to_space>);
const ClRecord cl_kernel_depth_to_space_b = cl_record<ClMoveState, 0x2ba>(to_space_on_opencl);
const Operator op_batch_to_space = {"BatchToSpace", &op_desc_type86, {}, {&cl_kernel_depth_to_space_b}};

Tensor space_to_batch(NetBuilder& b, Tensor x, int block) { return describe(b, op_space_to_batch, x, block); }
Tensor batch_to_space(NetBuilder& b, Tensor x, int block) { return describe(b, op_batch_to_space, x, block); }
}
