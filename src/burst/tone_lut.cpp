/*
 * Fills a table that takes 10-bit sample levels to 8-bit display brightness. The heights of a
 * fixed curve are paired with their positions in one array, x before y, and each level, scaled and
 * limited to 0 … 1, is interpolated between them.
 */
#include "burst/tone_lut.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "common/curve.h"
#include "common/fixed_point.h"

namespace {
constexpr float QHDRP_ToneCurve[curve_points] = {   // evenly spaced from 0 to 1
    0, 0.073425f, 0.141052f, 0.199585f, 0.250366f, 0.295044f, 0.334839f, 0.371094f,
    0.404724f, 0.436157f, 0.465454f, 0.492798f, 0.518372f, 0.542358f, 0.564819f, 0.585999f,
    0.606018f, 0.625f, 0.643127f, 0.660461f, 0.677002f, 0.692749f, 0.707825f, 0.722168f,
    0.735779f, 0.74884f, 0.76123f, 0.77301f, 0.784302f, 0.793274f, 0.801331f, 0.80835f,
    0.814636f, 0.82074f, 0.826782f, 0.832764f, 0.838684f, 0.844543f, 0.850342f, 0.856079f,
    0.861755f, 0.867371f, 0.872986f, 0.878601f, 0.884155f, 0.889709f, 0.895203f, 0.900757f,
    0.906311f, 0.911865f, 0.917419f, 0.922974f, 0.928589f, 0.934204f, 0.93988f, 0.945618f,
    0.951294f, 0.957031f, 0.96283f, 0.968567f, 0.974365f, 0.980164f, 0.985962f, 0.99176f};
}

void QHDRP_BuildToneLut(uint8_t* lut, int black, float scale) {
    std::array<float, 2 * curve_points> curve;
    for (int i = 0; i < curve_points; ++i) {
        curve[size_t(2 * i)] = float(std::round(i * 1e6 / (curve_points - 1)) / 1e6);   // six decimals
        curve[size_t(2 * i + 1)] = QHDRP_ToneCurve[i];
    }
    for (int level = 0; level < tone_lut_size; ++level) {
        // The black level must lie below 1023, or the range to divide by is empty. With black 64
        // and scale 4, level 304 is the first to reach 1; from there on the table holds 253, as
        // the curve ends at 0.99176.
        const float light = 1 / float(tone_lut_size - 1 - black) * float(level - black) * scale;
        lut[level] = to_int<uint8_t>(QHDRP_InterpCurve(curve.data(), std::clamp(light, 0.0f, 1.0f)) * 255 + 0.5f);
    }
}
