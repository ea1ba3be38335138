// The constants of a layer that sums products: weights, then the bias and PReLU's slopes where it has them.
#pragma once
#include <bit>

#include "ops/frame/act.h"
#include "ops/frame/target.h"

namespace ops {
// Beside whole numbers they stay floats: the data's range needn't hold them.
inline Constant slopes_beside(DataType data, Floats slopes) {
    return by_channel(is_quantised(data) ? Role::single : Role::like_data, slopes);
}

// Data of 16 bits have weights of 8, so that products and the bias fit into a word.
inline std::vector<Constant> weighted_constants(DataType data, Constant weights, Floats bias, Act act, Floats slopes) {
    if (data == DataType::i16)
        weights.store_as(DataType::u8, quantisation(range_of(weights.elements<float>()), DataType::u8));
    std::vector<Constant> constants = {std::move(weights)};
    if (!bias.empty()) constants.push_back(by_channel(Role::bias, bias));
    if (act == Act::prelu && !slopes.empty()) constants.push_back(slopes_beside(data, slopes));
    return constants;
}

// Beside whole numbers, the word of a layer's pad value holds an element of the input in place of the real number.
template <class Layer> void store_border(Finishing& f, float value) {
    if (!is_quantised(f.in().type)) return;
    const Quantisation in = quantisation(f.in());
    const bool bytes = f.in().type == DataType::u8;
    const uint32_t element = bytes ? in.whole<uint8_t>(value) : in.whole<uint16_t>(value);
    f.parameters<Layer>().pad_value = std::bit_cast<float>(element);
}
}
