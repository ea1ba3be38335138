// Turns the raw output of a segmentation network into the soft mask: planes of bytes, 255 times a probability.
// The raw output is used up.
#pragma once
#include <array>

#include "ai/portrait/handle.h"

// By the one of the three below that the model asks for.
void write_soft_mask(const QSegHandle& handle, float* raw, uint8_t* mask);

// A plane for each channel but the skipped one.
void QSEG_MaskSoftmax(const QSegHandle& handle, float* raw, uint8_t* mask, int skipped);
// One plane.
void QSEG_MaskSigmoid(const QSegHandle& handle, const float* raw, uint8_t* mask);
// In each output only the winning channel counts. Planes come in the order below, without its skipped place.
void QSEG_MaskMultiOutput(const QSegHandle& handle, float* raw, uint8_t* mask, int skipped);
constexpr std::array<size_t, 7> winners_order = {4, 5, 6, 0, 1, 2, 3};
