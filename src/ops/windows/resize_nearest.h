// Where a nearest-neighbour resize takes its samples, on every back end.
#pragma once
#include "engine/net_block.h"

namespace ops {
// Input samples from one output to the next. They follow from the layer's shapes, not from its stored ratios.
struct NearestSteps {
    float down, across;
};
NearestSteps nearest_steps(TarnNet* net, uint32_t layer);
}
