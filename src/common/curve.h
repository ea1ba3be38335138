// Curves given by points, and the tables made from them.
//
//     constexpr auto table = table_through<1024>({{0, 0}, {32, 1824}, {1023, 16324}});      // straight between
//     float y = QHDRP_InterpCurve(points, 0.25f);
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <initializer_list>

struct CurvePoint { int x, y; };

// Points in ascending order, from 0 to the last entry. Between them, halves round up.
template <size_t size, class T = uint16_t>
constexpr std::array<T, size> table_through(std::initializer_list<CurvePoint> points) {
    std::array<T, size> table{};
    const CurvePoint* from = points.begin();
    for (const CurvePoint* to = from; to != points.end(); from = to++) {
        const int wide = to->x - from->x;
        for (int x = from->x; x <= to->x; ++x) {
            const int y = wide ? (2 * (from->y * (to->x - x) + to->y * (x - from->x)) + wide) / (2 * wide) : to->y;
            table[size_t(x)] = T(y);
        }
    }
    return table;
}

// 64 points x0, y0, x1, y1, … x63, y63, neither x nor y ever falling.
constexpr int curve_points = 64;
float QHDRP_InterpCurve(const float* curve, float x);          // beyond the last x: the last y
float QHDRP_InterpCurveInverse(const float* curve, float y);   // beyond the last y: 1
