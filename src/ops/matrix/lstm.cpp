// LSTM: a recurrent layer. Each row of the input is one step in time, and gives one row of the output.
//
// The constants are the weights of the input, those of the last output, and the biases.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct LstmLayer {
    TarnLayer head;
    uint32_t reserved = 0;
    int32_t units = 0;
    uint32_t reserved2[9] = {};
};
#pragma pack(pop)
static_assert(sizeof(LstmLayer) == 76);

int shape(LstmLayer& l, const Dims& in, TarnTensor& out) { return set_shape(out, in.n, in.c, in.h, l.units); }
}

const TarnOpTypeDescriptor op_desc_type82 = op_type<LstmLayer, 0x29f>(82, one_to_one<shape>);
const Operator op_lstm = {"LSTM", &op_desc_type82};
}
