#include "common/tone_tables.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace {
// x^(1/g), but with a finite slope at black: up to the knee, a curve that starts with a slope of 32 when it brightens,
// and a straight line when it darkens. x is 0 … 1.
double mid_tones(double g, double x) {
    if (g > 1.00001) {
        const double knee = 2 * std::exp2(5 / (1 / g - 1));
        if (x > knee) return std::pow(x, 1 / g);
        const double end = std::pow(knee, 1 / g), slope = std::pow(knee, 1 / g - 1) / g;
        const double u = x / knee, v = 1 - u;
        return ((3 - 2 * u) * end - knee * slope * v) * u * u + 32 * knee * u * v * v;
    }
    if (g < 0.99999) {
        const double knee = 2 * std::exp2(5 / (g - 1)), end = std::pow(knee, g);
        return x <= end ? x * knee / end : std::pow(x, 1 / g);
    }
    return x;
}

// A power curve with a straight start.
double power(double p, double x) { return x <= 0.018 ? std::pow(0.018, p) / 0.018 * x : std::pow(x, p); }
}

std::vector<uint16_t> adjustParamGetTable(const ToneLook& look, int bits) {
    const auto factor = [](double more) { return more >= 0 ? 1 + more : 1 / (1 - more); };
    const double g = std::clamp(factor(look.mid / 100.0), 0.5, 2.0), p = factor(0.014 * look.brightness);
    const double contrast = look.contrast * 0.005;
    const int levels = 1 << bits, most = levels - 1, quarter = levels / 4;

    std::vector<uint16_t> table(static_cast<size_t>(levels));
    for (int i = 0; i < levels; ++i) {
        int level = int(mid_tones(g, double(i) / most) * most + 0.5);
        // The power curve upside down, from white.
        level = most - int(power(p, double(most - level) / levels) * most + 0.5);
        const double bend =
            std::trunc(contrast * (quarter - std::abs(level - (level < levels / 2 ? quarter : 3 * quarter))));
        table[size_t(i)] = uint16_t(std::clamp<double>(level < levels / 2 ? level - bend : level + bend, 0, most));
    }
    return table;
}
