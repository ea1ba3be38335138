/*
 * Maps a plane of luminance to 10-bit tones through one table. The extremes of the plane set the
 * range, so no tone can be written until all of it has been read; then each level between them
 * goes through the curves once, and the pixels just index the result.
 */
#include "burst/tone/tone_map_luma.h"

#include "common/fixed_point.h"
#include "common/parallel.h"
#include "common/tone_tables.h"

namespace {
constexpr int tone_bits = 10, most_tone = (1 << tone_bits) - 1;

// Below the knee, luminance is measured against its top; above it, more and more against the white point.
struct LumaRange {
    int64_t black, top, white, knee;

    LumaRange(int least, int most, const QHDRP_RunParams& run) {
        const int64_t cut = std::clamp(run.toneWhiteCut, INT16_MIN, INT16_MAX);   // so that no product overflows
        black = to_int(0.8 * std::min(least, 0)) + 4 * int64_t{run.toneBlackLift};
        top = std::max(most, 4095);
        white = top - cut * top / 100;
        // Keeps white - knee at 2048 or more, so the blend in place_of never divides by zero. With
        // a top of 4095 and a cut of 10, white is 3686 and knee 1638.
        knee = std::min(top / 2, white - 2048);
    }

    size_t place_of(int level) const {
        const int64_t light = most_tone * (level - black);
        const int64_t of_top = quotient(light, top - black), of_white = quotient(light, white - black);
        // This equals of_top at the knee and of_white at the white point, so there is no jump.
        // With that range and black 0, level 2662 lies halfway and gives about 702, between 665
        // and 739.
        const int64_t mixed = quotient(of_top * (white - level) + of_white * (level - knee), white - knee);
        return size_t(std::clamp<int64_t>(level < knee ? of_top : mixed, 0, most_tone));
    }
};
}

void QHDRP_ToneMapLuma(Out16 tones, InS16 luma, const QHDRP_RunParams* run) {
    // Without pixels the extremes would stay crossed, least above most.
    if (luma.size().empty()) return;
    int16_t least = INT16_MAX, most = INT16_MIN;
    for (int y = 0; y < luma.rows; ++y)
        for (const int16_t level : luma.row(y)) {
            least = std::min(least, level);
            most = std::max(most, level);
        }

    const QHDRP_RunParams settings = run ? *run : QHDRP_RunParams{};
    const LumaRange range(least, most, settings);
    const ToneLook look = {settings.toneGamma, settings.toneHighlight, settings.toneContrast};
    const std::vector<uint16_t> curves = adjustParamGetTable(look, tone_bits);
    std::vector<uint16_t> table;   // from the least level on
    for (int level = least; level <= most; ++level) table.push_back(curves[range.place_of(level)]);

    parallel_rows(luma.rows, [&](int y) {
        for (int x = 0; x < luma.cols; ++x) tones(y, x) = table[size_t(luma(y, x) - least)];
    });
}
