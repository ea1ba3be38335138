// Gman: the largest of several lines a · x + b. Each channel has its own.
//
// The two constants hold all a and all b, channel after channel. Of each there are lines / C, at least 1.
#include "ops/elements/elements.h"
#include "ops/elements/map_opencl.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct GmanLayer {
    TarnLayer head;
    int32_t lines = 0;                        // of all channels together
    uint32_t reserved[9] = {};
};
#pragma pack(pop)
static_assert(sizeof(GmanLayer) == 72);

void on_opencl(ClLayer& l) {
    map_on_opencl(l, "gman", [&](const ClPass& pass, const ClTensor& in, const ClTensor& out) {
        const int32_t lines = std::max(l.parameters<GmanLayer>().lines / in.c, 1);
        const ClTensor slopes = l.vector(0, lines * in.c), offsets = l.vector(1, lines * in.c);
        pass.bind(out, {in, out, slopes, offsets,
                        Int8{in.pitch, in.plane, out.pitch, out.plane, slopes.plane, offsets.plane, lines, in.c},
                        in.d});
    });
}

void describe_for_opencl(Finishing& f) {
    store_vector(f, 0, true);
    store_vector(f, 1, true);
}
}

const TarnOpTypeDescriptor op_desc_type53 = op_type<GmanLayer, 0x17c>(53, copy_four);
const ClRecord cl_kernel_gman = cl_record<ClMapState, 0x186>(on_opencl, describe_for_opencl);
const Operator op_gman = {"Gman", &op_desc_type53, {}, {&cl_kernel_gman}};

Tensor gman(NetBuilder& b, Tensor x, Floats slopes, Floats offsets) {
    require(slopes.size() % size_t(b.shape(x).c) == 0 && offsets.size() == slopes.size(), tarn_bad_argument);
    const LayerDescription layer = {{x}, {by_channel(Role::like_data, slopes), by_channel(Role::like_data, offsets)}};
    return b.add<GmanLayer>(op_gman, layer, [&](GmanLayer& l) { l.lines = int32_t(slopes.size()); });
}
}
