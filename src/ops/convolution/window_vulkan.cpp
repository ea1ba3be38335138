/*
 * Gives a windowed layer a bias even where it has none, and packs its weights in an order chosen
 * by type and groups.
 */
#include "ops/convolution/window_vulkan.h"

namespace ops {
void settle_window_bias(Finishing& f, bool has_bias) {
    if (!has_bias) add_zero_bias(f, {.c = f.constants[0].shape.n}, TarnLayout::plain);
    if (is_quantised(f.in().type)) settle_whole_bias(f);
}

void pack_window_weights(Finishing& f, int groups) {
    const WeightOrder dense = is_quantised(f.in().type) ? WeightOrder::output_outside : WeightOrder::input_outside;
    pack_weights(f.constants[0], groups > 1 ? WeightOrder::grouped : dense);
}
}
