#include "ops/matrix/product.h"

#include <algorithm>
#include <bit>

#include "ops/convolution/convolve.h"
#include "ops/frame/vector.h"

namespace ops {
namespace {
// Each row of the right matrix is a channel, under a window of one sample.
Convolution<float> as_convolution(const Product& p) {
    Convolution<float> c = {};
    c.in_channels = p.depth, c.out_channels = p.rows;
    c.out_row = p.columns;
    c.rows = axis(1, 1, 1, 1, 1, 0), c.columns = axis(p.columns, p.columns, 1, 1, 1, 0);
    return c;
}
}

// The copy is cut to fit a cache, so a depth just below this one may fill it better. None does so better than a power
// of two.
size_t staging_bytes(const Product& p) {
    const int depth = int(std::min<uint32_t>(std::bit_ceil(uint32_t(p.depth)), INT32_MAX));
    return staging_bytes(as_convolution({p.rows, depth, p.columns}));
}

void multiply(const Product& p, const float* left, MatrixRows<const float> right, const float* bias,
              MatrixRows<float> result, void* staging) {
    Convolution<float> c = as_convolution(p);
    c.weights = left, c.bias = bias;
    c.in = right.first, c.in_plane = right.step;
    c.out = result.first, c.out_plane = result.step;
    convolve(c, staging);
}

// Four rows share each load of the column. A row has eight sums side by side, the same on every processor.
template <class T>
void dot_rows(int rows, int depth, const T* left, const float* column, const float* bias, float* result) {
    constexpr int at_once = 4, side_by_side = 8, vectors = side_by_side / lanes<float>;
    const int whole = depth / side_by_side * side_by_side;
    for (int first = 0; first < rows; first += at_once) {
        const T* row[at_once];
        for (int i = 0; i < at_once; ++i) row[i] = left + ptrdiff_t{std::min(first + i, rows - 1)} * depth;
        Vector<float> parts[at_once][vectors] = {};
        for (int k = 0; k < whole; k += side_by_side)
            _Pragma("GCC unroll 2") for (int v = 0; v < vectors; ++v) {
                const int place = k + v * lanes<float>;
                const Vector<float> x = load(column + place);
                _Pragma("GCC unroll 4") for (int i = 0; i < at_once; ++i)
                    parts[i][v] = fused_add(load_floats(row[i] + place), x, parts[i][v]);
            }
        float sums[at_once][side_by_side];
        std::memcpy(sums, parts, sizeof sums);
        for (int i = 0; i < std::min(at_once, rows - first); ++i) {
            float sum = bias ? bias[first + i] : 0;
            for (const float part : sums[i]) sum += part;
            for (int k = whole; k < depth; ++k) sum = __builtin_fmaf(float(row[i][k]), column[k], sum);
            result[first + i] = sum;
        }
    }
}

template void dot_rows(int, int, const float*, const float*, const float*, float*);
template void dot_rows(int, int, const Half*, const float*, const float*, float*);
}
