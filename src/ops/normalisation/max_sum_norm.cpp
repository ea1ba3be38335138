// Max and sum norm: divides the channels at each place by their largest, drops the small ones, and divides by the sum.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct MaxSumNormLayer {
    TarnLayer head;
    uint32_t reserved = 0;
    float epsilon = 0;                        // is added to both divisors
    float threshold = 0;                      // of a value over the largest
    uint32_t reserved2[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(MaxSumNormLayer) == 76);
}

const TarnOpTypeDescriptor op_desc_channel_max_sum_norm = op_type<MaxSumNormLayer, 0x19b>(55, copy_four);
const Operator op_max_sum_norm = {"MaxSumNorm", &op_desc_channel_max_sum_norm};
}
