/*
 * Settles the shape of an exchange layer's output, passes data between tensors that lie alike, and
 * adds such a layer to a net. Both directions share it: the sign of margins tells whether the
 * output grows or shrinks.
 */
#include "ops/edges/exchange.h"

#include <cstring>

#include "ops/frame/shape_rules.h"

namespace ops {
int exchange_shape(TarnNet* net, uint32_t offset, int margins) {
    if (!offset) return tarn_ok;
    if (!input_count(net, offset) || !output_count(net, offset)) return tarn_bad_argument;
    const ExchangeLayer& l = *at<ExchangeLayer>(net, offset);
    TarnTensor& out = output(net, offset);
    // The dimensions are copied first and then adjusted in place. Margins of 2 above and 2 below
    // make 224 rows 228 with margins = 1, and 228 rows 224 with −1.
    std::memcpy(out.dims, input(net, offset).dims, sizeof out.dims);
    if (l.form() != Exchange::margins) return tarn_ok;
    const Shape in = shape_of(out);
    return set_shape(out, in.n, in.c, int64_t{in.h} + margins * (l.margin[0] + l.margin[1]),
                     int64_t{in.w} + margins * (l.margin[2] + l.margin[3]));
}

bool has_same_alignments(const TarnTensor& a, const TarnTensor& b) {
    return std::memcmp(a.align, b.align, sizeof a.align) == 0;
}

int hand_over(const TarnTensor& in, TarnTensor& out) {
    if (!in.host) return tarn_no_data;
    if (!out.slot) out.host = in.host;
    if (!out.host) return tarn_no_data;
    // Needed when the output has a slot of its own. memmove, since the two blocks may overlap.
    if (out.host != in.host && !is_outline(out.host)) std::memmove(out.host, in.host, storage_bytes(in));
    return tarn_ok;
}

Tensor describe_exchange(NetBuilder& b, const Operator& op, Tensor x, const ExchangeOptions& o, const Format& format) {
    return b.add<ExchangeLayer>(op, {.inputs = {x}, .format = format, .passes_range = true}, [&](ExchangeLayer& l) {
        l.factor = o.factor;
        l.mode = uint32_t(o.mode);
    });
}
}
