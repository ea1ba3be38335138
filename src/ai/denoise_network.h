// The denoise network, written down as formulas: nothing in it is trained.
//
// It sees the four samples of a cell as channels, and cuts off what is small in the frequencies of their neighbourhood:
//
//  1. 3 x 3 convolution, 4 to 72 channels, ReLU: a Hadamard transform over the four samples, a cosine transform over
//     the 3 x 3 cells, each coefficient as a pair max(c - t, 0), max(-c - t, 0).
//  2. 3 x 3 convolution, 72 to 4 channels: both transforms back, the mean of the nine places where a cell lies in
//     such a neighbourhood.
//
// The input is widened by 2 cells, repeating its edge. A threshold of 0 gives the image back.
#pragma once
#include "platform/host/network.h"

// What vanishes, in the gamma domain, where 1.0 is white. Gains 5 to 9 dB at medium noise.
constexpr float denoise_threshold = 0.017f;

// The tensors' sides count cells. The result comes out multiplied by the scale.
Network denoise_network(int height, int width, float threshold = denoise_threshold, float output_scale = 1);
