// What the descriptors of op types are made of. A model's numbers may be anything, so rules reckon in 64 bits.
//
//     int shape(UpsampleLayer& l, const Dims& in, TarnTensor& out) {
//         return set_shape(out, in.n, in.c, in.h * l.factor, in.w * l.factor);
//     }
//     const TarnOpTypeDescriptor op_desc_upsample = op_type<UpsampleLayer, 0x37>(19, one_to_one<shape>);
#pragma once
#include <initializer_list>
#include <new>

#include "ops/frame/layer.h"

namespace ops {
// Parameters are a whole layer, packed as in a model.
template <class Parameters, uint32_t id> void init_layer(TarnNet* net, void* record) {
    Parameters* const layer = new (record) Parameters;                // with the defaults that it declares
    tarn_layer_init(net, &layer->head);
    layer->head.type = named_by_id | id;
}
template <class Parameters, uint32_t id>
constexpr TarnOpTypeDescriptor op_type(uint32_t number, int (*shape)(TarnNet*, uint32_t),
                                       int (*check)(TarnNet*, uint32_t) = tarn_op_return_zero) {
    return {{RecordKind::op_type, id, sizeof(Parameters), init_layer<Parameters, id>, tarn_layer_release},
            number, check, shape};
}

// Refuses dimensions below 1, and those that don't fit. The fifth stays as it is.
int set_shape(TarnTensor& tensor, int64_t n, int64_t c, int64_t h, int64_t w);
// One input, one output of the same shape. The first leaves the fifth dimension as it is.
int copy_four(TarnNet* net, uint32_t layer);
int copy_five(TarnNet* net, uint32_t layer);
inline int tarn_op_return_one(TarnNet*, uint32_t) { return 1; }

struct Dims {
    int64_t n, c, h, w, d;

    int64_t& operator[](size_t dimension) { return *std::array{&n, &c, &h, &w, &d}[dimension]; }
    int64_t operator[](size_t dimension) const { return std::array{n, c, h, w, d}[dimension]; }
    bool is_volume() const { return d > 1; }
};
Dims dims_of(const TarnTensor& tensor);                       // a D below 1 counts as 1

// Layers number the axes of a volume N, C, D, H, W: these are their dimensions.
inline constexpr Dimension volume_axes[dimensions] = {dim_n, dim_c, dim_d, dim_h, dim_w};

// Both refuse extents below 1, and those that don't fit. The first leaves D as it is.
int set_four(TarnTensor& tensor, const Dims& dims);
int set_five(TarnTensor& tensor, const Dims& dims);

int64_t extent_product(std::initializer_list<int64_t> factors);       // where it overflows: too large for any extent

// How many tensors a layer may have on one side.
struct TensorCount {
    uint32_t least, most = least;
};
inline constexpr TensorCount one_or_more = {1, UINT32_MAX};
bool has_tensors(TarnNet* net, uint32_t layer, TensorCount inputs, TensorCount outputs);

// A descriptor's shape function: checks the counts of tensors, then calls rule(net, layer).
template <TensorCount inputs, TensorCount outputs, int (*rule)(TarnNet*, uint32_t)>
int with_tensors(TarnNet* net, uint32_t layer) {
    if (!layer) return tarn_ok;
    return has_tensors(net, layer, inputs, outputs) ? rule(net, layer) : tarn_bad_argument;
}

// The same for a rule that needs only its parameters, the first input's extents and the first output.
template <class Layer> int apply_rule(TarnNet* net, uint32_t layer, int (*rule)(Layer&, const Dims&, TarnTensor&)) {
    return rule(*at<Layer>(net, layer), dims_of(input(net, layer)), output(net, layer));
}
template <auto rule> int first_to_first(TarnNet* net, uint32_t layer) { return apply_rule(net, layer, rule); }
template <auto rule> constexpr auto one_to_one = with_tensors<{1}, {1}, first_to_first<rule>>;

// Rules that give the first output the first input's extents.
int first_four(TarnNet* net, uint32_t layer);
int first_five(TarnNet* net, uint32_t layer);

#pragma pack(push, 1)
// A layer of `size` bytes that begins with these fields. Nobody reads the rest.
template <class Fields, size_t size> struct PaddedLayer : Fields {
    uint8_t rest[size - sizeof(Fields)] = {};
};
struct NoParameters {
    TarnLayer head;
};
#pragma pack(pop)
template <size_t size> using BareLayer = PaddedLayer<NoParameters, size>;
}
