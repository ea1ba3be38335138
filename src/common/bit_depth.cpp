/*
 * Applies one BitConversion to each sample, with rows in parallel; it works in place because an
 * output depends on its own input alone.
 */
#include "common/bit_depth.h"

#include "common/parallel.h"

void convert_bits(In16 in, Out16 out, int in_bits, int out_bits) {
    const BitConversion convert(in_bits, out_bits);
    parallel_rows(in.rows, [&](int y) { std::transform(&in(y, 0), &in(y, 0) + in.cols, &out(y, 0), convert); });
}

void CovertRawToCertainBit(unsigned char* src, unsigned char* dst, int width, int height, int pitch, int in_bits,
                           int out_bits) {
    // Nothing is copied here, so a separate dst keeps its old content.
    if (in_bits == out_bits) return;
    // The pitch comes in bytes, while a view counts it in 16-bit samples.
    convert_bits({reinterpret_cast<const uint16_t*>(src), height, width, pitch / 2},
                 {reinterpret_cast<uint16_t*>(dst), height, width, pitch / 2}, in_bits, out_bits);
}
