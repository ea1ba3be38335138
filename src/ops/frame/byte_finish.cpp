/*
 * Derives scale ratios for 8-bit layers, and tests whether an output's range already clips as its
 * activation would.
 */
#include "ops/frame/byte_finish.h"

#include "common/check.h"

namespace ops {
std::vector<double> input_ratios(const Finishing& f, size_t most) {
    std::vector<double> ratios(std::min<size_t>(input_count(f.net, f.layer), most));
    for (size_t i = 0; i < ratios.size(); ++i) ratios[i] = double(f.in(i).scale) / f.out().scale;
    return ratios;
}

void require_implied_by_range(const Finishing& f, Act act) {
    if (act == Act::none || f.backend != Backend::cpu) return;
    const Quantisation out = quantisation(f.out());
    // With zero point 0 no byte is negative; at scale 6 / 255, byte 255 stands for 6.
    const bool ends_at_six = out.whole<uint8_t>(6) == UINT8_MAX;
    require(out.zero_point == 0 && (act == Act::relu || (act == Act::relu6 && ends_at_six)), tarn_unsupported);
}
}
