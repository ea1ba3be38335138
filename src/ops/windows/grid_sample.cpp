// Grid sample: reads the input at the places that a grid names, as x, y (, z) in −1 … 1.
//
// The grid is the second input, or else the constant. Its last axis holds the coordinates, those between the first and
// the last are the output's.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct GridSampleLayer {
    TarnLayer head;
    uint32_t sampling = 0;                    // 0 linear, 1 nearest
    uint32_t outside = 0;                     // 0 zeros, 1 the border's sample, 2 a reflection
    uint32_t align_corners = 0;               // ±1 are the centres of the outer samples, not their outer edges
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(GridSampleLayer) == 76);

int shape(TarnNet* net, uint32_t offset) {
    const TarnTensor* const places = input_count(net, offset) == 2 ? &input(net, offset, 1) : constant(net, offset, 0);
    if (!places) return tarn_bad_argument;
    const Dims in = dims_of(input(net, offset)), grid = dims_of(*places);
    if (grid.w == 2) return set_shape(output(net, offset), in.n, in.c, grid.c, grid.h);
    if (grid.w == 3) return set_five(output(net, offset), {in.n, in.c, grid.d, grid.h, grid.c});
    return tarn_bad_argument;
}
}

const TarnOpTypeDescriptor op_desc_gridsample = op_type<GridSampleLayer, 0x35b>(107, with_tensors<{1, 2}, {1}, shape>);
const Operator op_grid_sample = {"GridSample", &op_desc_gridsample};
}
