// The ways in which a layer may be handed a camera's image: in one tensor, or in one for each plane.
#pragma once
#include "engine/net_block.h"

namespace ops {
enum class PlaneSet {
    one_tensor,           // and nothing else
    semi_planar,          // or luma, then both chromas interleaved in either order
    planar_uv,            // or luma, U, V
    planar_vu,            // or luma, V, U
};

// Whether the layer's inputs are one tensor of any layout, or the planes of this set.
bool takes_planes(TarnNet* net, uint32_t layer, PlaneSet set);
}
