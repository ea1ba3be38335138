// Runs the activation of a layer over its result.
#pragma once
#include "ops/frame/act.h"
#include "ops/frame/layer.h"

namespace ops {
// One item's channels in place, the gaps behind their planes included. Slopes are one for each channel.
int cpu_fused_activation_f32(float* data, const float* slopes, int channels, int rows, int columns, ptrdiff_t plane,
                             Act kind);

// The same over all items of a layer's output. Slopes are the layer's last constant.
int activate(TarnNet* net, uint32_t layer, const Planes& out, uint32_t kind);
}
