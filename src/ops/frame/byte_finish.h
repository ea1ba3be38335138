// What the builder's hooks of 8-bit layers share.
#pragma once
#include "ops/frame/act.h"
#include "ops/frame/target.h"

namespace ops {
// The scale of each input over the output's, for the first `most` of them.
std::vector<double> input_ratios(const Finishing& f, size_t most);

// The CPU fuses no activation into bytes: throws, unless the output's range does the same.
void require_implied_by_range(const Finishing& f, Act act);
}
