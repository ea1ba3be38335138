// Pooling: the largest value, or the mean, of each window of a plane.
//
// Common windows run over a padded copy, without a test for borders; a window that has no routine of its own, or that
// is larger than its input, goes to the one that clips.
#include <algorithm>
#include <limits>

#include "ops/frame/opencl/record.h"
#include "ops/frame/padded_copy.h"
#include "ops/frame/run.h"
#include "ops/frame/scratch.h"
#include "ops/frame/vulkan/kernel.h"
#include "ops/operators.h"
#include "ops/windows/pooled_extent.h"
#include "ops/windows/pooling_layer.h"
#include "ops/windows/windows.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct PoolState {
    Word tag;
    uint32_t scratch, scratch_size;
    uint32_t reserved[6];
};
#pragma pack(pop)
static_assert(sizeof(PoolState) == 36);

int shape(TarnNet* net, uint32_t offset) {
    if (!offset) return tarn_ok;
    if (input_count(net, offset) != 1 || output_count(net, offset) < 1) return tarn_bad_argument;
    PoolingLayer& l = *at<PoolingLayer>(net, offset);
    const TarnTensor& in = input(net, offset);
    if (l.global) l.window_h = in.dims[dim_h], l.window_w = in.dims[dim_w];
    const WindowAxis down = {in.dims[dim_h], l.window_h, l.stride_h, 1},
                     across = {in.dims[dim_w], l.window_w, l.stride_w, 1};
    if (pads_by_type(l)) {
        if (l.pad_type > 3) return tarn_bad_argument;
        settle_pads(l, down, across);
    }
    if (!down.fits(down.in, l.pad_top, l.pad_bottom) || !across.fits(across.in, l.pad_left, l.pad_right))
        return tarn_bad_argument;
    const bool padded = l.pad_top || l.pad_left || l.pad_bottom || l.pad_right;
    TarnTensor& out = output(net, offset);
    if (const int status = set_shape(out, in.dims[dim_n], in.dims[dim_c],
                                     pooled_extent(l, down, {l.pad_top, l.pad_bottom}, padded),
                                     pooled_extent(l, across, {l.pad_left, l.pad_right}, padded)))
        return status;
    if (output_count(net, offset) >= 2) std::copy_n(out.dims, dimensions, output(net, offset, 1).dims);
    return tarn_ok;
}
}

PoolPads tarn_pooling_effective_pads(TarnNet* net, uint32_t offset) {
    const PoolingLayer& l = *at<PoolingLayer>(net, offset);
    if (l.pad_mode == 1 || (l.pad_mode && l.stored_pads))
        return {l.pad_left, l.pad_right, l.pad_top, l.pad_bottom, 0, 0, 0, 0};
    const int32_t (&x)[dimensions] = input(net, offset).dims, (&y)[dimensions] = output(net, offset).dims;
    return {l.pad_left, (y[dim_w] - 1) * l.stride_w - x[dim_w] - l.pad_left + l.window_w,
            l.pad_top, (y[dim_h] - 1) * l.stride_h - x[dim_h] - l.pad_top + l.window_h,
            l.pad_left, l.pad_right, l.pad_top, l.pad_bottom};
}

// One item. The input may be the padded copy: padded sizes are those of its rows and columns.
struct TarnPoolKernelArgs {
    const float* in;
    int32_t in_h, in_w, channels, padded_h, padded_w, in_plane;
    float* out;
    int32_t out_c, out_h, out_w, out_plane;
    PoolKind kind;
    PoolPads pads;
    int32_t window_h, window_w, stride_h, stride_w;
};

namespace {
// What a window covers along one axis: samples of the input, and how many a mean counts.
struct Span {
    int from, to, counted;
};
Span span(int i, int stride, int window, int size, int pad, int border_begin, int border_end) {
    const int start = i * stride - pad, end = std::min(start + window, size + border_end);
    return {std::max(start, 0), std::min(end, size), end - std::max(start, -border_begin)};
}
constexpr float lowest = std::numeric_limits<float>::lowest();
}

int tarn_pool_generic_f32(const TarnPoolKernelArgs* a) {
    if (a->kind != PoolKind::max && a->kind != PoolKind::average) return tarn_bad_argument;
    const PoolPads& p = a->pads;
    for (int c = 0; c < a->channels; ++c) {
        const float* const in = a->in + ptrdiff_t{c} * a->in_plane;
        float* out = a->out + ptrdiff_t{c} * a->out_plane;
        for (int y = 0; y < a->out_h; ++y) {
            const Span rows = span(y, a->stride_h, a->window_h, a->in_h, p.top, p.border_top, p.border_bottom);
            for (int x = 0; x < a->out_w; ++x, ++out) {
                const Span columns = span(x, a->stride_w, a->window_w, a->in_w, p.left, p.border_left, p.border_right);
                float largest = lowest, sum = 0;
                for (int i = rows.from; i < rows.to; ++i)
                    for (int j = columns.from; j < columns.to; ++j) {
                        const float v = in[ptrdiff_t{i} * a->in_w + j];
                        largest = std::max(largest, v);
                        sum += v;
                    }
                *out = a->kind == PoolKind::max ? largest
                                                : sum / float(std::max(1, rows.counted) * std::max(1, columns.counted));
            }
        }
    }
    return tarn_ok;
}

// One result for each channel. Four sums side by side, the same four on every processor.
int tarn_pool_global_f32(const TarnPoolKernelArgs* a) {
    const int size = a->in_h * a->in_w;
    if (a->in_h < 1 || a->in_w < 1 || a->channels != a->out_c || !a->in || !a->out) return tarn_bad_argument;
    for (int c = 0; c < a->channels; ++c) {
        const float* const in = a->in + ptrdiff_t{c} * a->in_plane;
        float part[4] = {}, most[4] = {lowest, lowest, lowest, lowest};
        const auto add = [&](int i, int lane) {
            part[lane] += in[i];
            most[lane] = std::max(most[lane], in[i]);
        };
        const int whole = size / 4 * 4;
        for (int i = 0; i < whole; i += 4)
            for (int lane = 0; lane < 4; ++lane) add(i + lane, lane);
        for (int i = whole; i < size; ++i) add(i, i - whole);
        a->out[ptrdiff_t{c} * a->out_plane] = a->kind == PoolKind::max
                                                  ? *std::max_element(most, most + 4)
                                                  : ((part[0] + part[1]) + (part[2] + part[3])) / float(size);
    }
    return tarn_ok;
}

namespace {
// Windows known to the compiler, over input without borders.
template <int height, int width, int stride> void pool_window(const TarnPoolKernelArgs* a) {
    const PoolPads& p = a->pads;
    constexpr bool ninth = height == 3 && stride == 1;        // borders count like any other sample here
    for (int c = 0; c < a->channels; ++c)
        for (int y = 0; y < a->out_h; ++y) {
            const float* const in = a->in + ptrdiff_t{c} * a->in_plane + ptrdiff_t{y} * stride * a->padded_w;
            float* const out = a->out + ptrdiff_t{c} * a->out_plane + ptrdiff_t{y} * a->out_w;
            // With the window unrolled, the loop along the row becomes vector code.
            const auto fold = [&](float start, auto&& with) {
                for (int x = 0; x < a->out_w; ++x) {
                    float result = start;
                    _Pragma("GCC unroll 8") for (int i = 0; i < height; ++i)
                        _Pragma("GCC unroll 8") for (int j = 0; j < width; ++j)
                            result = with(result, in[ptrdiff_t{i} * a->padded_w + x * stride + j]);
                    out[x] = result;
                }
            };
            if (a->kind == PoolKind::max) {
                fold(lowest, [](float largest, float v) { return std::max(largest, v); });
                continue;
            }
            fold(0, [](float sum, float v) { return sum + v; });
            const int rows = ninth ? 3 : span(y, stride, height, a->in_h, p.top, p.border_top, p.border_bottom).counted;
            for (int x = 0; x < a->out_w; ++x) {
                const int columns =
                    ninth ? 3 : span(x, stride, width, a->in_w, p.left, p.border_left, p.border_right).counted;
                out[x] /= float(std::max(1, rows * columns));
            }
        }
}

struct PoolWindow {
    int height, width, stride;
    bool max, average;
    void (*run)(const TarnPoolKernelArgs*);
};
constexpr PoolWindow pool_windows[] = {
    {2, 2, 2, true, true, pool_window<2, 2, 2>},
    {3, 3, 2, true, true, pool_window<3, 3, 2>},
    {3, 3, 1, true, true, pool_window<3, 3, 1>},
    {5, 5, 1, true, false, pool_window<5, 5, 1>},
    {5, 4, 4, false, true, pool_window<5, 4, 4>},
};

bool has_pads(const PoolPads& p) { return std::max({p.left, p.right, p.top, p.bottom}) > 0; }

TarnPoolKernelArgs arguments(TarnNet* net, uint32_t offset, const ViewOf<float>& in, const ViewOf<float>& out) {
    const PoolingLayer& l = *at<PoolingLayer>(net, offset);
    const PoolPads p = tarn_pooling_effective_pads(net, offset);
    TarnPoolKernelArgs a = {};
    a.in = static_cast<const float*>(in.data);
    a.in_h = in.shape.h, a.in_w = in.shape.w, a.channels = in.shape.c, a.in_plane = int32_t(in.step[dim_c]);
    // Without pads the windows read the input itself, whose rows may go on beyond the last window.
    const bool padded = has_pads(p);
    a.padded_h = in.shape.h + (padded ? p.top + p.bottom : 0), a.padded_w = in.shape.w + (padded ? p.left + p.right : 0);
    a.out = static_cast<float*>(out.data);
    a.out_c = out.shape.c, a.out_h = out.shape.h, a.out_w = out.shape.w, a.out_plane = int32_t(out.step[dim_c]);
    a.kind = PoolKind(l.method);
    a.pads = p;
    a.window_h = l.window_h, a.window_w = l.window_w, a.stride_h = l.stride_h, a.stride_w = l.stride_w;
    return a;
}

const PoolWindow* find_window(PoolKind kind, Extent window, Extent stride) {
    for (const PoolWindow& w : pool_windows)
        if (w.height == window.h && w.width == window.w && w.stride == stride.h && w.stride == stride.w &&
            (kind == PoolKind::max ? w.max : w.average))
            return &w;
    return nullptr;
}

// Null: none has this shape, or the windows reach beyond the pads.
const PoolWindow* find_window(const TarnPoolKernelArgs& a) {
    const PoolWindow* const w = find_window(a.kind, {a.window_h, a.window_w}, {a.stride_h, a.stride_w});
    return w && (a.out_h - 1) * w->stride + w->height <= a.padded_h && (a.out_w - 1) * w->stride + w->width <= a.padded_w
               ? w : nullptr;
}

uint32_t padded_plane(const TarnPoolKernelArgs& a) { return uint32_t(a.padded_h * a.padded_w); }

// A smaller input may have pads where this one has none: those that a layer works out, or that rounding up adds.
uint64_t scratch(TarnNet* net, uint32_t offset) {
    const PoolingLayer& l = *at<PoolingLayer>(net, offset);
    const bool by_type = pads_by_type(l), own_pads = by_type && l.pad_type == 1;
    const bool stored_pads = !own_pads && std::max({l.pad_top, l.pad_left, l.pad_bottom, l.pad_right}) > 0;
    const bool rounds_up = !by_type && (l.pad_mode == 0 || l.ceiling);
    const Shape in = shape_of(input(net, offset));
    constexpr int largest_window = 5;
    const bool small_plane = l.global && (own_pads || stored_pads);       // its window shrinks with the input
    if (!small_plane && (l.global || !(own_pads || stored_pads || rounds_up) ||
                         !find_window(PoolKind(l.method), {l.window_h, l.window_w}, {l.stride_h, l.stride_w})))
        return 0;
    const auto padded = [&](int64_t size, int64_t begin, int64_t end) {
        return size + (stored_pads ? std::abs(begin) + std::abs(end) : 0) + largest_window;
    };
    return uint64_t(times(times(padded(in.h, l.pad_top, l.pad_bottom), padded(in.w, l.pad_left, l.pad_right)), in.c)) *
           sizeof(float);
}

// The largest values, and where in the plane they are: the first of several.
int largest_with_index(TarnNet* net, uint32_t offset, const TarnPoolKernelArgs& a, const ViewOf<float>& in, const ViewOf<float>& out) {
    if (a.kind != PoolKind::max) return tarn_unsupported;
    const TarnTensor& z = output(net, offset, 1);
    const ViewOf<float> index = view(z);
    if (!std::equal(z.dims, z.dims + 4, output(net, offset).dims)) return tarn_bad_argument;
    if (!index.data) return tarn_no_data;
    for (int n = 0; n < out.shape.n; ++n)
        for (int c = 0; c < out.shape.c; ++c)
            for (int y = 0; y < out.shape.h; ++y)
                for (int x = 0; x < out.shape.w; ++x) {
                    const Span rows = span(y, a.stride_h, a.window_h, a.in_h, a.pads.top, 0, 0);
                    const Span columns = span(x, a.stride_w, a.window_w, a.in_w, a.pads.left, 0, 0);
                    float largest = lowest;
                    int place = 0;
                    for (int i = rows.from; i < rows.to; ++i)
                        for (int j = columns.from; j < columns.to; ++j)
                            if (const float v = in.at(n, c)[i * a.in_w + j]; v > largest)
                                largest = v, place = i * a.in_w + j;
                    out.at(n, c)[y * out.shape.w + x] = largest;
                    index.at(n, c)[y * out.shape.w + x] = float(place);
                }
    return tarn_ok;
}
}

int tarn_pool_run_f32(TarnNet* net, uint32_t state_offset, uint32_t offset) {
    const ViewOf<float> in = view(input(net, offset)), out = view(output(net, offset));
    TarnPoolKernelArgs a = arguments(net, offset, in, out);
    const PoolPads& p = a.pads;
    if (in.shape.n != out.shape.n || in.shape.c != out.shape.c || (a.kind != PoolKind::max && a.kind != PoolKind::average))
        return tarn_bad_argument;
    if (output_count(net, offset) == 2) return largest_with_index(net, offset, a, in, out);
    if (has_pads(p) && std::min({p.left, p.right, p.top, p.bottom}) < 0) return tarn_bad_argument;

    const PoolWindow* const window = find_window(a);
    if (!window) {
        const int large = a.kind == PoolKind::max ? 5 : 4;
        const bool whole = a.in_h == a.window_h && a.in_w == a.window_w && a.out_h == 1 && a.out_w == 1 && !has_pads(p) &&
                           std::min(a.in_h, a.in_w) >= large;
        for (int n = 0; n < out.shape.n; ++n) {
            a.in = in.at(n, 0), a.out = out.at(n, 0);
            if (const int status = whole ? tarn_pool_global_f32(&a) : tarn_pool_generic_f32(&a)) return status;
        }
        return tarn_ok;
    }
    const PoolState& state = *at<PoolState>(net, state_offset);
    const Scratch copy(net, state.scratch, state.scratch_size,
                       has_pads(p) ? size_t{padded_plane(a)} * size_t(a.channels) * sizeof(float) : 0);
    if (!copy.data) return tarn_no_room;
    for (int n = 0; n < out.shape.n; ++n) {
        a.in = in.at(n, 0), a.out = out.at(n, 0);
        if (has_pads(p)) {
            float* const padded = reinterpret_cast<float*>(copy.data);
            TarnPadArgs pad = {};
            pad.src = a.in, pad.src_plane = int32_t(in.step[dim_c]);
            pad.channels = uint32_t(a.channels), pad.height = a.in_h, pad.width = a.in_w;
            pad.mode = a.kind == PoolKind::max;
            pad.pad_top = p.top, pad.pad_left = p.left, pad.pad_bottom = p.bottom, pad.pad_right = p.right;
            pad.dst = padded, pad.dst_plane = int32_t(padded_plane(a));
            deconv_pad_input_f32(&pad);
            a.in = padded;
            a.in_plane = int32_t(padded_plane(a));
        }
        window->run(&a);
    }
    return tarn_ok;
}

int tarn_pool_run(TarnNet* net, uint32_t state, uint32_t layer) {
    const TarnTensor& x = input(net, layer);
    if (x.type != TarnDataType::f32) return tarn_unsupported;
    if (!x.host) return 100;
    if (const int status = check_floats(net, layer)) return status;
    return tarn_pool_run_f32(net, state, layer);
}

const TarnOpTypeDescriptor op_desc_pooling = op_type<PoolingLayer, 4>(3, shape);
const TarnKernelRecord cpu_kernel_pooling = cpu_kernel<PoolState, 0x6e>(tarn_pool_run, scratch);
const Operator op_pooling = {
    "Pooling", &op_desc_pooling, {&cpu_kernel_pooling, &cpu_kernel_pooling},
    {&cl_kernel_pooling}, {&vk_kernel_pooling}};

static std::vector<Tensor> describe(NetBuilder& b, Tensor x, const PoolOptions& o, int outputs) {
    return b.add_layer(op_pooling, {.inputs = {x}, .outputs = outputs, .passes_range = true}, [&](void* layer) {
        PoolingLayer& l = *static_cast<PoolingLayer*>(layer);
        l.pad_mode = o.pad_mode != PadMode::stored ? 1 : o.rounding == PoolRounding::up_inside ? 0 : 2;
        l.pad_type = uint32_t(o.pad_mode);
        l.window_h = o.window.h, l.window_w = o.window.w;
        l.stride_h = o.stride.h, l.stride_w = o.stride.w;
        l.pad_top = o.pad.top, l.pad_left = o.pad.left, l.pad_bottom = o.pad.bottom, l.pad_right = o.pad.right;
        l.global = o.whole_plane;
        l.method = uint32_t(o.kind);
        l.ceiling = o.rounding == PoolRounding::up;
        l.stored_pads = !o.count_pads;
    });
}

Tensor pool(NetBuilder& b, Tensor x, const PoolOptions& options) { return describe(b, x, options, 1)[0]; }
std::vector<Tensor> pool_with_index(NetBuilder& b, Tensor x, const PoolOptions& options) { return describe(b, x, options, 2); }
}
