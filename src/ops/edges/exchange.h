// What the layers that export a tensor and that convert one back have in common.
#pragma once
#include "ops/edges/edges.h"

namespace ops {
constexpr uint32_t layout_export_op_type = 66, layout_convert_op_type = 67;

#pragma pack(push, 1)
struct ExchangeLayer {
    TarnLayer head;
    uint32_t factor = 1;
    uint32_t mode = 0;
    uint8_t margin[4] = {};           // top, bottom, left, right, of Exchange::margins
    uint32_t reserved[6] = {};

    Exchange form() const {
        if (mode == 1 || mode == 5) return Exchange::fixed_point;
        return mode == 9 || mode == 10 ? Exchange::as_it_is : Exchange(mode);
    }
};
#pragma pack(pop)
static_assert(sizeof(ExchangeLayer) == 68);

// The input's, with the margins added (1) or taken off (−1).
int exchange_shape(TarnNet* net, uint32_t layer, int margins);

// A run: checks the layer, and hands the body its tensors, which have one shape. The form is one that has a kernel.
using ExchangeBody = int (*)(Exchange form, float factor, const TarnTensor& x, TarnTensor& y);
template <ExchangeBody body> int run_exchange(TarnNet* net, uint32_t, uint32_t layer) {
    using enum Exchange;
    const ExchangeLayer& l = *at<ExchangeLayer>(net, layer);
    const Exchange form = l.form();
    const bool has_kernel = form == fixed_point || form == channels_last || form == dense || form == as_it_is;
    if (!has_kernel || shape_of(input(net, layer)) != shape_of(output(net, layer))) return tarn_bad_argument;
    return body(form, float(l.factor), input(net, layer), output(net, layer));
}

// Fixed point has its rows rounded up, or else its channels.
inline bool is_fixed_point_form(const TarnTensor& t) { return t.align[0] != 1 || (t.align[1] == 1 && t.align[2] != 1); }
inline bool is_exchanged(DataType type) { return type == DataType::f32 || is_quantised(type); }
bool has_same_alignments(const TarnTensor& a, const TarnTensor& b);

// Between tensors that lie alike. An output without memory of its own takes the input's.
int hand_over(const TarnTensor& in, TarnTensor& out);

Tensor describe_exchange(NetBuilder& b, const Operator& op, Tensor x, const ExchangeOptions& options,
                         const Format& format);
}
