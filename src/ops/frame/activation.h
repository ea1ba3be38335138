// Activations that layers apply to their own results.
#pragma once
#include "ops/frame/layer.h"

enum class Act : uint32_t { none, relu, relu6, prelu };      // as layers store them; prelu: x · slope where x ≤ 0

// One item's channels in place, the gaps behind their planes included. Slopes are one for each channel.
int cpu_fused_activation_f32(float* data, const float* slopes, int channels, int rows, int columns, ptrdiff_t plane, Act kind);

// The same over all items of a layer's output. Slopes are the layer's last constant.
int activate(TarnNet* net, uint32_t layer, const Planes& out, uint32_t kind);
