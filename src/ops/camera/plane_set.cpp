/*
 * Tells from the number of a layer's inputs and their layouts whether they fit a set of planes; a
 * single tensor passes with any layout.
 */
#include "ops/camera/plane_set.h"

#include "ops/frame/layer.h"

namespace ops {
bool takes_planes(TarnNet* net, uint32_t layer, PlaneSet set) {
    using enum TarnLayout;
    const uint32_t inputs = input_count(net, layer);
    const auto holds = [&](size_t i, TarnLayout plane) { return input(net, layer, i).layout == plane; };
    if (inputs == 1) return true;
    // The count is tested first in each case, so `holds` doesn't read an input that isn't there.
    switch (set) {
    case PlaneSet::one_tensor: break;
    case PlaneSet::semi_planar: return inputs == 2 && holds(0, y_plane) && (holds(1, uv_plane) || holds(1, vu_plane));
    case PlaneSet::planar_uv: return inputs == 3 && holds(0, y_plane) && holds(1, u_plane) && holds(2, v_plane);
    case PlaneSet::planar_vu: return inputs == 3 && holds(0, y_plane) && holds(1, v_plane) && holds(2, u_plane);
    }
    return false;
}
}
