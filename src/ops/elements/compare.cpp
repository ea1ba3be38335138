// Compare: 1 where a relation holds between the input and a second one, or a constant; else 0.
//
// The codes: 0 =, 1 ≠, 2 <, 3 ≤, 4 >, 5 ≥. A constant has the input's shape, or one element.
#include "ops/elements/elements.h"
#include "ops/elements/map_opencl.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Packed, since its size is part of the stored model: a head of 32 bytes, 4 for the relation and
// 32 reserved make the 68 asserted below.
struct CompareLayer {
    TarnLayer head;
    uint32_t relation = 0;                    // Relation
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(CompareLayer) == 68);

// The layer has either two inputs, or one input and one constant. The constant's layout decides
// how it's read: as a full tensor if it is stored in planes, otherwise as a vector with a single
// element.
ClTensor second_operand(const ClLayer& l) {
    if (l.head.inputs.count == 2) return l.in(1);
    require(l.head.inputs.count == 1 && l.head.constants.count == 1, tarn_bad_argument);
    return tarn_cl_storage(constant(l.net, l.offset, 0)->layout) == ClStorage::planes ? l.stored_tensor(0)
                                                                                      : l.vector(0, 1);
}

void on_opencl(ClLayer& l) {
    const uint32_t relation = l.parameters<CompareLayer>().relation;
    // The number comes straight from the stored layer, so codes above 5 are refused before they
    // reach the kernel.
    require(Relation(relation) <= Relation::at_least, tarn_bad_argument);
    map_on_opencl(l, "compare", [&](const ClPass& pass, const ClTensor& in, const ClTensor& out) {
        const ClTensor other = second_operand(l);
        // Only a constant may stand for every element. A second input of one element doesn't count
        // as a scalar, and the next check refuses it unless x has that shape too.
        const bool is_scalar = l.head.inputs.count == 1 && other.shape() == Shape{};
        require(is_scalar || other.shape() == in.shape(), tarn_bad_argument);
        pass.bind(out, {in, out, other, 0.0f,
                        Int8{in.pitch, in.plane, out.pitch, out.plane, other.pitch, other.plane, is_scalar,
                             int32_t(relation)}});
    });
}

Tensor describe(NetBuilder& b, const LayerDescription& layer, Relation relation) {
    return b.add<CompareLayer>(op_compare, layer, [&](CompareLayer& l) { l.relation = uint32_t(relation); });
}
}

const TarnOpTypeDescriptor op_desc_compare =
    op_type<CompareLayer, 0x3f2>(128, with_tensors<one_or_more, {1}, first_five>);
const ClRecord cl_kernel_compare = cl_record<ClMapState, 0x40e>(on_opencl);
const Operator op_compare = {"Compare", &op_desc_compare, {}, {&cl_kernel_compare}};

Tensor compare(NetBuilder& b, Tensor x, Relation relation, Tensor other) { return describe(b, {{x, other}}, relation); }

Tensor compare(NetBuilder& b, Tensor x, Relation relation, Floats other) {
    // This test comes first, so one value is accepted whatever the shape of x. Any other count
    // must match x exactly: 12 values for 1×3×2×2.
    if (other.size() == 1) return describe(b, {{x}, {by_channel(Role::like_data, other)}}, relation);
    require(other.size() == b.shape(x).elements(), tarn_bad_argument);
    return describe(b, {{x}, {Constant(Role::like_data, other, b.shape(x), TarnLayout::nchw)}}, relation);
}
}
