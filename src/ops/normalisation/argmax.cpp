// Argmax and argmin: where the largest, or smallest, value lies along an axis. Of equal ones the first counts.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
constexpr uint32_t all_places = 7;                            // of a channel; the result is its d, h and w

#pragma pack(push, 1)
struct ArgLayer {
    TarnLayer head;
    uint32_t axis = 0;                        // C, W or all places
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(ArgLayer) == 68);

int shape(ArgLayer& l, const Dims& in, TarnTensor& out) {
    switch (l.axis) {
    case dim_c: return set_five(out, {in.n, 1, in.h, in.w, in.d});
    case dim_w: return set_five(out, {in.n, in.c, in.h, 1, in.d});
    case all_places: return set_five(out, {in.n, in.c, 1, 3, 1});
    default: return tarn_bad_argument;
    }
}
}

const TarnOpTypeDescriptor op_desc_argmax = op_type<ArgLayer, 0x341>(104, one_to_one<shape>);
const Operator op_argmax = {"ArgMax", &op_desc_argmax};

const TarnOpTypeDescriptor op_desc_argmin = op_type<ArgLayer, 0x35d>(108, one_to_one<shape>);
const Operator op_argmin = {"ArgMin", &op_desc_argmin};
}
