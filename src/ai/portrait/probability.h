// From the scores of a network to probabilities, and from those to bytes. Channels are planes that follow one another.
//
//     QSEG_SoftmaxChannels(scores, pixels, 2);
//     write_as_bytes(scores + pixels, pixels, mask);         // channel 1
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

// In place. Of two channels the second is what the first leaves.
void QSEG_SoftmaxChannels(float* scores, size_t pixels, int channels);
// Only the first of the largest keeps its probability; the others become 0.
void QSEG_SoftmaxWinner(float* scores, size_t pixels, int channels);

// Of one of two channels, from its score and the other's.
float probability_against(float score, float other);

// 255 times the probability, cut off.
uint8_t as_byte(float probability);
uint8_t sigmoid_as_byte(float score);
void write_as_bytes(const float* probabilities, size_t count, uint8_t* out);
// Of a single channel, which may hold probabilities already.
void write_sigmoid(const float* scores, size_t count, bool activated, uint8_t* out);

struct ValueRange {
    explicit ValueRange(std::span<const float> values);
    float low, width;
};
