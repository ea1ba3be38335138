/*
 * Prepares a volume convolution's parameters and constants while its model is written. The border
 * is stored for every back end, and bytes get their step from sums to outputs; the rest is for the
 * CPU, where a weight layout is picked and the weights are packed for it. The order matters:
 * folding the input's zero point sums plain weights channel by channel, so it has to come before
 * the packing.
 */
#include "ops/convolution/conv3d_finish.h"

#include "common/check.h"
#include "ops/convolution/conv3d_cpu.h"
#include "ops/convolution/conv_finish.h"
#include "ops/frame/weighted.h"

namespace ops {
namespace {
template <class T> Conv3dLayout best_layout(const Finishing& f) {
    const CpuConv3dLayer layer(f.net, f.layer, Conv3dLayout::winograd);
    // Bytes never get Winograd by this choice; for them the options have to name that layout.
    const bool pays = !is_byte<T> && std::min(layer.in.shape.c, layer.out.shape.c) >= fewest_for_winograd;
    return pays && layer.can_run() && layer.suits_layout<T>() ? Conv3dLayout::winograd : Conv3dLayout::blocks;
}

template <class T> void pack_groups(Constant& weights, int groups, const WeightBlocks& blocks) {
    const std::span<const T> plain = weights.elements<T>();
    const size_t of_group = plain.size() / size_t(groups);
    std::vector<T> all;
    // Each group is packed by itself: 8 outputs in 2 groups become two runs of 4. `plain` looks
    // into the tensor, which is why the result is gathered apart and assigned at the end.
    for (size_t first = 0; first < plain.size(); first += of_group) {
        const std::vector<T> group = pack_weights<T>(plain.subspan(first, of_group), weights.shape.n / groups, blocks);
        all.insert(all.end(), group.begin(), group.end());
    }
    weights.assign<T>(all);
}

template <class T> void finish_for_cpu(Finishing& f, const Conv3dOptions& o) {
    Conv3dLayer& l = f.parameters<Conv3dLayer>();
    l.pad_mode = uint32_t(std::ranges::find(cpu_pad_modes, o.border) - cpu_pad_modes);
    const CpuConv3dLayer layer(f.net, f.layer, o.layout.value_or(best_layout<T>(f)));
    require(layer.can_run() && layer.suits_layout<T>(), tarn_bad_argument);
    const bool transformed = layer.layout == Conv3dLayout::winograd;
    if (is_byte<T>) require_implied_activation(o.act, f.out());
    if (is_byte<T> && !transformed) {                 // only Winograd subtracts the input's zero point itself
        fold_input_zero_point(f, std::array{f.constants[0].quantisation.zero_point});
        // Folding adds a bias constant where there was none, so the layer has to say that it has
        // one.
        l.bias_term = 1;
    }
    const WeightBlocks blocks = conv3d_blocks(layer.layout, layer.convolution<T>());
    if (transformed) pack_for_winograd<27, T>(f.constants[0], blocks);
    else pack_groups<T>(f.constants[0], layer.groups(), blocks);
    f.constants[0].layout = TarnLayout(layer.layout);
}
}

void conv3d_finish(Finishing& f, const Conv3dOptions& options) {
    const DataType type = f.in().type;
    store_border<Conv3dLayer>(f, options.border_value);
    if (type == DataType::u8) {
        Conv3dLayer& l = f.parameters<Conv3dLayer>();
        const SumScaling scaling = sum_scaling(f);
        l.int8_multiplier = scaling.multiplier, l.int8_shift = uint8_t(scaling.shift);
    }
    if (f.backend != Backend::cpu) return;
    if (type == DataType::f32) finish_for_cpu<float>(f, options);
    if (type == DataType::u8) finish_for_cpu<uint8_t>(f, options);
}
}
