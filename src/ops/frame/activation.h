// Runs the activation of a layer over its result.
#pragma once
#include "ops/frame/act.h"
#include "ops/frame/layer.h"

namespace ops {
// Over all items of an output of floats or halves, in place. Slopes are the layer's last constant, of the output's type.
int activate(TarnNet* net, uint32_t layer, const TensorView& out, uint32_t kind);

// One item's channels, `plane` elements apart. Slopes are one for each channel.
int cpu_fused_activation_f32(float* data, const float* slopes, int channels, int rows, int columns, ptrdiff_t plane,
                             Act kind);
}
