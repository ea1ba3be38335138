// A convolution's layer as the CPU reads it: what its two records and the builder share.
#pragma once
#include <bit>

#include "ops/convolution/convolution_layer.h"
#include "ops/convolution/layer.h"
#include "ops/convolution/packed_kernels.h"
#include "ops/convolution/sorted_weights.h"
#include "ops/frame/kernel_record.h"
#include "platform/processor.h"

namespace ops {
extern const TarnKernelRecord cpu_kernel_convolution_direct, cpu_kernel_convolution_packed;

// Of a layer of bytes: the weights of each group, sorted once for all runs. Empty: each run sorts them.
using SortedGroups = std::vector<SortedWeights>;
inline const SortedWeights* of_group(const SortedGroups* all, int group) {
    return all && size_t(group) < all->size() ? &(*all)[size_t(group)] : nullptr;
}

#pragma pack(push, 1)
struct TarnConvDirectState {
    Word tag;
    uint32_t scratch;
    uint32_t multipliers, shifts;     // of bytes per channel: the records of two of the layer's constants
    SortedGroups* sorted;
    uint32_t reserved[3];
    uint32_t scratch_size;
};
#pragma pack(pop)
static_assert(sizeof(TarnConvDirectState) == 40);

// The constants of a layer of bytes that is requantised channel by channel.
enum PerChannelConstant { multipliers_constant = 2, shifts_constant, zero_points_constant };

// Calls body.operator()<T>() for the types that a convolution can have; for others the result is 0.
template <class Body> uint64_t with_conv_type(DataType type, Body&& body) {
    if (type == DataType::f32) return body.template operator()<float>();
    if (type == DataType::f16) return body.template operator()<Half>();
    return type == DataType::u8 ? body.template operator()<uint8_t>() : 0;
}

// Without gaps or fillers, as outputs, inputs of a group, and the window.
inline int64_t weight_count(const Shape& plain) {
    return times(times(times(plain.n, plain.c), times(plain.h, plain.w)), plain.d);
}

struct CpuConvLayer {
    CpuConvLayer(TarnNet* net, uint32_t offset)
        : net(net), offset(offset), l(*at<ConvolutionLayer>(net, offset)), in(view(input(net, offset))),
          out(view(output(net, offset))), depthwise(l.group == in.shape.c && l.group == out.shape.c) {}

    // The shape rule lets a stride hide that the window is larger than its padded input.
    bool can_run() const {
        return is_sound(l, in, out) && l.border_mode <= BorderMode::replicate && in.shape.n == out.shape.n &&
               (l.kernel_h - 1) * int64_t{l.dilation_h} < int64_t{in.shape.h} + l.pad_top + l.pad_bottom &&
               (l.kernel_w - 1) * int64_t{l.dilation_w} < int64_t{in.shape.w} + l.pad_left + l.pad_right;
    }
    // Only this processor does: a model that it writes may be for another one.
    bool lacks_arithmetic() const {
        return in.type == DataType::f16 && !is_outline(in.data) && !has_half_arithmetic();
    }
    int groups() const { return depthwise ? 1 : l.group; }        // a depthwise kernel takes all at once
    Shape weight_shape() const { return {out.shape.c, in.shape.c / l.group, l.kernel_h, l.kernel_w}; }
    int64_t weight_count() const { return ops::weight_count(weight_shape()); }

    // Bytes find it in the word's lowest.
    template <class T> T border() const {
        if constexpr (is_byte<T>) return uint8_t(std::bit_cast<uint32_t>(float{l.pad_value}));
        else return T(l.pad_value);
    }

    // For the first group of the first item, without constants.
    template <class T> ConvPlanes<T> planes() const {
        auto args = plane_arguments<ConvPlanes<T>, T>(in, out);
        args.in_c /= groups(), args.out_c /= groups();
        args.in_row_pitch = int32_t(in.step[dim_h]), args.out_row_pitch = int32_t(out.step[dim_h]);
        args.pad_top = l.pad_top, args.pad_left = l.pad_left;
        args.pad_bottom = l.pad_bottom, args.pad_right = l.pad_right;
        args.border_mode = l.border_mode;
        args.border_value = border<T>();
        return args;
    }

    // False: the layer says that it has one, and hasn't.
    template <class T> bool find_bias(ConvPlanes<T>& args) const {
        args.bias_flag = l.bias_term;
        if (l.bias_term) args.bias = bias_data<BiasOf<T>>(net, offset, out.shape.c);
        return !l.bias_term || args.bias;
    }

    TarnNet* const net;
    const uint32_t offset;
    const ConvolutionLayer& l;
    const TensorView in, out;
    const bool depthwise;
};

// From prepare to unprepare the state holds what sort(layer, state) returns. What a stored model has there is ignored.
template <class State, auto sort> int prepare_convolution(TarnNet* net, uint32_t state, uint32_t layer, uint32_t plan) {
    State& s = *at<State>(net, state);
    s.sorted = nullptr;
    if (const int status = prepare_scratch<State>(net, state, layer, plan)) return status;
    if (!net->weights || !input_count(net, layer) || !output_count(net, layer)) return tarn_ok;
    const CpuConvLayer conv(net, layer);
    if (conv.in.type != DataType::u8 || !conv.in.data || !conv.out.data || !conv.can_run()) return tarn_ok;
    try {
        s.sorted = new SortedGroups(sort(conv, s));
    } catch (const std::bad_alloc&) {}            // then each run sorts them
    return tarn_ok;
}
template <class State> int unprepare_convolution(TarnNet* net, uint32_t state, uint32_t layer, uint32_t plan) {
    State& s = *at<State>(net, state);
    delete s.sorted;
    s.sorted = nullptr;
    return unprepare_scratch<State>(net, state, layer, plan);
}

// Packed weights don't tell how many inputs they are for: their dimensions may be those of the plain ones, rounded up,
// or only a count. So the state keeps the number that the model is stored with, also while the net is closed.
template <class State, auto prepare> int prepare_packed(TarnNet* net, uint32_t state, uint32_t layer, uint32_t plan) {
    if (is_new(net) && input_count(net, layer)) at<State>(net, state)->inputs = input(net, layer).dims[dim_c];
    return prepare(net, state, layer, plan);
}
template <class State> bool has_its_inputs(const State& s, const TensorView& in) {
    return !s.inputs || s.inputs == in.shape.c;               // 0: nobody has prepared the layer
}

// Constant 0, stored as so many elements. Transformed weights of bytes are elements of 16 bits, whichever of the two
// types they name. Null: they are too few, or name more inputs than the plain ones have, rounded up to fours. A lone
// dimension may be the count of them all.
template <class T, class Element = T>
const T* packed_weights(TarnNet* net, uint32_t layer, const Shape& plain, int64_t elements) {
    const TarnTensor* const stored = constant(net, layer, 0);
    const int64_t least = weight_count(plain);
    if (!stored || stored->data % sizeof(Element) != 0 || !least || element_count(*stored) < least) return nullptr;
    const Shape own = shape_of(*stored);
    const bool names_inputs = own.n >= plain.n && own.h == plain.h && own.w == plain.w && own.d == plain.d;
    if (names_inputs && own.c > aligned(plain.c, 4) && own != Shape{1, int32_t(elements)}) return nullptr;
    const bool names_shorts = sizeof(Element) > sizeof(T) && stored->type == DataType::i16;
    const uint64_t of_type = uint64_t(elements) * (names_shorts ? 1 : sizeof(Element) / sizeof(T));
    return static_cast<const T*>(stored_data(net, *stored, names_shorts ? DataType::i16 : type_of<T>, of_type));
}

constexpr bool is_right_shift(int32_t shift) { return shift >= 0 && shift <= 63; }

// Holds the numbers of a layer of bytes that has one of each for all channels.
struct LayerRequantisation {
    explicit LayerRequantisation(const CpuConvLayer& layer)
        : multiplier(layer.l.out_multiplier), shift(layer.l.out_shift), out_zero_point(uint8_t(layer.out.zero_point)) {
        if (const TarnTensor* const weights = constant(layer.net, layer.offset, 0))
            weight_zero_point = uint8_t(weights->zero_point);
    }
    Requantisation numbers() const { return {&multiplier, &shift, &weight_zero_point, false, out_zero_point}; }

    int32_t multiplier, shift, weight_zero_point = 0;
    uint8_t out_zero_point;
};

// The path of the packed record that serves the layer with weights of this layout; null: none does.
const PackedPath* packed_path(const CpuConvLayer& layer, TarnLayout layout);
// Bytes of the net's workspace tensor: what it must have for the path to be taken, and what the run would like.
uint64_t least_workspace(const CpuConvLayer& layer, const PackedPath& path);
uint64_t wanted_workspace(const CpuConvLayer& layer, const PackedPath& path);
// Whether the choice of kernels binds the packed record: only where its run would accept the layer.
bool takes_packed_record(TarnNet* net, uint32_t layer);
}
