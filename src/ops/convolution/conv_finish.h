// Brings a convolution's numbers and weights into the form that its kernels read, when its model is written.
#pragma once
#include "ops/convolution/convolution.h"
#include "ops/convolution/winograd.h"

namespace ops {
// The layer's hook. Weights are none where the net works them out.
std::function<void(Finishing&)> conv_finish(const ConvOptions& options, Floats weights, Floats bias);

// From sums of bytes to outputs, for weights that are constant 0 or the second input.
struct SumScaling {
    int32_t multiplier, shift;
};
SumScaling sum_scaling(const Finishing& f);

// Sums of bytes are requantised and nothing else: throws for an activation that the output's range doesn't imply.
void require_implied_activation(Act kind, const TarnTensor& out);

// Takes the input's zero point, times a channel's weights less their own, off its bias: for kernels that subtract none.
// `zero_points` of the weights are one for each channel, or one for all. A layer without a bias gets one.
void fold_input_zero_point(Finishing& f, std::span<const int32_t> zero_points);

// Transforms windows of so many taps, and packs them. The tensor keeps its type, also where its elements grow.
template <size_t taps, class T> void pack_for_winograd(Constant& weights, const WeightBlocks& blocks) {
    const auto positions = transformed_weights<taps, T>(weights.elements<T>(), weights.quantisation.zero_point);
    weights.assign<WinogradNumber<T>>(pack_weights<WinogradNumber<T>>(positions, weights.shape.n, blocks));
    weights.type = type_of<T>;
}
}
