// Describes the operators that weigh each element against others along an axis.
#pragma once
#include "ops/net_builder.h"

namespace ops {
Tensor softmax(NetBuilder& b, Tensor x, Dimension axis = dim_c);
}
