/*
 * Turns the settings into look-up tables, so that the work on a tile needs no logarithms or
 * exponentials. The constructor checks the settings, then fills the gains by detail. Next it
 * builds temporary level tables from a tone curve; the boost and the shadow weights are read off
 * these, so they have to come first. The luma parts of the four sites follow from their own levels
 * and gains.
 */
#include "isp/sharp_tables.h"

#include <cmath>

#include "common/curve.h"
#include "common/fixed_point.h"

namespace {
constexpr auto sharp_tone_curve = [] {
    constexpr uint8_t y[curve_points] = {
        0,   12,  25,  40,  55,  69,  81,  91,  101, 110, 119, 127, 134, 141, 148, 154,
        160, 165, 170, 174, 179, 182, 186, 190, 193, 196, 199, 202, 205, 207, 210, 212,
        214, 216, 218, 220, 222, 224, 226, 227, 229, 231, 232, 234, 235, 237, 238, 239,
        241, 242, 243, 244, 245, 246, 247, 248, 249, 250, 250, 251, 252, 253, 253, 254};
    std::array<float, 2 * curve_points> curve{};
    for (size_t i = 0; i < curve_points; ++i) {
        curve[2 * i] = float(i) / 63;
        curve[2 * i + 1] = float(y[i]) / 255;
    }
    return curve;
}();
float tone(float x) { return QHDRP_InterpCurve(sharp_tone_curve.data(), x); }

constexpr int longest_rise = 766, longest_shadow = 126;   // levels

// Strength as a gain: five times as steep from 70 on.
int gain_of(int strength) { return strength < 70 ? strength : 5 * strength - 280; }

// The last step ends at 4096, so a 12-bit level always finds one; a higher level would not. 405
// still gets 12, 406 gets 10.
uint8_t weight_at(int level) {
    constexpr struct { int below; uint8_t weight; } steps[] = {
        {406, 12}, {481, 10}, {594, 8}, {706, 6}, {1044, 4}, {1456, 2}, {4096, 1}};
    return std::ranges::find_if(steps, [&](const auto& step) { return level < step.below; })->weight;
}
}

// Each level goes through the tone curve, is lifted there by a logarithm, and comes back through
// the inverse curve. Levels outside lo … hi keep their value. hi must be above lo, as their
// difference is a divisor.
LevelTables build_level_tables(int lo, int hi, float curve_gain, float scale) {
    LevelTables tables;
    const float range = float(hi - lo);
    for (int i = 0; i < 4096; ++i) tables.level_map[i] = uint16_t(i);
    // At a gain of 1 the logarithm below would divide by 0; the map then stays as it is.
    if (std::abs(curve_gain - 1) >= 1e-6f) {
        for (int i = std::max(lo, 1); i <= hi; ++i) {
            const float u = std::min(float(i - lo) / range, 1.0f);
            const float v = std::clamp(std::log(1 + (curve_gain - 1) * tone(u)) / std::log(curve_gain), 0.0f, 1.0f);
            const float w = std::clamp(QHDRP_InterpCurveInverse(sharp_tone_curve.data(), v) / scale, 0.0f, 1.0f);
            tables.level_map[i] = uint16_t(float(lo) + range * w + 0.5f);
        }
        tables.level_map[0] = tables.level_map[1];
    }
    for (int i = 0; i < 4096; ++i) {
        const float y = i < lo ? 0 : tone(std::min(float(tables.level_map[i] - lo) / range * scale, 1.0f));
        // Flat up to a tone of 0.5, then rising to 1.5 at 0.7: a tone of 0.6 gives 1.25, stored as
        // 1280.
        const float gain = y < 0.5f ? 1 : y < 0.7f ? (y - 0.5f) / (0.7f - 0.5f) * 0.5f + 1 : 1.5f;
        tables.level_gain[i] = uint16_t(gain * 1024 + 0.5f);
    }
    return tables;
}

// Rises towards the peak, falls towards the base over the last 33 entries before `length`, and
// stays there. With a length of 92, entries 0 … 58 rise, 59 … 91 fall, and the rest repeat entry
// 91, which is already filled by then.
void build_detail_gain_table(uint8_t (&table)[128], float sigma, int peak, int base, int length) {
    const int n = std::max(length, 1);
    for (int i = 0; i < 128; ++i) {
        if (i >= n) {
            table[i] = table[n - 1];
        } else if (i <= n - 34) {
            table[i] = to_int<uint8_t>((1 - std::exp(-i * i / (2 * double(sigma) * double(sigma)))) * peak + 0.5);
        } else {
            const int k = n + 10 - i;
            const double above_base = 1 - std::exp(-k * k / 800.0) - 0.113;
            table[i] = to_int<uint8_t>(above_base * (peak - base) + base + 0.5);
        }
    }
}

void build_shadow_table(const LevelTables& levels, uint16_t (&weight)[4096], int lo, int hi, int strength) {
    const int a = std::max(strength, 1);
    float threshold = a > 79 ? (float(a - 80) * 0.6f + 20) / 255 : 20 / 255.0f;
    const float most = a > 79 ? 1 : float(a) * 0.01f + 0.2f;
    const auto shown = [&](int level) { return tone(float(levels.level_map[level] - lo) / float(hi - lo)); };
    int end = lo;
    while (end < hi && shown(end) <= threshold) ++end;
    // A cut run takes the tone at the cut as its threshold, so the weights still fade to 0 there
    // instead of breaking off.
    if (end > lo + longest_shadow) {
        end = lo + longest_shadow;
        threshold = shown(end);
    }
    std::ranges::fill(weight, uint16_t(0));
    for (int i = lo; i < end; ++i) weight[i] = to_int<uint16_t>(most * (1 - shown(i) / threshold) * 1024 + 0.5f);
}

SharpTables::SharpTables(const SharpSettings& s, int pattern, const LumaWeights& weights) {
    const int green = pattern == QBP_RGGB || pattern == QBP_BGGR ? 1 : 0;
    require(s.white_level[green] <= 4095 && s.black_level[green] < s.white_level[green], bad_argument);
    require(s.gain_length >= 0 && s.gain_length <= 128, bad_argument);
    const int lo = int(s.black_level[green]), hi = int(s.white_level[green]);

    // With a length of 0 the peak equals the base, which makes the whole table flat.
    const int base_gain = gain_of(s.strength_base), peak = s.gain_length ? gain_of(s.strength) : base_gain;
    build_detail_gain_table(gain_centre, 5, peak, base_gain, s.gain_length);
    // The wider sigma holds weak details back near the border: with a peak of 40, detail 10 gets 5
    // here and 35 in the centre.
    build_detail_gain_table(gain_border, 20, peak, base_gain, s.gain_length);

    const float curve_level = float(s.curve_level * 1.2 / 100);
    const double curve_gain = std::max(1.0, 1 + (double(curve_level) - 1) * s.curve_weight / 70);
    const LevelTables levels = build_level_tables(lo, hi, float(curve_gain));
    const auto first = [&](int from, int gain) {
        while (from <= hi && levels.level_gain[from] < gain) ++from;
        return from;
    };
    // The boost begins at the first level whose gain exceeds 1024 and is full after 766 levels at
    // the latest.
    const int start = first(lo, 1025), end = std::min(first(start, 1536), start + longest_rise);
    for (int i = 0; i < 4096; ++i) {
        const int gain = i < start ? 1024 : i < end ? levels.level_gain[i] : 1536;
        boost[i] = uint8_t(((gain * 96) >> 10) - 96);
        detail_weight[i] = weight_at(i);
    }

    if (s.shadow_strength > 0) build_shadow_table(levels, shadow_weight, lo, hi, s.shadow_strength);
    else std::ranges::fill(shadow_weight, uint16_t(0));

    green_black = lo;
    for (int site = 0; site < 4; ++site) {
        const float gain = s.channel_gain[site], white = float(s.white_level[site]) - float(s.black_level[site]);
        black[site] = int32_t(s.black_level[site]);
        // Luma is made from samples times their gain, so the way back divides by it: a gain of 2
        // gives 256, one half in Q9. The limit shrinks likewise, to 75.
        grey_gain[site] = to_int(512 / gain + 0.5f);
        limit[site] = to_int(150 / gain + 0.5f);
        const int colour = colour_of(channel_at(pattern, site));
        const uint32_t weight = colour == 0 ? weights.r : colour == 1 ? weights.g : weights.b;
        // Q9 weight times Q9 level. The default weights of a cell add up to 512, so four parts of
        // at most 4095 each still fit 32 bits when summed.
        for (int v = 0; v < 4096; ++v)
            luma[site][v] = weight * to_int<uint32_t>(std::min(gain * float(v - black[site]), white) * 512 + 0.5f);
    }
}
