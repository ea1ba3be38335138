#include "ops/frame/activation.h"

#include <algorithm>

namespace ops {
int cpu_fused_activation_f32(float* data, const float* slopes, int channels, int, int, ptrdiff_t plane, Act kind) {
    if (!data || kind == Act::none || kind > Act::prelu || (kind == Act::prelu && !slopes)) return tarn_bad_argument;
    for (int c = 0; c < channels; ++c, data += plane)
        switch (kind) {
        case Act::relu:
            for (ptrdiff_t i = 0; i < plane; ++i) data[i] = std::max(data[i], 0.0f);
            break;
        case Act::relu6:
            for (ptrdiff_t i = 0; i < plane; ++i) data[i] = std::min(std::max(data[i], 0.0f), 6.0f);
            break;
        default:
            for (ptrdiff_t i = 0; i < plane; ++i) data[i] = data[i] <= 0 ? data[i] * slopes[c] : data[i];
        }
    return tarn_ok;
}

int activate(TarnNet* net, uint32_t layer, const Planes& out, uint32_t kind) {
    if (!kind) return tarn_ok;
    const float* const slope = Act(kind) == Act::prelu
                                   ? constant_data(net, layer, constant_count(net, layer) - 1, out.channels)
                                   : nullptr;
    for (int n = 0; n < out.items; ++n)
        if (const int status = cpu_fused_activation_f32(out.at(n, 0), slope, out.channels, out.rows, out.columns,
                                                        out.plane, Act(kind)))
            return status;
    return tarn_ok;
}
}
