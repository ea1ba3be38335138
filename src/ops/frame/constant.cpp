/*
 * Holds the numbers a layer brings along as bytes plus a type, and turns them from floats into the
 * type the layer computes in. A Constant starts as floats, and store_as replaces both its bytes
 * and its type. store_constants walks a layer's list in order and carries the latest weight scale
 * along, so weights have to come before their bias.
 */
#include "ops/frame/constant.h"

#include "common/check.h"
#include "ops/frame/layer.h"

namespace ops {
Constant::Constant(Role role, Floats values, Shape shape, TarnLayout layout)
    : role(role), shape(shape), layout(layout) {
    assign(values);
}

TensorView Constant::view() {
    return TensorView{bytes.data(), type, shape, {}, quantisation.scale, quantisation.zero_point}.dense();
}

void Constant::store_as(DataType stored, Quantisation by) {
    // The bytes are read as floats below, so a constant that already has another type can't be
    // converted again.
    require(type == DataType::f32, tarn_bad_argument);
    const auto each = [&]<class T>(T, auto&& convert) {
        // The result is built aside, because assign replaces the bytes that the loop is reading.
        std::vector<T> converted;
        converted.reserve(elements<float>().size());
        for (const float value : elements<float>()) converted.push_back(convert(value));
        assign<T>(converted);
    };
    const auto whole = [&]<class T>(T tag) {
        each(tag, [&](float value) { return by.whole<T>(value); });
        quantisation = by;
    };
    if (stored == DataType::f16) each(Half{}, [](float value) { return Half(value); });
    else if (stored == DataType::u8) whole(uint8_t{});
    else if (stored == DataType::i16) whole(uint16_t{});
    else if (stored == DataType::i32) whole(int32_t{});
}

void store_constants(TarnNet* net, uint32_t layer, std::vector<Constant>& constants) {
    if (constants.empty()) return;
    const TarnTensor& data = input_count(net, layer) ? input(net, layer) : output(net, layer);
    const bool whole = is_quantised(data.type);
    float weight_scale = input_count(net, layer) > 1 ? input(net, layer, 1).scale : 1;
    for (Constant& constant : constants)
        if (constant.role == Role::weights && whole) {
            if (constant.type == DataType::f32)           // else the description has chosen a narrower type
                constant.store_as(data.type, quantisation(range_of(constant.elements<float>()), data.type));
            if (!constant.bytes.empty()) weight_scale = constant.quantisation.scale;
        } else if (constant.role == Role::bias && whole) {
            // With an input scale of 0.5 and a weight scale of 0.02 the bias gets steps of 0.01,
            // like the products it is added to.
            constant.store_as(DataType::i32, {data.scale * weight_scale, 0});
        } else if (constant.role != Role::single && constant.role != Role::as_given) {
            constant.store_as(data.type, quantisation(data));
        }
}
}
