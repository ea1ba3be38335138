// The convolution's packed record on the CPU: windows of 1 x 1 and 3 x 3, with weights in the order in which tiles read
// them. It works in the net's workspace tensor. No other record takes over a layer that it refuses.
#include <cfloat>

#include "ops/convolution/cpu_layer.h"
#include "ops/convolution/winograd.h"
#include "ops/frame/run.h"
#include "ops/frame/workspace_tensor.h"

namespace ops {
#pragma pack(push, 1)
// The assertion below holds this to 40 bytes; with 8-byte pointers that is 4 + 4 + 8 + 4 + 20. The
// kernel record at the end states the same size.
struct TarnPackedConvState {
    Word tag;
    uint32_t scratch;
    SortedGroups* sorted;
    int32_t inputs;                   // that the weights are for
    uint32_t reserved[5];

    static constexpr uint32_t scratch_size = 0;       // it has the workspace tensor
};
#pragma pack(pop)
static_assert(sizeof(TarnPackedConvState) == 40);

// Null means that the packed record doesn't take the layer. Floats and halves need a pad value of
// 0 and an activation no higher than PReLU; bytes may have another pad value, but not per_channel.
const PackedPath* packed_path(const CpuConvLayer& layer, TarnLayout layout) {
    const ConvolutionLayer& l = layer.l;
    const bool real = layer.in.type == DataType::f32 || layer.in.type == DataType::f16;
    const bool suits_type = real ? l.pad_value == 0 && int32_t(l.activation) <= int32_t(Act::prelu)
                                 : layer.in.type == DataType::u8 && !l.per_channel;
    if (!suits_type || l.border_mode != BorderMode::constant || l.out_channel_blocks != 1 || layer.groups() != 1)
        return nullptr;
    // For regular windows the layout of the stored weights decides: 3 x 3 with stride 1 has both a
    // transformed and a packed path.
    return find_packed_path(layer.depthwise, window(l), layout);
}

// Stored models have sized their workspace tensor by these numbers.
uint64_t least_workspace(const CpuConvLayer& layer, const PackedPath& path) {
    // Added on top of each path's number, in bytes.
    constexpr int64_t spare = 1024;
    const bool bytes = layer.in.type == DataType::u8;
    const int64_t inputs = layer.in.shape.c, outputs = layer.out.shape.c;
    // Widened before the pads are added, so that the sum can't overflow; a negative width counts
    // as 0.
    const int64_t width = std::max<int64_t>(0, int64_t{layer.in.shape.w} + layer.l.pad_left + layer.l.pad_right);
    const auto by_path = [&]() -> int64_t {
        // Floats 10 wide with pads of 1 and 1 make 12, so 28 * 12 + 1024 = 1360 bytes in all.
        if (path.depthwise) return bytes ? 7 * aligned(width, 8) : 28 * aligned(width, 4);
        if (path.layout == TarnLayout::packed_1x1) return 512 << 10;
        if (path.layout == TarnLayout::packed_3x3) return (bytes ? 54 : 288) * inputs;
        if (path.layout == TarnLayout::packed_3x3_stride_2) return (bytes ? 156 : 672) * inputs;
        // What remains is the transformed path. Floats with 8 inputs and 16 outputs need 1536 * 16
        // + 1536 * 8 = 36864 bytes, before the spare ones.
        return 1536 * aligned(outputs, 4) + (bytes ? 768 * aligned(inputs, 4) + 256 : 1536 * aligned(inputs, 4));
    };
    return uint64_t(by_path() + spare);
}

uint64_t wanted_workspace(const CpuConvLayer& layer, const PackedPath& path) {
    // This is what the kernel works in for these shapes, and what run() asks for.
    // least_workspace() only decides whether the layer is accepted.
    return with_conv_type(layer.in.type, [&]<class T> { return packed_workspace_bytes(layer.planes<T>(), path); });
}

namespace {
const PackedPath* accepted_path(const CpuConvLayer& layer) {
    // The one test behind takes_packed_record(), run() and sort_groups(), so they agree on the
    // path. It needs a workspace tensor that is large enough, and weights that are a constant.
    const TarnTensor* const workspace = workspace_tensor(layer.net);
    const TarnTensor* const weights = constant(layer.net, layer.offset, 0);
    const PackedPath* const path = workspace && weights ? packed_path(layer, weights->layout) : nullptr;
    return path && least_workspace(layer, *path) <= workspace_bytes(*workspace) ? path : nullptr;
}

template <class T> const T* find_weights(const CpuConvLayer& layer, const PackedPath& path) {
    if (path.depthwise) return weight_data<T>(layer.net, layer.offset, layer.weight_count());
    // Transformed weights are stored as WinogradNumber<T>, not as T, so they are looked up by
    // another element type.
    const bool transformed = path.layout == TarnLayout::winograd_3x3;
    const auto find = transformed ? packed_weights<T, WinogradNumber<T>> : packed_weights<T>;
    // Blocks can make the stored count differ from that of the plain shape, so the lookup gets the
    // count of the blocked layout.
    const WeightBlocks blocks = weight_blocks(type_of<T>, path.layout, layer.out.shape.c, layer.in.shape.c);
    return find(layer.net, layer.offset, layer.weight_shape(), blocks.elements());
}

// False: PReLU without slopes.
template <class T> bool find_activation(const CpuConvLayer& layer, PackedConvArgs<T>& args) {
    const Act kind = Act(layer.l.activation);
    args.activation = int32_t(kind);
    // Without ReLU6 the limit is the largest float, or for halves the default ceiling of their
    // Activation.
    args.clamp_max = kind == Act::relu6 ? 6 : std::is_same_v<T, float> ? FLT_MAX : Activation<T>().ceiling;
    if (kind != Act::prelu) return true;
    // Slopes are the last constant, so the index holds with or without a bias before them.
    args.slopes = constant_data<T>(layer.net, layer.offset, constant_count(layer.net, layer.offset) - 1, args.out_c);
    return args.slopes;
}

template <class T> int run(const CpuConvLayer& layer, const TarnPackedConvState& state) {
    const PackedPath* const path = accepted_path(layer);
    // Layers that this record can't take give tarn_unsupported; faults in the layer's own data
    // give tarn_bad_argument further down.
    if (!path || !workspace_tensor(layer.net)->host || layer.lacks_arithmetic()) return tarn_unsupported;
    if (!layer.can_run() || !has_its_inputs(state, layer.in)) return tarn_bad_argument;

    // Staging stays null, since the entries add the border themselves.
    PackedConvArgs<T> args = {layer.planes<T>(), 0, 0, nullptr, nullptr, nullptr};
    // packed_path() accepts only layers whose groups() is 1, so group 0 is the only one.
    args.sorted = of_group(state.sorted, 0);
    args.weights = find_weights<T>(layer, *path);
    if (!args.weights || !layer.find_bias(args)) return tarn_bad_argument;
    // A regular path would count any flag but 0. Clearing the pointer keeps a flag of 2, say, from
    // adding a bias.
    if (!layer.depthwise && args.bias_flag != 1) args.bias = nullptr;
    const LayerRequantisation requantisation(layer);
    args.requantisation = requantisation.numbers();
    // Bytes skip find_activation(), so their activation stays 0, which packed_convolution() takes
    // as none.
    if (is_byte<T> ? !is_right_shift(requantisation.shift) : !find_activation(layer, args)) return tarn_bad_argument;

    // This object has to outlive the loop, as the kernels work in its data.
    const LayerWorkspace workspace(layer.net, layer.offset, wanted_workspace(layer, *path));
    if (workspace.status) return workspace.status;
    args.workspace = workspace.data;
    for (int n = 0; n < layer.out.items(); ++n) {
        // An entry does all channels of one item, so only the two data pointers change from item
        // to item.
        args.src = ViewOf<T>(layer.in).at(n, 0);
        args.dst = ViewOf<T>(layer.out).at(n, 0);
        path->entry<T>()(&args);
    }
    return tarn_ok;
}

// Transformed weights are in order already.
SortedGroups sort_groups(const CpuConvLayer& layer, const TarnPackedConvState&) {
    const PackedPath* const path = accepted_path(layer);
    if (!path || path->layout == TarnLayout::winograd_3x3) return {};
    PackedConvArgs<uint8_t> args = {layer.planes<uint8_t>(), 0, 0, nullptr, nullptr, nullptr};
    args.weights = find_weights<uint8_t>(layer, *path);
    const LayerRequantisation requantisation(layer);
    // Set before packed_convolution(), which copies the numbers into the Convolution that gets
    // sorted.
    args.requantisation = requantisation.numbers();
    if (!args.weights) return {};
    // Built by the same function that the entry uses, so the sorted weights follow the blocks in
    // which the entry reads them.
    return {SortedWeights(packed_convolution(args, *path))};
}
}

bool takes_packed_record(TarnNet* net, uint32_t offset) {
    // Weights that come as an input make a second input, so such layers are refused here.
    if (input_count(net, offset) != 1 || output_count(net, offset) != 1) return false;
    const CpuConvLayer layer(net, offset);
    return layer.in.type == layer.out.type && accepted_path(layer);
}

constexpr auto tarn_conv_packed_init = init_state<TarnPackedConvState, 0x36f>;
constexpr auto tarn_conv_packed_prepare =
    prepare_packed<TarnPackedConvState, prepare_convolution<TarnPackedConvState, sort_groups>>;
constexpr auto tarn_conv_packed_reshape = reshape_within_plan;

int tarn_conv_packed_run(TarnNet* net, uint32_t state, uint32_t layer) {
    // run_as() picks T for the layer; the views it offers go unused, because run() reads them from
    // its own CpuConvLayer.
    return run_as<float, Half, uint8_t>(net, layer, {}, [&]<class T>(const TensorView&, const TensorView&) {
        return run<T>({net, layer}, *at<TarnPackedConvState>(net, state));
    });
}

// The scratch members are null because the workspace tensor takes their place, in line with a
// scratch_size of 0.
const TarnKernelRecord cpu_kernel_convolution_packed = {
    .record = {RecordKind::kernel, 0x36f, sizeof(TarnPackedConvState), tarn_conv_packed_init, tarn_kernel_noop},
    .prepare = tarn_conv_packed_prepare,
    .unprepare = unprepare_convolution<TarnPackedConvState>,
    .reshape = tarn_conv_packed_reshape,
    .run = tarn_conv_packed_run,
    .finish = nullptr,
    .host_reshape = nullptr,
    .scratch = nullptr,
    .place_scratch = nullptr};
}
