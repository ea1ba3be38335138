/*
 * Turns a described convolution into what its kernels read. For quantised inputs the border is
 * stored first, and for bytes the step from sums to outputs. On the CPU, bytes then have their
 * input's zero point folded into the bias, after which a packed path is chosen or the layer falls
 * back to the direct record. Weights have to stay plain until the folding is done, since its sums
 * run over one channel's elements in a row.
 */
#include "ops/convolution/conv_finish.h"

#include <numeric>

#include "ops/convolution/cpu_layer.h"
#include "ops/frame/workspace_tensor.h"

namespace ops {
namespace {
// The real numbers of a layer that is quantised channel by channel.
struct RealConstants {
    std::vector<float> weights, bias;
};

Constant numbers_by_channel(const std::vector<int32_t>& numbers) {
    return Constant::given<int32_t>(numbers, {1, int32_t(numbers.size()), 1, 1});
}

// Returns the weights' zero points.
std::vector<int32_t> quantise_per_channel(Finishing& f, const RealConstants& real) {
    ConvolutionLayer& l = f.parameters<ConvolutionLayer>();
    const size_t channels = size_t(l.num_output), depth = real.weights.size() / channels;
    // A missing bias counts as zeros; a short one is refused before the loop could read past its
    // end.
    require(real.bias.empty() || real.bias.size() >= channels, tarn_bad_argument);
    std::vector<int32_t> bias(channels), multipliers(channels), shifts(channels), zero_points(channels);
    const std::span<uint8_t> stored = f.constants[0].elements<uint8_t>();
    for (size_t c = 0; c < channels; ++c) {
        const Floats weights = Floats(real.weights).subspan(c * depth, depth);
        // Each channel gets the range of its own weights, and its new bytes replace the stored
        // ones in place.
        const Quantisation q = quantisation(range_of(weights), DataType::u8);
        std::ranges::transform(weights, &stored[c * depth], [&](float w) { return q.whole<uint8_t>(w); });
        // `step` is the real value of 1 in a sum: with an input scale of 0.5 and a weight scale of
        // 0.02 it is 0.01, so a bias of 0.25 becomes 25. With an output scale of 0.1, the factor
        // is 0.1.
        const double step = double(f.in().scale) * q.scale, factor = step / f.out().scale;
        if (!real.bias.empty()) bias[c] = nearest<int32_t>(real.bias[c] / step);
        shifts[c] = shift_for({factor});
        multipliers[c] = multiplier(factor, shifts[c]);
        zero_points[c] = q.zero_point;
    }
    // The order is fixed, because records are looked up by their position below. The bias is
    // present even if it is zeros, so the folding adds none.
    f.constants = {f.constants[0], numbers_by_channel(bias), numbers_by_channel(multipliers),
                   numbers_by_channel(shifts), numbers_by_channel(zero_points)};
    l.per_channel = 1;
    // Holds `f` by reference, so `f` has to live until this is called. It copies the records of
    // the constants, not their numbers.
    f.then = [&f] {
        const std::span<Word> records = entries(f.net, f.parameters<TarnLayer>().constants);
        f.state<TarnConvDirectState>().multipliers = records[multipliers_constant];
        f.state<TarnConvDirectState>().shifts = records[shifts_constant];
    };
    return zero_points;
}

// On every back end: the border as the input stores it, and the step from sums to outputs.
void quantise_layer(Finishing& f) {
    ConvolutionLayer& l = f.parameters<ConvolutionLayer>();
    // Done before the type is looked at, since other quantised inputs get their border stored too.
    store_border<ConvolutionLayer>(f, l.pad_value);
    if (f.in().type != DataType::u8) return;
    const SumScaling scaling = sum_scaling(f);
    l.out_multiplier = scaling.multiplier, l.out_shift = uint8_t(scaling.shift);
}

template <class T> void pack(Constant& weights, TarnLayout layout) {
    const int outputs = weights.shape.n;
    const WeightBlocks blocks = weight_blocks(type_of<T>, layout, outputs, weights.shape.c);
    if (layout == TarnLayout::winograd_3x3) pack_for_winograd<9, T>(weights, blocks);
    else weights.assign<T>(pack_weights<T>(weights.elements<T>(), outputs, blocks));
    weights.layout = layout;
}

// Transforms have to be earned, and transformed weights pass by once for every few tiles: many of them, which no cache
// keeps, ask for a larger plane. Measured from 16 to 512 channels on planes from 3 x 3 to 28 x 28.
bool gains_by_winograd(const CpuConvLayer& layer) {
    constexpr int64_t many = 256 * 256, fewest_outputs = 7 * 7, fewest_for_many = 10 * 10;
    const int inputs = layer.in.shape.c, outputs = layer.out.shape.c;
    // 256 inputs and 256 outputs are not yet many and need 49 output positions; 512 by 256 need
    // 100. Bytes never gain here.
    return layer.in.type != DataType::u8 && std::min(inputs, outputs) >= fewest_for_winograd &&
           layer.out.samples() >= (times(inputs, outputs) > many ? fewest_for_many : fewest_outputs);
}

// Null: the layer stays with the direct record.
const PackedPath* choose_path(const CpuConvLayer& layer, const ConvOptions& o) {
    const bool possible = !o.direct && input_count(layer.net, layer.offset) == 1 && layer.in.type == layer.out.type &&
                          layer.can_run();
    if (o.layout) {
        // A layout that was asked for is taken without weighing its gain, and is a bad argument if
        // no path serves it. Plain is the exception: it may end in null, and so in the direct
        // record.
        const PackedPath* const path = possible ? packed_path(layer, *o.layout) : nullptr;
        require(*o.layout == TarnLayout::plain || (path && path->layout == *o.layout), tarn_bad_argument);
        return path;
    }
    for (const PackedPath& path : packed_paths)           // Winograd comes before the other path for its window
        if (possible && packed_path(layer, path.layout) == &path &&
            (path.layout != TarnLayout::winograd_3x3 || gains_by_winograd(layer)))
            return &path;
    return nullptr;
}

// The kernels of the table pad with the input's zero point, whatever the layer says.
void require_own_border(const CpuConvLayer& layer) {
    const bool in_table =
        find_conv_kernel<uint8_t>(layer.depthwise, window(layer.l), layer.in.shape.w, layer.out.shape.w);
    // Both sides are stored bytes: a border whose real value is 0 becomes the zero point and
    // passes.
    const bool other = layer.l.border_mode == BorderMode::constant && layer.border<uint8_t>() != layer.in.zero_point;
    require(!in_table || !other, tarn_unsupported);
}

void finish_for_cpu(Finishing& f, const ConvOptions& o, const RealConstants& real) {
    const bool bytes = f.in().type == DataType::u8;
    if (bytes) {
        require(input_count(f.net, f.layer) == 1, tarn_unsupported);
        require_implied_activation(o.act, f.out());
        // The argument is worked out before the call begins, so with ranges per channel the sums
        // run over the new bytes.
        fold_input_zero_point(f, o.per_channel ? quantise_per_channel(f, real)
                                               : std::vector{f.constants[0].quantisation.zero_point});
        f.parameters<ConvolutionLayer>().bias_term = 1;
    }
    const CpuConvLayer layer(f.net, f.layer);
    const PackedPath* const path = choose_path(layer, o);
    if (!path) {
        if (bytes) require_own_border(layer);
        f.kernel = &cpu_kernel_convolution_direct;
        return;
    }
    if (!path->depthwise)
        with_conv_type(layer.in.type, [&]<class T> { return pack<T>(f.constants[0], path->layout), 0u; });
    reserve_workspace(f.net, std::max(least_workspace(layer, *path), wanted_workspace(layer, *path)));
}
}

SumScaling sum_scaling(const Finishing& f) {
    const float weight_scale = input_count(f.net, f.layer) > 1 ? f.in(1).scale : f.constants[0].quantisation.scale;
    const double factor = double(f.in().scale) * weight_scale / f.out().scale;
    const int shift = shift_for({factor});
    return {multiplier(factor, shift), shift};
}

void require_implied_activation(Act kind, const TarnTensor& out) {
    const Quantisation q = quantisation(out);
    // A scale of 0.1 with zero point 0 stores 6 as 60: relu is implied, as nothing below 0 can be
    // stored, but relu6 is refused. A scale of 6 / 255 stores it as 255 and implies both.
    const bool rectifies = q.whole<uint8_t>(0) == 0, ends_at_six = q.whole<uint8_t>(6) == UINT8_MAX;
    require(kind == Act::none || (rectifies && (kind == Act::relu || (kind == Act::relu6 && ends_at_six))),
            tarn_unsupported);
}

void fold_input_zero_point(Finishing& f, std::span<const int32_t> zero_points) {
    const size_t channels = size_t(f.constants[0].shape.n);
    if (f.constants.size() == 1) f.constants.push_back(numbers_by_channel(std::vector<int32_t>(channels)));
    const std::span<uint8_t> weights = f.constants[0].elements<uint8_t>();
    const std::span<int32_t> bias = f.constants[1].elements<int32_t>();
    require(bias.size() >= channels, tarn_bad_argument);
    const size_t depth = weights.size() / channels;
    for (size_t c = 0; c < channels; ++c) {
        const std::span<uint8_t> own = weights.subspan(c * depth, depth);
        const int64_t zero_point = zero_points[zero_points.size() == 1 ? 0 : c];
        // Starting from a 64-bit value makes the whole sum 64 bits wide. Weights 3, 5 and 10 with
        // zero point 2 give 18 - 6 = 12; an input zero point of 4 then takes 48 off the bias.
        const int64_t total = std::accumulate(own.begin(), own.end(), -zero_point * std::ssize(own));
        bias[c] = int32_t(bias[c] - f.in().zero_point * total);           // wraps like the sums
    }
}

std::function<void(Finishing&)> conv_finish(const ConvOptions& options, Floats weights, Floats bias) {
    RealConstants real;
    // The hook runs after `conv` has returned, so it keeps copies of the numbers rather than views
    // of the caller's.
    if (options.per_channel) real = {{weights.begin(), weights.end()}, {bias.begin(), bias.end()}};
    return [options, real](Finishing& f) {
        if (is_quantised(f.in().type)) quantise_layer(f);
        if (f.backend == Backend::cpu) finish_for_cpu(f, options, real);
    };
}
}
