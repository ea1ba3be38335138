#include "common/curve.h"

namespace {
// The first point that reaches v, seen along one axis (0: x, 1: y); its place between it and the one before gives
// the other axis.
float look_up(const float* curve, int axis, float v, float beyond) {
    const auto at = [&](int point, int which) { return curve[2 * point + which]; };
    int i = 0;
    while (i < curve_points && !(at(i, axis) >= v)) ++i;
    if (i == curve_points) return beyond;
    if (i == 0) return at(0, 1 - axis);
    const float u = (v - at(i - 1, axis)) / (at(i, axis) - at(i - 1, axis));
    return at(i, 1 - axis) * u + at(i - 1, 1 - axis) * (1 - u);
}
}

float QHDRP_InterpCurve(const float* curve, float x) { return look_up(curve, 0, x, curve[2 * curve_points - 1]); }
float QHDRP_InterpCurveInverse(const float* curve, float y) { return look_up(curve, 1, y, 1); }
