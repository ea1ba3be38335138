#include "common/bit_depth.h"

#include <algorithm>

#include "common/parallel.h"

void convert_bits(In16 in, Out16 out, int in_bits, int out_bits) {
    const uint32_t factor = 1u << (out_bits - in_bits + 10);   // Q10
    const uint32_t most = (1u << out_bits) - 1;
    parallel_rows(in.rows, [&](int y) {
        const uint16_t* const from = &in(y, 0);
        uint16_t* const to = &out(y, 0);
        for (int x = 0; x < in.cols; ++x) to[x] = uint16_t(std::min((512 + factor * from[x]) >> 10, most));
    });
}

void CovertRawToCertainBit(unsigned char* src, unsigned char* dst, int width, int height, int pitch, int in_bits, int out_bits) {
    if (in_bits == out_bits) return;
    convert_bits({reinterpret_cast<const uint16_t*>(src), height, width, pitch / 2},
                 {reinterpret_cast<uint16_t*>(dst), height, width, pitch / 2}, in_bits, out_bits);
}
