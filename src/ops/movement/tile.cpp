// Tile: repeats its input along every axis until the output is full.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct TileLayer {
    TarnLayer head;
    int32_t out_n = 0, out_c = 0, out_h = 0, out_w = 0;   // for a layer without repeats
    uint32_t reserved = 0;
    int32_t repeat_n = 0, repeat_c = 0, repeat_h = 0, repeat_w = 0;
    int32_t repeat_d = 0, out_d = 0;          // 0: none
    uint32_t reserved2[2] = {};
};
#pragma pack(pop)
static_assert(sizeof(TileLayer) == 84 && offsetof(TileLayer, repeat_n) == 52);

int shape(TileLayer& l, const Dims& in, TarnTensor& out) {
    if (!l.repeat_n && !l.repeat_c && !l.repeat_h && !l.repeat_w)
        return set_five(out, {l.out_n, l.out_c, l.out_h, l.out_w, l.out_d ? l.out_d : 1});
    const Dims tiled = {in.n * l.repeat_n, in.c * l.repeat_c, in.h * l.repeat_h, in.w * l.repeat_w, in.d * l.repeat_d};
    return l.repeat_d ? set_five(out, tiled) : set_four(out, tiled);
}
}

const TarnOpTypeDescriptor op_desc_tile = op_type<TileLayer, 0x134>(48, one_to_one<shape>);
const Operator op_tile = {"Tile", &op_desc_tile};
}
