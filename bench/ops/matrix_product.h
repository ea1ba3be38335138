// A good matrix product: the measure for everything else that multiplies and adds.
#pragma once
#include <vector>

#include "ops/frame/vector.h"

namespace ops {
// Both operands packed as the loop reads them: 64 × 6400 results of 576 products each.
struct MatrixProduct {
    // A panel is 96 / 4 = 24 floats wide, which is six vectors of 4 lanes or three of 8. rows must
    // be a multiple of panel_rows, as the loop has no remainder for them.
    static constexpr int rows = 64, columns = 6400, depth = 576, panel_rows = 4, panel = 96 / int(sizeof(float));

    std::vector<float> a = std::vector<float>(size_t{rows} * depth, 0.5f),
                       b = std::vector<float>(size_t{depth} * (columns + panel), 0.25f),
                       c = std::vector<float>(size_t{rows} * columns);

    void operator()() {
        constexpr int vectors = panel / lanes<float>;
        // 6400 isn't a multiple of 24: 266 panels cover 6384 columns, and the last 16 of c stay
        // untouched.
        for (int x = 0; x + panel <= columns; x += panel)
            for (int y = 0; y < rows; y += panel_rows) {
                Vector<float> sum[panel_rows][vectors] = {};
                // For each step of depth, a strip of a holds 4 floats and a panel of b holds 24,
                // so they begin at y * depth and x * depth.
                const float *w = &a[size_t(y) * depth], *s = &b[size_t(x) * depth];
                for (int k = 0; k < depth; ++k, w += panel_rows, s += panel) {
                    Vector<float> sample[vectors];
                    _Pragma("GCC unroll 32") for (int v = 0; v < vectors; ++v) sample[v] = load(s + v * lanes<float>);
                    _Pragma("GCC unroll 32") for (int i = 0; i < panel_rows; ++i) {
                        const Vector<float> weight = splat(w[i]);
                        _Pragma("GCC unroll 32") for (int v = 0; v < vectors; ++v)
                            sum[i][v] = fused_add(weight, sample[v], sum[i][v]);
                    }
                }
                _Pragma("GCC unroll 32") for (int i = 0; i < panel_rows; ++i)
                    _Pragma("GCC unroll 32") for (int v = 0; v < vectors; ++v)
                        store(sum[i][v], &c[size_t(y + i) * columns + size_t(x + v * lanes<float>)]);
            }
    }
    // Leaves out the columns beyond the last whole panel: 64 * 6384 * 576 = 235,339,776.
    double products() const { return double(rows) * (columns / panel * panel) * depth; }
};
}
