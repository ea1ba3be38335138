// Runs of a net of one input at a shape of the test's choice, and how near their results have to be.
#pragma once
#include <cmath>

#include "../open_net.h"

inline std::vector<float> run_at(OpenNet& opened, const Shape& shape) {
    const int32_t dims[] = {shape.n, shape.c, shape.h, shape.w, shape.d};
    Tarn_Net_SetInputShape(opened.net, 0, dims);
    return opened.run({fractions(shape.elements(), 2)});
}

// The tolerance is a share of the largest value.
inline void expect_near(const std::vector<float>& result, const std::vector<float>& wanted, float tolerance = 1e-4f) {
    ASSERT_EQ(result.size(), wanted.size());
    float largest = 0;
    for (const float value : wanted) largest = std::max(largest, std::abs(value));
    for (size_t i = 0; i < result.size(); ++i) ASSERT_NEAR(result[i], wanted[i], tolerance * largest) << i;
}
