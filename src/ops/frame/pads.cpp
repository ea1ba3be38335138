/*
 * Adds pads to the extents of a shape, one axis at a time, and throws rather than let an extent
 * wrap.
 */
#include "ops/frame/pads.h"

#include "common/check.h"

namespace ops {
namespace {
// The pads come as 64 bits, so that a sum above INT32_MAX is seen before it is narrowed.
void widen(int32_t& extent, int64_t before, int64_t after) {
    require(before >= 0 && after >= 0, tarn_bad_argument);
    require(extent + before + after <= INT32_MAX, tarn_no_room);
    extent = int32_t(extent + before + after);
}
}

Shape with_pads(Shape shape, const Pads& pads) {
    widen(shape.h, pads.top, pads.bottom);
    widen(shape.w, pads.left, pads.right);
    return shape;
}

Shape with_pads(Shape shape, const VolumePads& pads) {
    widen(shape.d, pads.front, pads.back);
    return with_pads(shape, pads.plane);
}
}
