// The convolution's direct record on the CPU: plain weights, any window, and a kernel of the table where there is one.
#include "ops/convolution/cpu_layer.h"
#include "ops/convolution/whole_window.h"
#include "ops/frame/activation.h"
#include "ops/frame/copy.h"
#include "ops/frame/run.h"
#include "ops/frame/scratch.h"

namespace ops {
namespace {
// Weights may come as a second input, whose rows or planes then have gaps between them.
uint64_t dense_weights_bytes(const CpuConvLayer& layer) {
    // This room is counted even if the second input turns out to be dense. Rounding to 16 keeps
    // the staging area behind it aligned: 9 floats take 36 bytes and reserve 48.
    if (input_count(layer.net, layer.offset) != 2) return 0;
    return uint64_t(aligned(times(layer.weight_count(), element_size(layer.in.type)), 16));
}

// The copy of the weights comes first and the staging area of the convolution after it. run()
// splits its area at the same place, so the two must change together.
uint64_t scratch(TarnNet* net, uint32_t offset) {
    const CpuConvLayer layer(net, offset);
    if (!layer.can_run()) return 0;
    return with_conv_type(layer.in.type, [&]<class T> {
        return dense_weights_bytes(layer) + conv_staging_bytes(layer.planes<T>(), window(layer.l), layer.depthwise);
    });
}

// Bytes know no weights but constant ones.
template <class T> int find_weights(const CpuConvLayer& layer, std::byte* room, const T*& weights) {
    // The number of inputs isn't looked at for bytes, so they never use room; sort_groups() relies
    // on that when it passes null.
    const uint32_t inputs = is_byte<T> ? 1 : input_count(layer.net, layer.offset);
    if (inputs == 1) {
        const TarnTensor* const stored = constant(layer.net, layer.offset, 0);
        // The kernels here read plain weights, so those packed for another record are turned down,
        // except for depthwise layers.
        if (stored && is_packed(stored->layout) && !layer.depthwise) return tarn_no_data;
        weights = weight_data<T>(layer.net, layer.offset, layer.weight_count());
        return weights ? tarn_ok : tarn_bad_argument;
    }
    if (inputs != 2) return tarn_bad_argument;
    const TensorView given = view(input(layer.net, layer.offset, 1));
    if (given.shape.c != 1) return tarn_unsupported;
    // Each pair of an output and an input of its group is one item here. With 8 outputs, 4 inputs
    // and a window of 3 by 3, n is 32 and the count 32 * 9 = 288.
    if (int64_t{given.shape.n} * given.samples() != layer.weight_count()) return tarn_bad_argument;
    TensorView dense = given.dense();
    // Weights without gaps are used where they lie; only others are copied into room, which must
    // then hold dense_weights_bytes().
    if (dense.step != given.step) {
        dense.data = room;
        copy(given, dense);
    }
    weights = static_cast<const T*>(dense.data);
    return tarn_ok;
}

// One number for each channel, from the constant with this record. Null: the layer has none such.
const int32_t* channel_numbers(const CpuConvLayer& layer, uint32_t record) {
    const std::span<Word> all = entries(layer.net, at<TarnLayer>(layer.net, layer.offset)->constants);
    // A record that isn't in the list gives the index just past its end.
    const size_t i = size_t(std::find(all.begin(), all.end(), record) - all.begin());
    return constant_data<int32_t>(layer.net, layer.offset, i, layer.out.shape.c);
}

// For one pair of numbers r must come in filled with the layer's own, as its shift is read at
// once. With numbers per channel the three pointers are replaced by arrays as long as the output
// has channels, and a single bad shift refuses the layer.
bool find_requantisation(const CpuConvLayer& layer, const TarnConvDirectState& state, Requantisation& r) {
    if (layer.l.per_channel != 1) return is_right_shift(*r.shift);
    const int channels = layer.out.shape.c;
    r.per_channel = true;
    r.multiplier = channel_numbers(layer, state.multipliers);
    r.shift = channel_numbers(layer, state.shifts);
    r.weight_zero_point = constant_data<int32_t>(layer.net, layer.offset, zero_points_constant, channels);
    return r.multiplier && r.shift && r.weight_zero_point && std::all_of(r.shift, r.shift + channels, is_right_shift);
}

// From the arguments of the first group of the first item.
template <class T>
ConvKernelArgs<T> group_arguments(const CpuConvLayer& layer, ConvKernelArgs<T> args, int n, int group) {
    // The arguments are a copy, so the caller's stay at the first group for the next call. With 8
    // outputs in two groups and 576 weights, each output owns 72; group 1 then starts at output 4
    // and weight 288. A multiplier and shift for the whole layer don't move, since there is just
    // one of each.
    const int first = group * args.out_c;
    args.src += layer.in.offset(n, group * args.in_c);
    args.dst += layer.out.offset(n, first);
    args.weights += layer.weight_count() / layer.out.shape.c * first;
    if (args.bias) args.bias += first;
    if (Requantisation& r = args.requantisation; r.per_channel)
        r.multiplier += first, r.shift += first, r.weight_zero_point += first;
    return args;
}

// Everything but memory and the requantisation of a whole layer, which the caller holds.
template <class T>
int find_constants(const CpuConvLayer& layer, const TarnConvDirectState& state, std::byte* room,
                   ConvKernelArgs<T>& args) {
    // The weights' own status is passed on, while a missing bias or a bad requantisation becomes a
    // bad argument.
    if (const int status = find_weights(layer, room, args.weights)) return status;
    if (!layer.find_bias(args)) return tarn_bad_argument;
    if constexpr (is_byte<T>)
        if (!find_requantisation(layer, state, args.requantisation)) return tarn_bad_argument;
    return tarn_ok;
}

// Checks the layer, gets the memory, finds what all groups share, and then runs one kernel call
// for each group of each item.
template <class T> int run(const CpuConvLayer& layer, const TarnConvDirectState& state) {
    if (layer.lacks_arithmetic()) return tarn_unsupported;
    if (!layer.can_run()) return tarn_bad_argument;
    const Scratch area(layer.net, state.scratch, state.scratch_size, scratch(layer.net, layer.offset));
    if (!area.data) return tarn_no_room;

    ConvKernelArgs<T> args = {layer.planes<T>(), area.data + dense_weights_bytes(layer)};
    // Keep this object as long as args is in use: args refers to the numbers it holds.
    const LayerRequantisation requantisation(layer);
    args.requantisation = requantisation.numbers();
    if (const int status = find_constants(layer, state, area.data, args)) return status;
    const ConvKernel<T>* const kernel = find_conv_kernel<T>(layer.depthwise, window(layer.l), args.in_w, args.out_w);
    // In bytes a real zero is stored as the zero point, so a border has to be filled with that and
    // not with 0.
    if constexpr (is_byte<T>)
        if (kernel) args.border_value = uint8_t(layer.in.zero_point);
    for (int n = 0; n < layer.out.items(); ++n)
        for (int group = 0; group < layer.groups(); ++group) {
            ConvKernelArgs<T> own = group_arguments(layer, args, n, group);
            if (is_byte<T>) own.sorted = of_group(state.sorted, group);
            // A kernel of the table reports nothing, but the generic one can fail. The loop then
            // stops, with the output of earlier groups already written.
            if (kernel) kernel->run(&own);
            else if (const int status = tarn_conv_generic(&own, window(layer.l), layer.depthwise)) return status;
        }
    // Floats and halves get their activation in one go over the finished output; bytes return
    // without this step.
    return is_byte<T> ? tarn_ok : activate(layer.net, layer.offset, layer.out, layer.l.activation);
}

// Works out ahead of the run what run() later picks for each group with of_group(). The weights
// are the same for every item, so item 0 is enough. If a constant can't be found the list stays
// empty, and run() reports the error.
SortedGroups sort_groups(const CpuConvLayer& layer, const TarnConvDirectState& state) {
    ConvKernelArgs<uint8_t> args = {layer.planes<uint8_t>(), nullptr};
    const LayerRequantisation requantisation(layer);
    args.requantisation = requantisation.numbers();
    if (find_constants(layer, state, nullptr, args)) return {};
    SortedGroups sorted;
    for (int group = 0; group < layer.groups(); ++group) {
        const auto c = group_arguments(layer, args, 0, group).convolution(window(layer.l), layer.depthwise);
        if (!is_whole_window(c)) sorted.emplace_back(c);
    }
    return sorted;
}
}

constexpr auto tarn_conv_direct_init = init_state<TarnConvDirectState, 0x6d>;
constexpr auto tarn_conv_direct_prepare = prepare_convolution<TarnConvDirectState, sort_groups>;

// The two views go unused because CpuConvLayer finds its own tensors; run_as() serves here to
// choose the type.
int tarn_conv_direct_run(TarnNet* net, uint32_t state, uint32_t layer) {
    return run_as<float, Half, uint8_t>(net, layer, {}, [&]<class T>(const TensorView&, const TensorView&) {
        return run<T>({net, layer}, *at<TarnConvDirectState>(net, state));
    });
}

// The number 0x6d is also the one that tarn_conv_direct_init is made with. The scratch entry is
// the function that run() asks again, so the plan and the run agree on the size.
const TarnKernelRecord cpu_kernel_convolution_direct = {
    .record = {RecordKind::kernel, 0x6d, sizeof(TarnConvDirectState), tarn_conv_direct_init, tarn_kernel_noop},
    .prepare = tarn_conv_direct_prepare,
    .unprepare = unprepare_convolution<TarnConvDirectState>,
    .reshape = reshape_within_plan,
    .run = tarn_conv_direct_run,
    .finish = nullptr,
    .host_reshape = nullptr,
    .scratch = scratch,
    .place_scratch = place_scratch<TarnConvDirectState>};
}
