/*
 * Turns a few points into a lookup table with a natural cubic spline. tone_curve_add_point keeps
 * the points sorted and apart, which spline_slopes relies on when it divides by their distances,
 * and tone_curve_build_table evaluates each interval from its two end points and their slopes.
 */
#include "dkr/tone/tone_curve.h"

#include <algorithm>
#include <cstdlib>

namespace {
// Slopes at the points of a natural cubic spline: without curvature at both ends.
std::vector<double> spline_slopes(const std::vector<CurvePoint>& points) {
    const size_t last = points.size() - 1;
    const auto width = [&](size_t k) { return double(points[k + 1].x - points[k].x); };
    const auto rise = [&](size_t k) { return (points[k + 1].y - points[k].y) / width(k); };
    // next: how much a slope depends on the one after it.
    std::vector<double> next(points.size()), slope(points.size());
    // No curvature at the start means 2 · slope[0] + slope[1] = 3 · rise(0). Solved for slope[0],
    // that gives these two values.
    next[0] = 0.5;
    slope[0] = 1.5 * rise(0);
    for (size_t k = 1; k <= last; ++k) {
        const double after = k < last ? width(k - 1) / (width(k - 1) + width(k)) : 0, before = 1 - after;
        const double right = 3 * (before * rise(k - 1) + (k < last ? after * rise(k) : 0));
        // next[k - 1] is at most 0.5 and before at most 1, so the pivot is at least 1.5 and can be
        // divided by.
        const double pivot = 2 - before * next[k - 1];
        next[k] = after / pivot;
        slope[k] = (right - before * slope[k - 1]) / pivot;
    }
    // Each slope needs the final value of the one after it, hence backwards.
    for (size_t k = last; k-- > 0;) slope[k] -= next[k] * slope[k + 1];
    return slope;
}
}

ToneCurve tone_curve_init(int largest) { return {{{0, 0}, {largest, largest}}, largest}; }

CurvePoint tone_curve_add_point(ToneCurve& curve, int x, int y) {
    const auto near = std::ranges::find_if(curve.points, [&](const CurvePoint& p) { return std::abs(p.x - x) <= 3; });
    if (near != curve.points.end()) return *near;
    const auto after = std::ranges::find_if(curve.points, [&](const CurvePoint& p) { return p.x > x; });
    return *curve.points.insert(after, {x, y});
}

std::vector<uint16_t> tone_curve_build_table(const ToneCurve& curve) {
    const std::vector<CurvePoint>& points = curve.points;
    const std::vector<double> slope = spline_slopes(points);
    std::vector<uint16_t> table(size_t(curve.largest) + 1);
    size_t k = 0;   // the interval
    for (int x = 0; x <= curve.largest; ++x) {
        // At and outside the end points their own heights hold, limited to 16 bits rather than to
        // largest.
        if (x <= points.front().x || x >= points.back().x) {
            table[size_t(x)] =
                uint16_t(std::clamp(x <= points.front().x ? points.front().y : points.back().y, 0, 65535));
            continue;
        }
        while (x > points[k + 1].x) ++k;
        const CurvePoint &from = points[k], &to = points[k + 1];
        const double h = to.x - from.x, t = (x - from.x) / h, s = 1 - t;
        double y = from.y * (3 * s * s - 2 * s * s * s) + to.y * (3 * t * t - 2 * t * t * t) +
                   slope[k] * h * (s * s - s * s * s) - slope[k + 1] * h * (t * t - t * t * t);
        // A straight line is exact: cutting off would lose levels.
        if (points.size() == 2) y = (to.y - from.y) / h * (x - from.x) + from.y;
        // A spline can swing past its points, so the result is cut to the range.
        table[size_t(x)] = uint16_t(std::clamp(int(y), 0, curve.largest));
    }
    return table;
}
