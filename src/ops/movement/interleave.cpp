// Interleave: joins tensors like a concat, but takes their channels in turn.
//
// More than two inputs are a chain: each link alternates the channels of the result so far with those of the next
// input, then appends the rest of the longer one.
#include "ops/frame/byte_finish.h"
#include "ops/frame/byte_map.h"
#include "ops/frame/opencl/record.h"
#include "ops/frame/requantise.h"
#include "ops/frame/run.h"
#include "ops/frame/shape_rules.h"
#include "ops/movement/concat_layer.h"
#include "ops/movement/movement.h"
#include "ops/operators.h"

namespace ops {
namespace {
using InterleaveLayer = ConcatLayer;          // but it appends no constant

// Joins tensors so that their channels alternate. The shape rule sums the lengths along the axis
// and takes the other extents from the first input; the kernels compare the inputs themselves. For
// bytes, the finishing step first works out the multipliers and the shift that the CPU run needs.
// The CPU writes two inputs straight into the output, while OpenCL joins two at a time in a chain,
// with temporaries between the links.
int shape(TarnNet* net, uint32_t offset) {
    const uint32_t axis = uint32_t(at<InterleaveLayer>(net, offset)->axis);
    if (axis >= dimensions) return tarn_bad_argument;
    Dims joined = dims_of(input(net, offset));
    for (uint32_t i = 1; i < input_count(net, offset); ++i) joined[axis] += dims_of(input(net, offset, i))[axis];
    // Only a join along D needs the rule for five dimensions.
    return (axis == dim_d ? set_five : set_four)(output(net, offset), joined);
}

int run(TarnNet* net, uint32_t, uint32_t layer) {
    const InterleaveLayer& l = *at<InterleaveLayer>(net, layer);
    if (l.axis != dim_c || input_count(net, layer) != 2) return tarn_unsupported;
    return move_as<float, uint8_t>(net, layer, {}, [&](const TensorView&, const TensorView& out) {
        const bool bytes = out.type == DataType::u8;
        if (bytes && !is_shift(l.shift)) return tarn_bad_argument;
        for (const int i : {0, 1}) {
            const TensorView from = view(input(net, layer, size_t(i)));
            // Input i owns every second channel from i on. Of 5 channels, input 0 gets (5 + 1) / 2
            // = 3, at 0, 2 and 4, and input 1 gets 5 / 2 = 2, at 1 and 3.
            const TensorView to = out.part(dim_c, i, (out.shape.c + 1 - i) / 2, 2);
            // So the first input must have as many channels as the second, or one more.
            if (from.shape != to.shape) return tarn_bad_argument;
            if (bytes) requantise(from, to, l.multipliers[i], l.shift);
            else copy(from, to);
        }
        return tarn_ok;
    });
}

void finish(Finishing& f) {
    InterleaveLayer& l = f.parameters<InterleaveLayer>();
    if (!is_quantised(f.out().type))
        return require(f.backend != Backend::cpu || Act(l.activation) == Act::none, tarn_unsupported);
    // Bytes get no separate activation step, so the output's range has to bring about its effect.
    require_implied_by_range(f, Act(l.activation));
    const std::vector<double> ratios = input_ratios(f, std::size(l.multipliers));
    // All inputs share one shift, so it is chosen from all the ratios before any multiplier is
    // computed with it.
    l.shift = shift_for(ratios);
    for (size_t i = 0; i < ratios.size(); ++i) l.multipliers[i] = multiplier(ratios[i], l.shift);
}

// Seven links join up to eight inputs. The number sizes the arrays of the state, so changing it
// moves the offsets asserted below.
constexpr uint32_t most_links = 7;

#pragma pack(push, 1)
// Each link but the last writes to a temporary, described by a result and a buffer number with the
// link's index. The last writes to the layer's output, hence one fewer of both.
struct ClInterleaveState {
    Word tag;
    TarnClKernelSlot links[most_links];
    TarnTensor results[most_links - 1];       // of all links but the last
    ClBufferNumber buffers[most_links - 1];
    ClActivation activation;
    uint8_t reserved[128];

    void each_part(auto& visit) { visit(links), visit(results), visit(buffers); }
};
#pragma pack(pop)
static_assert(sizeof(ClInterleaveState) == 1340 && offsetof(ClInterleaveState, activation) == 1204);

void on_opencl(ClLayer& l) {
    ClInterleaveState& state = l.state<ClInterleaveState>();
    const uint32_t links = l.head.inputs.count - 1;
    // One input gives no link and is refused. A count of 0 would wrap to a huge unsigned number
    // and fail the upper bound.
    require(links >= 1 && links <= most_links && l.parameters<InterleaveLayer>().axis == dim_c, tarn_bad_argument);
    ClTensor so_far;
    for (uint32_t i = 0; i < links; ++i) {
        const ClPass pass = l.pass(state.links[i], "shuffle_channel_concat");
        if (!pass) continue;
        // The chain starts with input 0. Inputs of 2, 2 and 3 channels give a temporary of 4 after
        // the first link and the output of 7 after the second.
        const ClTensor first = i ? so_far : l.in(0), second = l.in(i + 1);
        require(second.shape() == Shape{first.n, second.c, first.h, first.w, first.d}, tarn_bad_argument);
        const Shape joined = {first.n, first.c + second.c, first.h, first.w, first.d};
        const bool is_last = i + 1 == links;
        so_far = is_last ? l.out_like(joined) : l.temporary(state.results[i], state.buffers[i], joined);
        // Only the last link activates; otherwise channels from early inputs would be activated
        // once for every link they pass.
        const ClActivation activation = is_last ? state.activation : ClActivation{};
        const ClTensor slopes = l.slopes(0, joined.c, activation.code);
        pass.bind(joined, {first, second, so_far, slopes, +activation.bound,
                           Int8{first.pitch, first.plane, second.pitch, second.plane, so_far.pitch, so_far.plane,
                                slopes.plane, int32_t(activation.code)},
                           Int4{first.c, second.c, joined.d}});
    }
    l.convert_constants();
}

void describe_for_opencl(Finishing& f) {
    const uint32_t activation = f.parameters<InterleaveLayer>().activation;
    // The activation is put into the state here, where the last link finds it.
    f.state<ClInterleaveState>().activation = ClActivation::of(activation);
    store_vector(f, 0, Act(activation) == Act::prelu);
}
}

const TarnOpTypeDescriptor op_desc_type40 = op_type<InterleaveLayer, 0xf2>(40, with_tensors<one_or_more, {1}, shape>);
const TarnKernelRecord cpu_kernel_type40 = cpu_kernel<KernelState<9>, 0x267>(run);
const ClRecord cl_kernel_shuffle_channel_concat = cl_record<ClInterleaveState, 0x283>(on_opencl, describe_for_opencl);
const Operator op_interleave = {
    "Interleave", &op_desc_type40, {&cpu_kernel_type40, &cpu_kernel_type40}, {&cl_kernel_shuffle_channel_concat}};

Tensor interleave(NetBuilder& b, const std::vector<Tensor>& inputs, Act act, Floats slopes) {
    LayerDescription layer = {.inputs = inputs, .finish = finish};
    // Only prelu has slopes to bring along; they are given by channel of the joined output.
    if (act == Act::prelu) layer.constants.push_back(by_channel(Role::like_data, slopes));
    return b.add<InterleaveLayer>(op_interleave, layer, [&](InterleaveLayer& l) { l.activation = uint32_t(act); });
}
}
