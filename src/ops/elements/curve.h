// Layers that map floats and halves by a formula, and bytes by a table that the model stores.
#pragma once
#include <algorithm>

#include "ops/frame/byte_map.h"
#include "ops/frame/map.h"
#include "ops/frame/target.h"

namespace ops {
#pragma pack(push, 1)
struct CurveLayer {
    TarnLayer head;
    uint8_t table[byte_values] = {};          // 8-bit data: the output for each input
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(CurveLayer) == 320);

template <class Formula> int run_curve(TarnNet* net, uint32_t layer, TarnStatus other_type, Formula formula) {
    const auto body = [&]<class T>(const ViewOf<T>& in, const ViewOf<T>& out) {
        if constexpr (is_byte<T>) look_up(in, out, at<CurveLayer>(net, layer)->table);
        else map_elements(out, formula, in);
        return tarn_ok;
    };
    return run_as<float, Half, uint8_t>(net, layer, map_demands(other_type), body);
}

template <double (*curve)(double)> void write_table(Finishing& f) {
    if (f.in().type != DataType::u8) return;
    std::ranges::copy(table_of(quantisation(f.in()), quantisation(f.out()), curve), f.parameters<CurveLayer>().table);
}
}
