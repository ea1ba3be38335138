// A smooth curve through a few points, as a table.
//
//     ToneCurve curve = tone_curve_init(1023);               // from (0, 0) to (1023, 1023), straight
//     tone_curve_add_point(curve, 128, 200);
//     const std::vector<uint16_t> table = tone_curve_build_table(curve);      // for inputs 0 … 1023
#pragma once
#include <cstdint>
#include <vector>

#include "common/curve.h"

struct ToneCurve {
    std::vector<CurvePoint> points;   // by x
    int largest;                      // input, and output between the points
};

ToneCurve tone_curve_init(int largest);
// Does nothing when another point is as close as 3 in x. Returns the point that stands for x then.
CurvePoint tone_curve_add_point(ToneCurve& curve, int x, int y);
std::vector<uint16_t> tone_curve_build_table(const ToneCurve& curve);
