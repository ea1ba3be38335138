// Reshape: the same elements in the same order, under other extents.
//
// Two targets that make no sense as extents ask for an axis of length 1 to be taken out, or put in.
#include <algorithm>

#include "common/check.h"
#include "ops/frame/opencl/target.h"
#include "ops/frame/run.h"
#include "ops/frame/scratch.h"
#include "ops/frame/shape_rules.h"
#include "ops/movement/movement.h"
#include "ops/movement/rearrange.h"
#include "ops/movement/rearrange_vulkan.h"
#include "ops/movement/reindex.h"
#include "ops/operators.h"

namespace ops {
namespace {
constexpr int32_t as_input = 0, what_remains = -1;            // targets other than extents
using Targets = std::array<int32_t, 4>;
constexpr Targets squeeze_mark = {-1, -2, -3, -4}, unsqueeze_mark = {-4, -3, -2, -1};

#pragma pack(push, 1)
struct ReshapeLayer {
    TarnLayer head;
    int32_t target[4] = {1, 1, 1, 1};         // N, C, H, W
    TarnLayout order = TarnLayout{1};         // nhwc: elements count channels last; ncdhw, ndhwc: the output has a D
    int32_t target_d = 1;                     // or the axis to take out or put in
    uint32_t reserved[7] = {};
};
#pragma pack(pop)
static_assert(sizeof(ReshapeLayer) == 84 && offsetof(ReshapeLayer, order) == 48);

// Axes behind the one that goes move up.
int take_axis_out(size_t axis, const Dims& in, TarnTensor& out) {
    Dims result = in;
    if (in.is_volume()) {
        if (in[volume_axes[axis]] != 1) return tarn_bad_argument;
        for (size_t k = 0; k < 4; ++k) result[k] = in[volume_axes[k < axis ? k : k + 1]];
        result.d = 1;
    } else if (in[axis] == 1) {
        for (size_t k = axis; k < 4; ++k) result[k] = in[k + 1];
    } else if (in[volume_axes[axis]] != 1) {  // counted as in a volume it has length 1: nothing moves
        return tarn_bad_argument;
    }
    return set_five(out, result);
}

// The result is a volume, unless a W of 1 can make way.
int put_axis_in(size_t axis, const Dims& in, TarnTensor& out) {
    if (in.is_volume()) return tarn_bad_argument;
    const auto extent = [&](size_t k) { return k == axis ? 1 : in[k < axis ? k : k - 1]; };
    Dims result = in;
    for (size_t k = 0; k < dimensions; ++k) result[in.w == 1 ? k : size_t(volume_axes[k])] = extent(k);
    return set_five(out, result);
}

int to_targets(const ReshapeLayer& l, const Dims& in, TarnTensor& out) {
    Dims result = {l.target[dim_n], l.target[dim_c], l.target[dim_h], l.target[dim_w], l.target_d};
    int64_t known = 1;
    for (size_t k = 0; k < dimensions; ++k) {
        if (result[k] == as_input) result[k] = in[k];
        if (result[k] == what_remains) continue;
        if (result[k] < 1) return tarn_bad_argument;
        known = extent_product({known, result[k]});
    }
    for (size_t k = 0; k < dimensions; ++k)
        if (result[k] == what_remains) result[k] = extent_product({in.n, in.c, in.h, in.w, in.d}) / known;
    if (l.target_d == as_input) return set_four(out, result);
    if (l.order == TarnLayout::ncdhw || l.order == TarnLayout::ndhwc) return set_five(out, result);
    return set_shape(out, result.n, extent_product({result.c, result.d}), result.h, result.w);
}

int shape(ReshapeLayer& l, const Dims& in, TarnTensor& out) {
    const Targets targets = {l.target[dim_n], l.target[dim_c], l.target[dim_h], l.target[dim_w]};
    if (targets != squeeze_mark && targets != unsqueeze_mark) return to_targets(l, in, out);
    const size_t axis = size_t(l.target_d);
    if (axis >= dimensions) return tarn_bad_argument;
    return targets == squeeze_mark ? take_axis_out(axis, in, out) : put_axis_in(axis, in, out);
}

// Counted as N, C, D, H, W, this view's elements come as N, D, H, W, C.
TensorView channels_last(const TensorView& view) { return view.permuted({dim_n, dim_d, dim_w, dim_c, dim_h}); }

// A stored plan may give both tensors one block. The elements then wait on the heap.
int copy_in_place(TarnNet* net, const TensorView& from, const TensorView& to) {
    const Scratch block(net, 0, 0, from.shape.elements() * element_size(from.type));
    if (!block.data) return tarn_no_room;
    const TensorView waiting = TensorView{block.data, from.type, from.shape}.dense();
    copy(from, waiting);
    return copy_in_order(waiting, to);
}

int run(TarnNet* net, uint32_t, uint32_t layer) {
    const bool last = at<ReshapeLayer>(net, layer)->order == TarnLayout::nhwc;
    const auto body = [&](const TensorView& in, const TensorView& out) -> int {
        const TensorView from = last ? channels_last(in) : in, to = last ? channels_last(out) : out;
        if (in.data != out.data) return copy_in_order(from, to);
        if (in.type == DataType::f16) return tarn_unsupported;
        const bool regroups_floats = in.type == DataType::f32 && in.shape.n != out.shape.n;
        return last || regroups_floats ? copy_in_place(net, from, to) : tarn_bad_argument;
    };
    return move_as<float, Half, uint8_t>(net, layer, {.takes_depth = true}, body);
}

// From an ordinary tensor to a volume, or back.
int run_5d(TarnNet* net, uint32_t, uint32_t layer) {
    const auto body = [&](const TensorView& in, const TensorView& out) -> int {
        using enum TarnLayout;
        const TarnLayout from = input(net, layer).layout, to = output(net, layer).layout;
        const bool crosses = (from == nchw && to == ncdhw) || (from == ncdhw && to == nchw);
        return crosses && in.data != out.data ? copy_in_order(in, out) : tarn_unsupported;
    };
    return move_as<float, uint8_t>(net, layer, {.takes_depth = true}, body);
}

// Where planes stay as they are, the output may be the input's memory under another name.
#pragma pack(push, 1)
struct ClReshapeState : ClOneKernel {
    uint32_t is_alias;
    uint8_t reserved[124];
};
#pragma pack(pop)
static_assert(sizeof(ClReshapeState) == 204);

bool keeps_planes(const Shape& in, const Shape& out) {
    return in.h == out.h && in.w == out.w && in.elements() == out.elements();
}

// A smaller input fills fewer planes where the layer names their size and leaves another extent open. The marks move
// other axes for a length of 1.
bool may_refill_planes(const ReshapeLayer& l) {
    const bool is_open = std::ranges::count(l.target, what_remains) || l.target_d == what_remains;
    return is_open && (l.target[dim_h] != as_input || l.target[dim_w] != as_input);
}

void on_opencl(ClLayer& l) {
    const bool last = l.parameters<ReshapeLayer>().order == TarnLayout::nhwc;
    if (!l.state<ClReshapeState>().is_alias) return reshape_on_opencl(l, last ? "reshape_hwc" : "reshape_chw");
    if (l.step == ClLayer::Step::prepare)
        std::memcpy(output(l.net, l.offset).extent, l.record_in().extent, sizeof(TarnTensor::extent));
    if (l.step != ClLayer::Step::bind) return;
    const ClTensor in = l.in(), out = l.out();
    require(in.memory == out.memory && keeps_planes(in, out), tarn_bad_argument);
}

void describe_for_opencl(Finishing& f) {
    const ReshapeLayer& l = f.parameters<ReshapeLayer>();
    if (l.order == TarnLayout::nhwc || may_refill_planes(l)) return;
    if (!keeps_planes(shape_of(f.in()), shape_of(f.out()))) return;
    f.state<ClReshapeState>().is_alias = 1;
    share_slot(f);
}

Tensor describe(NetBuilder& b, Tensor x, const Targets& targets, int32_t target_d, TarnLayout order) {
    const Tensor y = b.add<ReshapeLayer>(op_reshape, {.inputs = {x}, .passes_range = true}, [&](ReshapeLayer& l) {
        for (size_t k = 0; k < targets.size(); ++k) l.target[k] = targets[k];
        l.target_d = target_d;
        l.order = order;
    });
    return b.fix(y, {.layout = b.shape(y).d > 1 ? TarnLayout::ncdhw : TarnLayout::nchw});
}

void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const VulkanTensor in = layer.in(), out = layer.out();
    require(in.shape().elements() == out.shape().elements(), tarn_bad_argument);
    VulkanMove move = {.shader = shader_for(layer, "reshape"),
                       .constants = layer.parameters<ReshapeLayer>().order == TarnLayout::nhwc,
                       .words = both_extents(in, out),
                       .local = by_eight_channels(out)};
    const auto ranked = [](const VulkanTensor& t) { return VulkanWords{t.d < 2 ? 3 : 4, t.w, t.h, t.d, t.c}; };
    if (is_quantised(layer.type)) move.words = {ranked(in), ranked(out)}, move.local = fitted_to_the_shape;
    move_on_vulkan(layer, state, move);
}
}

const TarnOpTypeDescriptor op_desc_reshape = op_type<ReshapeLayer, 0x25>(10, one_to_one<shape>, tarn_op_return_one);
const TarnKernelRecord cpu_kernel_reshape = cpu_kernel<KernelState<2>, 0xfe>(run);
const TarnKernelRecord cpu_kernel_reshape_5d = cpu_kernel<KernelState<2>, 0x365>(run_5d);
const ClRecord cl_kernel_reshape = cl_record<ClReshapeState, 0x11d>(on_opencl, describe_for_opencl);
const VulkanKernel vk_kernel_reshape = vulkan_kernel<on_vulkan, 0x3b5, 56>();
const VulkanKernel vk_kernel_reshape_quant = vulkan_kernel<on_vulkan, 0x421, 88>();
const Operator op_reshape = {
    "Reshape", &op_desc_reshape, {&cpu_kernel_reshape, &cpu_kernel_reshape, &cpu_kernel_reshape_5d},
    {&cl_kernel_reshape}, {&vk_kernel_reshape, &vk_kernel_reshape_quant}};

Tensor reshape(NetBuilder& b, Tensor x, Shape target, ElementOrder order) {
    using enum TarnLayout;
    const bool last = order == ElementOrder::channels_last;
    require(!last || (target.d == 1 && b.record(x).layout != ncdhw), tarn_unsupported);
    const TarnLayout counted_as = last ? nhwc : target.d != 1 ? ncdhw : nchw;
    return describe(b, x, {target.n, target.c, target.h, target.w}, target.d, counted_as);
}

Tensor squeeze(NetBuilder& b, Tensor x, int axis) { return describe(b, x, squeeze_mark, axis, TarnLayout::nchw); }
Tensor unsqueeze(NetBuilder& b, Tensor x, int axis) { return describe(b, x, unsqueeze_mark, axis, TarnLayout::nchw); }
}
