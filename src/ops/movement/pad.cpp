// Pad: puts a border around a tensor. Of the two operators, one knows D too. Negative amounts cut.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct PadLayer {
    TarnLayer head;
    uint32_t mode = 0;                        // BorderMode
    float value = 0;                          // of a constant border
    int32_t before_n = 0, after_n = 0, before_c = 0, after_c = 0;
    int32_t top = 0, bottom = 0, left = 0, right = 0;
    uint32_t reserved[8] = {};
};
struct Pad3dLayer {
    TarnLayer head;
    uint32_t mode = 0;
    int32_t before_n = 0, after_n = 0;
    int32_t top = 0, bottom = 0, left = 0, right = 0;
    int32_t before_c = 0, after_c = 0;
    float value = 0;
    int32_t front = 0, back = 0;
    uint32_t reserved[6] = {};
};
#pragma pack(pop)
static_assert(sizeof(PadLayer) == 104 && offsetof(PadLayer, top) == 56);
static_assert(sizeof(Pad3dLayer) == 104 && offsetof(Pad3dLayer, value) == 68);

template <class Layer> Dims with_border(const Layer& l, const Dims& in) {
    return {in.n + l.before_n + l.after_n, in.c + l.before_c + l.after_c, in.h + l.top + l.bottom,
            in.w + l.left + l.right, in.d};
}

int shape(PadLayer& l, const Dims& in, TarnTensor& out) { return set_four(out, with_border(l, in)); }

int shape3d(Pad3dLayer& l, const Dims& in, TarnTensor& out) {
    Dims padded = with_border(l, in);
    padded.d = in.d + l.front + l.back;
    return set_five(out, padded);
}
}

const TarnOpTypeDescriptor op_desc_pad = op_type<PadLayer, 0x26a>(68, one_to_one<shape>);
const Operator op_pad = {"Pad", &op_desc_pad};

const TarnOpTypeDescriptor op_desc_type26 = op_type<Pad3dLayer, 0x88>(26, one_to_one<shape3d>);
const Operator op_pad3d = {"Pad3D", &op_desc_type26};
}
