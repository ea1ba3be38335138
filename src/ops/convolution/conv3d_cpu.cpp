// The CPU's record for the convolution of a volume, in floats or bytes.
#include "ops/convolution/conv3d_cpu.h"

#include "ops/convolution/cpu_layer.h"
#include "ops/frame/run.h"
#include "ops/frame/scratch.h"

namespace ops {
namespace {
// A single tap has no dilation, as a single output has no stride.
Axis window_axis(int in, int out, int window, int stride, int dilation, int pad) {
    // Dropping the dilation of a window of 1 also means that is_sound() doesn't refuse such a
    // layer for a stored dilation of 0.
    return axis(in, out, window, stride, window > 1 ? dilation : 1, pad);
}

bool is_sound(int in, int out, int window, int stride, int dilation, int pad_begin, int pad_end) {
    if (std::min(pad_begin, pad_end) < 0) return false;
    const Axis a = window_axis(in, out, window, stride, dilation, pad_begin);
    // The distance from first to last tap must be less than the padded length. Three taps with
    // spacing 2 reach over 4, so a length of 5 will do and 4 won't. The 64-bit arithmetic keeps
    // large stored numbers from overflowing.
    return std::min({a.taps, a.stride, a.spacing}) > 0 &&
           (a.taps - 1) * int64_t{a.spacing} < int64_t{in} + pad_begin + pad_end;
}

// The stored number is cast unchecked, so the result may be none of the four layouts; run_item()
// sorts those out. Without weights it is blocks, which lets the layer still be described, and the
// missing constant is reported by the run.
Conv3dLayout stored_layout(TarnNet* net, uint32_t offset) {
    const TarnTensor* const weights = constant(net, offset, 0);
    return weights ? Conv3dLayout(TarnLayout{weights->layout}) : Conv3dLayout::blocks;
}
}

// The initialisers rely on the order in which the members are declared, since depthwise reads l,
// in, out and layout. It needs one channel per group on both sides, which also holds for a layer
// of one channel in, one out and one group. Note that l refers to the layer inside the net and is
// no copy.
CpuConv3dLayer::CpuConv3dLayer(TarnNet* net, uint32_t offset, Conv3dLayout layout)
    : net(net), offset(offset), l(*at<Conv3dLayer>(net, offset)), in(view(input(net, offset))),
      out(view(output(net, offset))), layout(layout),
      depthwise(layout == Conv3dLayout::blocks && l.group == in.shape.c && l.group == out.shape.c) {}

CpuConv3dLayer::CpuConv3dLayer(TarnNet* net, uint32_t offset)
    : CpuConv3dLayer(net, offset, stored_layout(net, offset)) {}

bool CpuConv3dLayer::can_run() const {
    const Shape &i = in.shape, &o = out.shape;
    // Positive counts are established first, because the remainders after them divide by the group
    // count. The later terms keep the pad mode within cpu_pad_modes, which convolution() indexes
    // without a check, and the product of channels and kernel slices within an int.
    return i.n == o.n && std::min({l.group, i.c, o.c}) > 0 && i.c % l.group == 0 && o.c % l.group == 0 &&
           l.pad_mode < std::size(cpu_pad_modes) && times(i.c, l.kernel_d) <= INT32_MAX &&
           is_sound(i.d, o.d, l.kernel_d, l.stride_d, l.dilation_d, l.pad_d_begin, l.pad_d_end) &&
           is_sound(i.h, o.h, l.kernel_h, l.stride_h, l.dilation_h, l.pad_h_begin, l.pad_h_end) &&
           is_sound(i.w, o.w, l.kernel_w, l.stride_w, l.dilation_w, l.pad_w_begin, l.pad_w_end);
}

// Holds the layer's own numbers, not those adjusted by window_axis(): a kernel of 1 with dilation
// 2 keeps the 2 here.
Conv3dKey CpuConv3dLayer::key() const {
    return {{l.kernel_d, l.kernel_h, l.kernel_w}, {l.stride_d, l.stride_h, l.stride_w},
            {l.dilation_d, l.dilation_h, l.dilation_w}, depthwise};
}

template <class T> Convolution<T> CpuConv3dLayer::convolution() const {
    const Shape &i = in.shape, &o = out.shape;
    // Channel counts are those of one group: 32 inputs in 4 groups give 8. For a depthwise layer
    // groups() is 1, so the counts stay whole. The steps are the tensors' own, so rows, planes and
    // slices needn't be contiguous.
    Convolution<T> c = {
        .in_channels = i.c / groups(), .in_plane = in.step[dim_c], .in_row = in.step[dim_h],
        .out_channels = o.c / groups(), .out_plane = out.step[dim_c], .out_row = out.step[dim_h],
        .rows = window_axis(i.h, o.h, l.kernel_h, l.stride_h, l.dilation_h, l.pad_h_begin),
        .columns = window_axis(i.w, o.w, l.kernel_w, l.stride_w, l.dilation_w, l.pad_w_begin),
        .border = cpu_pad_modes[l.pad_mode], .depthwise = depthwise,
        .slices = window_axis(i.d, o.d, l.kernel_d, l.stride_d, l.dilation_d, l.pad_d_begin),
        .in_slice = in.step[dim_d], .out_slice = out.step[dim_d]};
    // For bytes the field holds an integer's bits, not a float's value. The bits 0x00000080 pad
    // with 128, whereas the float 128.0, being 0x43000000, would pad with 0.
    if constexpr (is_byte<T>) c.border_value = uint8_t(std::bit_cast<uint32_t>(float{l.pad_value}));
    else c.border_value = l.pad_value;
    return c;
}

// Blocks take any layer that can run, and the other layouts just one group. Plain also needs a
// kernel in the table for this key, and Winograd three adjacent taps with stride 1 on each axis.
// The matrix layout asks no more than the single group.
template <class T> bool CpuConv3dLayer::suits_layout() const {
    if (layout == Conv3dLayout::blocks) return true;
    if (l.group != 1) return false;
    if (layout == Conv3dLayout::plain) return find_conv3d_kernel<T>(layout, key());
    const auto dense_three = [](const Axis& a) { return a.taps == 3 && a.stride == 1 && a.spacing == 1; };
    const Convolution<T> c = convolution<T>();
    if (layout == Conv3dLayout::winograd) return dense_three(c.slices) && dense_three(c.rows) && dense_three(c.columns);
    return layout == Conv3dLayout::matrix;
}

// The templates are defined in this file, so these instantiations are what other users of the
// header link to.
template Convolution<float> CpuConv3dLayer::convolution() const;
template Convolution<uint8_t> CpuConv3dLayer::convolution() const;
template bool CpuConv3dLayer::suits_layout<float>() const;
template bool CpuConv3dLayer::suits_layout<uint8_t>() const;

namespace {
// Stored models have sized the layer's scratch by these numbers: a padded copy of an item, and Winograd's areas.
template <class T> int64_t least_scratch(const CpuConv3dLayer& layer) {
    const Conv3dLayer& l = layer.l;
    const Shape& in = layer.in.shape;
    const int64_t d = int64_t{in.d} + l.pad_d_begin + l.pad_d_end, h = int64_t{in.h} + l.pad_h_begin + l.pad_h_end,
                  w = int64_t{in.w} + l.pad_w_begin + l.pad_w_end, outputs = aligned(layer.out.shape.c, 4);
    // Without padding on any axis the input can be read in place, and the matrix layout counts no
    // copy in either case.
    const bool copies = layer.layout != Conv3dLayout::matrix && (d != in.d || h != in.h || w != in.w);
    // Rows are rounded up to whole vectors: a padded width of 10 floats becomes 12, or 48 bytes,
    // and 10 bytes become 16.
    const int64_t row_bytes = times(aligned(w, is_byte<T> ? 8 : 4), sizeof(T));
    const int64_t copy = copies ? times(times(in.c, d), times(h, row_bytes)) : 0;
    if (layer.layout != Conv3dLayout::winograd) return copy;
    return copy + outputs * 1024 + int64_t{in.c} * (is_byte<T> ? 512 : 1024);
}

template <class T> uint64_t wanted_scratch(const CpuConv3dLayer& layer) {
    // Zero stands for a layer that can't run as stored. No status can be given here, so the
    // refusal is left to the run.
    if (!layer.can_run() || !layer.suits_layout<T>()) return 0;
    const Convolution<T> c = layer.convolution<T>();
    return layer.layout == Conv3dLayout::winograd ? winograd_bytes(c) : staging_bytes(c);
}

uint64_t scratch(TarnNet* net, uint32_t offset) {
    const CpuConv3dLayer layer(net, offset);
    return layer.in.type == DataType::u8 ? wanted_scratch<uint8_t>(layer) : wanted_scratch<float>(layer);
}

// The plain shape describes the weights before packing, and the element count is that of one
// group's blocks times the groups. Winograd's weights are transformed numbers of another type,
// hence the second template argument. The caller checks for null.
template <class T> const T* find_weights(const CpuConv3dLayer& layer, const Convolution<T>& c) {
    const Conv3dLayer& l = layer.l;
    const Shape plain = {layer.out.shape.c, layer.in.shape.c / l.group, l.kernel_h, l.kernel_w, l.kernel_d};
    const auto find = layer.layout == Conv3dLayout::winograd ? packed_weights<T, WinogradNumber<T>> : packed_weights<T>;
    return find(layer.net, layer.offset, plain, times(conv3d_blocks(layer.layout, c).elements(), layer.groups()));
}

// False: PReLU without slopes. An unknown kind is none.
bool find_activation(const CpuConv3dLayer& layer, Activation<float>& activation) {
    const Act kind = Act(layer.l.activation);
    if (kind == Act::relu || kind == Act::relu6 || kind == Act::prelu) activation.kind = kind;
    if (kind == Act::relu6) activation.ceiling = 6;
    if (kind != Act::prelu) return true;
    // Slopes are the last constant: number 1 without a bias and 2 with one. run_item() has already
    // found the weights, so the count is at least 1 and the subtraction can't wrap.
    const uint32_t last = constant_count(layer.net, layer.offset) - 1;
    activation.slopes = constant_data<float>(layer.net, layer.offset, last, layer.out.shape.c);
    return activation.slopes;
}

// From the convolution of the first group.
template <class T> void run_groups(const CpuConv3dLayer& layer, TarnConv3dJob<T> job, int item) {
    // The job was passed by value, so moving its pointers from group to group doesn't affect the
    // caller, and the next item begins at the first group again.
    Convolution<T>& c = job.convolution;
    const WeightBlocks blocks = conv3d_blocks(layer.layout, c);
    for (int group = 0; group < layer.groups(); ++group) {
        // With 8 input channels to a group, group 2 starts at channel 16. A depthwise layer makes
        // a single round from channel 0.
        c.in = ViewOf<T>(layer.in).at(item, group * c.in_channels);
        c.out = ViewOf<T>(layer.out).at(item, group * c.out_channels);
        if (layer.layout == Conv3dLayout::winograd) {
            c.blocks = blocks;
            if constexpr (is_byte<T>) volume_winograd(c, uint8_t(layer.in.zero_point), job.scratch);
            else volume_winograd(c, job.scratch);
        } else {
            find_conv3d_kernel<T>(layer.layout, layer.key())(&job);
        }
        // Weights advance by the packed size of a group, padding of its blocks included, but bias
        // and slopes by its real output channels. Both of those may be absent, and a null pointer
        // must stay null for the kernel to notice.
        c.weights += blocks.elements();
        if (c.bias) c.bias += c.out_channels;
        if (c.activation.slopes) c.activation.slopes += c.out_channels;
    }
}

template <class T> int run_item(const CpuConv3dLayer& layer, const TarnConv3dState& state, int item) {
    using enum Conv3dLayout;
    const uint64_t bytes = wanted_scratch<T>(layer);
    // Wanting 4096 bytes therefore takes an area of 4112. A smaller area isn't refused outright:
    // it passes if it has the size that stored models reserve, and the Scratch below then decides
    // whether there is room.
    const bool in_area = bytes && bytes + 16 <= state.scratch_size;       // a block takes 16 more than it gives
    if (!in_area && least_scratch<T>(layer) > state.scratch_size) return tarn_bad_argument;
    // Asked before suits_layout(), which would also turn down an unknown layout but lead to a
    // different status.
    if (layer.layout != plain && layer.layout != blocks && layer.layout != winograd && layer.layout != matrix)
        return tarn_no_data;
    if (!layer.suits_layout<T>()) return tarn_bad_argument;

    Convolution<T> c = layer.convolution<T>();
    c.weights = find_weights(layer, c);
    if (layer.l.bias_term) c.bias = constant_data<BiasOf<T>>(layer.net, layer.offset, 1, layer.out.shape.c);
    if (!c.weights || (layer.l.bias_term && !c.bias)) return tarn_bad_argument;
    // The requantisation keeps pointers to these three, so they must live until run_groups() is
    // done and can't move into the branch below. Reading the zero point relies on the check above
    // having found the weights.
    const int32_t multiplier = layer.l.int8_multiplier, shift = layer.l.int8_shift,
                  weight_zero_point = uint8_t(constant(layer.net, layer.offset, 0)->zero_point);
    if constexpr (is_byte<T>) {
        if (!is_right_shift(shift)) return tarn_bad_argument;
        c.requantisation = {&multiplier, &shift, &weight_zero_point, false, uint8_t(layer.out.zero_point)};
    } else if (!find_activation(layer, c.activation)) {
        return tarn_bad_argument;
    }

    const Scratch area(layer.net, state.scratch, state.scratch_size, bytes);
    if (!area.data) return tarn_no_room;
    // An output without elements is a success, but no kernel is called for it.
    if (layer.out.items()) run_groups<T>(layer, {c, area.data}, item);
    return tarn_ok;
}
}

int tarn_conv3d_fp32_batch(TarnNet* net, uint32_t state, uint32_t layer, int item) {
    return run_item<float>({net, layer}, *at<TarnConv3dState>(net, state), item);
}

int tarn_conv3d_int8_batch(TarnNet* net, uint32_t state, uint32_t layer, int item) {
    return run_item<uint8_t>({net, layer}, *at<TarnConv3dState>(net, state), item);
}

// The input count is checked before the input is touched, and check_tensors() before its shapes
// are used. Items run in order and the first failure ends the run, leaving the items before it
// written.
int tarn_conv3d_run(TarnNet* net, uint32_t state, uint32_t offset) {
    if (!input_count(net, offset)) return tarn_bad_argument;
    const DataType type = input(net, offset).type;
    if (type != DataType::f32 && type != DataType::u8) return tarn_unsupported;
    // Missing data is reported as a bad argument by this operator; other statuses pass through
    // unchanged.
    if (const int status = check_tensors(net, offset, {.takes_depth = true}))
        return status == tarn_no_data ? tarn_bad_argument : status;
    const CpuConv3dLayer layer(net, offset);
    // can_run() must hold before a driver is called, since run_item() doesn't check it itself. It
    // also makes the input's item count equal to the output's, which the loop counts by.
    if (!net->weights || !layer.can_run() || !has_its_inputs(*at<TarnConv3dState>(net, state), layer.in))
        return tarn_bad_argument;
    const auto driver = type == DataType::u8 ? tarn_conv3d_int8_batch : tarn_conv3d_fp32_batch;
    for (int item = 0; item < layer.out.shape.n; ++item)
        if (const int status = driver(net, state, offset, item)) return status;
    return tarn_ok;
}

constexpr auto tarn_conv3d_state_init = init_state<TarnConv3dState, 0x363>;
constexpr auto tarn_conv3d_prepare = prepare_packed<TarnConv3dState, prepare_scratch<TarnConv3dState>>;

// The record's tag and size have to match what tarn_conv3d_state_init is built with, so a change
// to the state or its number concerns both.
const TarnKernelRecord cpu_kernel_conv3d = {
    .record = {RecordKind::kernel, 0x363, sizeof(TarnConv3dState), tarn_conv3d_state_init, tarn_kernel_noop},
    .prepare = tarn_conv3d_prepare,
    .unprepare = unprepare_scratch<TarnConv3dState>,
    .reshape = reshape_within_plan,
    .run = tarn_conv3d_run,
    .finish = nullptr,
    .host_reshape = nullptr,
    .scratch = scratch,
    .place_scratch = place_scratch<TarnConv3dState>};
}
