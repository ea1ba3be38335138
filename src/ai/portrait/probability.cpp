/*
 * Turns scores into probabilities and bytes. One routine does the softmax of a pixel, with a step
 * of `pixels` for channel planes and of 1 for a pair of scores; the functions around it loop over
 * the pixels and adjust what it leaves. The byte conversions work value by value, and nothing
 * keeps state between calls.
 */
#include "ai/portrait/probability.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "common/fixed_point.h"

namespace {
// Of one pixel, whose scores lie `step` apart. Returns the channel that wins. The largest score is taken off first:
// e to the 89 is beyond a float.
size_t soft_maximum(float* scores, size_t step, size_t channels) {
    // Starts at the lowest float, not at 0, so that a pixel whose scores are all negative finds
    // its largest too.
    float largest = std::numeric_limits<float>::lowest(), sum = 0;
    size_t winner = 0;
    for (size_t c = 0; c < channels; ++c)
        if (scores[c * step] > largest) {
            largest = scores[c * step];
            winner = c;
        }
    for (size_t c = 0; c < channels; ++c) {
        // No exponent is above 0 now and the largest gives 1, so the sum is at least 1. Scores 100
        // and 98 become 1 and 0.135, then 0.881 and 0.119.
        scores[c * step] = std::exp(scores[c * step] - largest);
        sum += scores[c * step];
    }
    for (size_t c = 0; c < channels; ++c) scores[c * step] /= sum;
    return winner;
}
}

void QSEG_SoftmaxChannels(float* scores, size_t pixels, int channels) {
    for (size_t i = 0; i < pixels && channels > 0; ++i) {
        soft_maximum(scores + i, pixels, size_t(channels));
        if (channels == 2) scores[pixels + i] = 1 - scores[i];
    }
}

void QSEG_SoftmaxWinner(float* scores, size_t pixels, int channels) {
    for (size_t i = 0; i < pixels && channels > 0; ++i) {
        // The losers count in the sum before they are cleared: the winner of 100 and 98 keeps
        // 0.881, not 1.
        const size_t winner = soft_maximum(scores + i, pixels, size_t(channels));
        for (size_t c = 0; c < size_t(channels); ++c)
            if (c != winner) scores[c * pixels + i] = 0;
    }
}

float probability_against(float score, float other) {
    float both[] = {score, other};
    soft_maximum(both, 1, 2);
    return both[0];
}

uint8_t as_byte(float probability) { return to_int<uint8_t>(255 * probability); }

uint8_t sigmoid_as_byte(float score) { return to_int<uint8_t>(255.0 / double(1 + std::exp(-score))); }

void write_as_bytes(const float* probabilities, size_t count, uint8_t* out) {
    std::transform(probabilities, probabilities + count, out, as_byte);
}

void write_sigmoid(const float* scores, size_t count, bool activated, uint8_t* out) {
    std::transform(scores, scores + count, out, activated ? as_byte : sigmoid_as_byte);
}

// Needs one value at least, as both iterators are read. Equal values give a width of 0.
ValueRange::ValueRange(std::span<const float> values) {
    const auto [least, most] = std::minmax_element(values.begin(), values.end());
    low = *least;
    width = *most - *least;
}
