#include "ai/denoise_network.h"

#include <cmath>

namespace {
constexpr double hadamard[4][4] = {{0.5, 0.5, 0.5, 0.5}, {0.5, -0.5, 0.5, -0.5}, {0.5, 0.5, -0.5, -0.5}, {0.5, -0.5, -0.5, 0.5}};

double cosine(int frequency, int place) {
    return (frequency ? std::sqrt(2.0) : 1) / std::sqrt(3.0) * std::cos(M_PI / 3 * frequency * (place + 0.5));
}

// Calls each(channel, sign, h, u, v) for the coefficients: 71 channels and a spare. The mean of all samples is never
// negative, so it has one sign only.
template <class Each> void each_coefficient(Each&& each) {
    size_t channel = 0;
    for (int h = 0; h < 4; ++h)
        for (int u = 0; u < 3; ++u)
            for (int v = 0; v < 3; ++v)
                for (const int sign : {1, -1})
                    if (sign > 0 || h || u || v) each(channel++, sign, h, u, v);
}
}

Network denoise_network(int height, int width, float threshold, float output_scale) {
    constexpr int cell = 4, coefficients = 72;
    constexpr size_t weights = size_t{cell} * coefficients * 9;
    Convolution there{cell, coefficients, true, std::vector<float>(weights), std::vector<float>(coefficients)};
    Convolution back{coefficients, cell, false, std::vector<float>(weights), std::vector<float>(cell)};

    each_coefficient([&](size_t channel, int sign, int h, int u, int v) {
        // Colour noise is coarser than that of the light, and less missed.
        if (u || v) there.bias[channel] = h ? -1.3f * threshold : -threshold;
        for (size_t sample = 0; sample < cell; ++sample)
            for (int y = 0; y < 3; ++y)
                for (int x = 0; x < 3; ++x) {
                    const size_t tap = size_t(3 * y + x);
                    const double colour = sign * hadamard[h][sample];
                    there.weights[(channel * cell + sample) * 9 + tap] = float(colour * cosine(u, y) * cosine(v, x));
                    back.weights[(sample * coefficients + channel) * 9 + tap] =
                        float(colour * cosine(u, 2 - y) * cosine(v, 2 - x) / 9 * output_scale);
                }
    });
    return {height, width, {there, back}};
}
