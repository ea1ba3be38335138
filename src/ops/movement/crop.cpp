// Crop: a window of a tensor, or of a camera's image that comes as two or three planes.
#include <algorithm>

#include "ops/camera/plane_set.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct CropLayer {
    TarnLayer head;
    int32_t left = 0, top = 0;                // negative ones count as 0
    int32_t height = 0, width = 0;            // at most the input's
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(CropLayer) == 80);

int shape(TarnNet* net, uint32_t offset) {
    const auto takes = [&](PlaneSet set) { return takes_planes(net, offset, set); };
    if (!takes(PlaneSet::semi_planar) && !takes(PlaneSet::planar_uv) && !takes(PlaneSet::planar_vu))
        return tarn_bad_argument;
    const CropLayer& l = *at<CropLayer>(net, offset);
    const Dims in = dims_of(input(net, offset));
    int64_t channels = 0;
    for (uint32_t i = 0; i < input_count(net, offset); ++i) channels += input(net, offset, i).dims[dim_c];
    return set_shape(output(net, offset), in.n, channels, std::min(in.h, int64_t{l.height}),
                     std::min(in.w, int64_t{l.width}));
}
}

const TarnOpTypeDescriptor op_desc_crop = op_type<CropLayer, 0x271>(69, with_tensors<{1, 3}, {1}, shape>);
const Operator op_crop = {"Crop", &op_desc_crop};
}
