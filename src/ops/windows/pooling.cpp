// Pooling: the largest value, or the mean, of each window of a plane.
#include <algorithm>

#include "common/check.h"
#include "ops/frame/opencl/record.h"
#include "ops/frame/pads.h"
#include "ops/frame/shape_rules.h"
#include "ops/frame/vulkan/kernel.h"
#include "ops/operators.h"
#include "ops/windows/pool_finish.h"
#include "ops/windows/pooled_extent.h"
#include "ops/windows/pooling_layer.h"
#include "ops/windows/windows.h"

namespace ops {
namespace {
// Settles the windows and pads of a plane's pooling layer, sizes its outputs, and builds such
// layers from options. Shape inference writes the resolved window and pads back into the layer,
// and the kernels' pads and the finishing checks are read from there, so it has to run before
// both. The builder refuses pairs of options that the layer's fields cannot tell apart, then
// leaves a second round of checks to the finishing step, where shapes, types and the back end are
// known.
int shape(TarnNet* net, uint32_t offset) {
    PoolingLayer& l = *at<PoolingLayer>(net, offset);
    const TarnTensor& in = input(net, offset);
    if (l.global) l.window_h = in.dims[dim_h], l.window_w = in.dims[dim_w];
    const WindowAxis down = {in.dims[dim_h], l.window_h, l.stride_h, 1},
                     across = {in.dims[dim_w], l.window_w, l.stride_w, 1};
    if (pads_by_type(l)) {
        if (l.pad_type > 3) return tarn_bad_argument;
        settle_pads(l, down, across);
    }
    // Comes after the pads are settled, since those chosen by type replace the stored ones.
    if (!down.fits(down.in, l.pad_top, l.pad_bottom) || !across.fits(across.in, l.pad_left, l.pad_right))
        return tarn_bad_argument;
    // One pad on either axis changes the rounding of both in mode 0.
    const bool padded = l.pad_top || l.pad_left || l.pad_bottom || l.pad_right;
    TarnTensor& out = output(net, offset);
    if (const int status = set_shape(out, in.dims[dim_n], in.dims[dim_c],
                                     pooled_extent(l, down, {l.pad_top, l.pad_bottom}, padded),
                                     pooled_extent(l, across, {l.pad_left, l.pad_right}, padded)))
        return status;
    // The second output, of indices, has one entry for each pooled value.
    if (output_count(net, offset) >= 2) std::copy_n(out.dims, dimensions, output(net, offset, 1).dims);
    return tarn_ok;
}
}

PoolPads tarn_pooling_effective_pads(TarnNet* net, uint32_t offset) {
    const PoolingLayer& l = *at<PoolingLayer>(net, offset);
    // Pads are taken as they stand, and the last four are 0. Mode 0 never comes this way, even
    // with stored_pads set.
    if (l.pad_mode == 1 || (l.pad_mode && l.stored_pads))
        return {l.pad_left, l.pad_right, l.pad_top, l.pad_bottom, 0, 0, 0, 0};
    const int32_t (&x)[dimensions] = input(net, offset).dims, (&y)[dimensions] = output(net, offset).dims;
    // The far pad is how much the last window overhangs, so the output's shape must be set. For 5
    // columns, window 2, stride 2 and 3 outputs it is 2 · 2 − 5 − 0 + 2 = 1. It goes below 0 where
    // the last columns are left over.
    return {l.pad_left, (y[dim_w] - 1) * l.stride_w - x[dim_w] - l.pad_left + l.window_w,
            l.pad_top, (y[dim_h] - 1) * l.stride_h - x[dim_h] - l.pad_top + l.window_h,
            l.pad_left, l.pad_right, l.pad_top, l.pad_bottom};
}

const TarnOpTypeDescriptor op_desc_pooling = op_type<PoolingLayer, 4>(3, with_tensors<{1}, one_or_more, shape>);
const Operator op_pooling = {
    "Pooling", &op_desc_pooling, {&cpu_kernel_pooling, &cpu_kernel_pooling}, {&cl_kernel_pooling},
    {&vk_kernel_pooling, &vk_kernel_pooling_quant}};

// Layers say less than the options: some pairs of these have no words there.
static void require_one_meaning(const PoolOptions& o) {
    require(!o.whole_plane || !has_pads(o.pad), tarn_bad_argument);
    const bool inside = o.pad_mode == PadMode::stored && o.rounding == PoolRounding::up_inside;
    if (inside && has_pads(o.pad)) {
        // Rounding up inside becomes pad mode 0, in which stored_pads is not heeded.
        require(o.kind == PoolKind::max || o.count_pads, tarn_bad_argument);
        // pooled_extent drops one window at most. With 4 rows, window 2, stride 1 and 4 pads after
        // them, windows would start at rows 4, 5 and 6, all beyond the input.
        require(o.pad.bottom <= o.window.h && o.pad.right <= o.window.w, tarn_bad_argument);
    } else if (inside && !o.whole_plane) {
        // Without pads no window is dropped at all: 5 rows with window 1 and stride 3 would give a
        // third window, at row 6.
        require(o.stride.h <= o.window.h && o.stride.w <= o.window.w, tarn_bad_argument);
    }
    // Pads by type become pad mode 1, which has no way to count them.
    require(o.pad_mode != PadMode::same || o.kind == PoolKind::max || !o.count_pads, tarn_bad_argument);
}

// The CPU's routine for this window divides by 9 at the borders too, whatever the layer says.
static bool divides_by_nine(const PoolingLayer& l) {
    return PoolKind(l.method) == PoolKind::average && l.window_h == 3 && l.window_w == 3 && l.stride_h == 1 &&
           l.stride_w == 1;
}

static std::vector<Tensor> describe(NetBuilder& b, Tensor x, const PoolOptions& o, int outputs) {
    require_one_meaning(o);
    // Runs later than this function, so it holds copies of the options and of the output count.
    const auto finish = [=](Finishing& f) {
        finish_pooling<PoolingLayer>(f);
        const PoolingLayer& l = f.parameters<PoolingLayer>();
        // Asks the layer for its pads, not the options, as shape() may have worked them out from
        // the pad type.
        const bool on_cpu = f.backend == Backend::cpu, samples_alone = !o.count_pads && has_pads(l);
        require(outputs == 1 || !on_cpu || !is_quantised(f.in().type), tarn_unsupported);
        require(!on_cpu || !samples_alone || !divides_by_nine(l), tarn_unsupported);
    };
    const LayerDescription description = {.inputs = {x}, .outputs = outputs, .passes_range = true, .finish = finish};
    return b.add_layer(op_pooling, description, [&](void* layer) {
        PoolingLayer& l = *static_cast<PoolingLayer*>(layer);
        write_pool_options(o, l);
        // Set apart from write_pool_options, which also serves a layer without this field.
        l.stored_pads = !o.count_pads;
    });
}

Tensor pool(NetBuilder& b, Tensor x, const PoolOptions& options) { return describe(b, x, options, 1)[0]; }
std::vector<Tensor> pool_with_index(NetBuilder& b, Tensor x, const PoolOptions& options) {
    return describe(b, x, options, 2);
}
}
