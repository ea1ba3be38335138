// Cast: floats become 32-bit integers. They are cut off, stay within the type, and take 0 for NaN.
#include "ops/elements/elements.h"
#include "ops/frame/copy.h"
#include "ops/frame/map.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
constexpr uint32_t to_int32 = 4;              // there is no other target

#pragma pack(push, 1)
struct CastLayer {
    TarnLayer head;
    uint32_t target = 0;
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(CastLayer) == 68);

int run(TarnNet* net, uint32_t, uint32_t layer) {
    const CastLayer& l = *at<CastLayer>(net, layer);
    // The lambda below writes 32-bit integers whatever the output's type says, so another type has
    // to be refused before it.
    if (l.target != to_int32 || output(net, layer).type != DataType::i32) return tarn_bad_argument;
    const Demands demands = map_demands(tarn_bad_argument, DataType::i32);
    return move_as<float>(net, layer, demands, [](const TensorView& in, const TensorView& out) {
        // The first type is the input's, the second the output's; both take 4 bytes an element.
        copy_as<float, int32_t>(in, out, [](float x) { return to_int(x); });
        return tarn_ok;
    });
}
}

const TarnOpTypeDescriptor op_desc_cast = op_type<CastLayer, 0x27c>(70, copy_five);
const TarnKernelRecord cpu_kernel_cast_f32_to_i32 = cpu_kernel<KernelState<9>, 0x41d>(run);
const Operator op_cast = {"Cast", &op_desc_cast, {&cpu_kernel_cast_f32_to_i32}};

Tensor cast(NetBuilder& b, Tensor x) {
    // The output's type has to be set here: with another one, run answers tarn_bad_argument.
    const LayerDescription layer = {.inputs = {x}, .format = {.type = DataType::i32}};
    // A new record's target is 0, which run refuses, so it has to be set for each cast.
    return b.add<CastLayer>(op_cast, layer, [](CastLayer& l) { l.target = to_int32; });
}
}
