// Products of matrices on the CPU, summed in single precision.
//
//     const Product p = {.rows = 64, .depth = 256, .columns = 100};
//     multiply(p, left, {right, 100}, bias, {result, 100}, staging);       // staging_bytes(p) of it
#pragma once
#include "ops/frame/half.h"

namespace ops {
// rows x depth, times depth x columns.
struct Product {
    int rows, depth, columns;
};

template <class T> struct MatrixRows {
    T* first;
    ptrdiff_t step;
};

// Enough also for every smaller product.
size_t staging_bytes(const Product& p);
// The left matrix has no gaps. The bias has a value for each row; null: zeros.
void multiply(const Product& p, const float* left, MatrixRows<const float> right, const float* bias,
              MatrixRows<float> result, void* staging);

// The same for a single column, and much faster at that. The left matrix holds floats or halves.
template <class T>
void dot_rows(int rows, int depth, const T* left, const float* column, const float* bias, float* result);
}
