// The guides of a segmentation model: how they reach its network, and how a result becomes the next one.
#pragma once
#include <initializer_list>

#include "ai/portrait/handle.h"

// A B, G, R picture whose pixels go on with a byte of each guide.
Buffer<uint8_t> with_guides(MemMgrHandle mem, const uint8_t* picture, std::initializer_list<const uint8_t*> guides,
                            size_t pixels);

// Writes so many pixels of guide_a, by the rule of the model. A rule that stretches leaves the probability that it
// has worked out in channel 0 of the scores.
void update_guide(QSegHandle& handle, float* scores, size_t pixels);
