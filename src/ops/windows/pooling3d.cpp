// Pooling of a volume: the largest value, or the mean, of each window along D, H and W.
#include <cmath>

#include "common/check.h"
#include "ops/frame/map.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"
#include "ops/windows/pool_finish.h"
#include "ops/windows/pool_window.h"
#include "ops/windows/pooled_extent.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct Pooling3dLayer {
    TarnLayer head;
    uint32_t pad_mode = 0;                    // 0: rounds up; 1: see pad_type, means skip pads; 2 … 4: see ceiling
    uint32_t pad_type = 0;                    // 0 and 3: pads as stored, 1: the output covers the input, 2: none
    float pad_value = 0;                      // 8-bit data: the word's low byte
    uint32_t reserved = 0;
    int32_t window_d = 0, window_h = 0, window_w = 0;
    int32_t stride_d = 0, stride_h = 0, stride_w = 0;
    int32_t pad_front = 0, pad_top = 0, pad_left = 0;
    int32_t pad_bottom = 0, pad_right = 0, pad_back = 0;
    uint32_t global = 0;                      // the window is the whole volume
    uint32_t method = 0;                      // PoolKind
    uint32_t ceiling = 0;
    uint32_t reserved2[9] = {};
};
#pragma pack(pop)
static_assert(sizeof(Pooling3dLayer) == 144 && offsetof(Pooling3dLayer, method) == 100);

int shape(TarnNet* net, uint32_t offset) {
    Pooling3dLayer& l = *at<Pooling3dLayer>(net, offset);
    const Dims in = dims_of(input(net, offset));
    if (l.global) l.window_d = int32_t(in.d), l.window_h = int32_t(in.h), l.window_w = int32_t(in.w);
    const WindowAxis deep = {in.d, l.window_d, l.stride_d, 1}, down = {in.h, l.window_h, l.stride_h, 1},
                     across = {in.w, l.window_w, l.stride_w, 1};
    if (pads_by_type(l)) {
        if (l.pad_type > 3) return tarn_bad_argument;
        settle_pads(l, down, across);
        const AxisPads slices = deep.pads(l.pad_type, {l.pad_front, l.pad_back});
        l.pad_front = slices.begin, l.pad_back = slices.end;
    }
    const bool padded = l.pad_front || l.pad_back || l.pad_top || l.pad_bottom || l.pad_left || l.pad_right;
    const auto extent = [&](const WindowAxis& axis, AxisPads pads) {
        return axis.fits(axis.in, pads.begin, pads.end) ? pooled_extent(l, axis, pads, padded) : 0;
    };
    const Dims pooled = {in.n, in.c, extent(down, {l.pad_top, l.pad_bottom}), extent(across, {l.pad_left, l.pad_right}),
                         extent(deep, {l.pad_front, l.pad_back})};
    if (const int status = set_five(output(net, offset), pooled)) return status;
    return output_count(net, offset) < 2 ? tarn_ok : set_five(output(net, offset, 1), pooled);
}

PoolAxes axes_of(const Pooling3dLayer& l, Shape in) {
    const auto axis = [&](int size, int window, int stride, int before, int after) {
        const bool counts_pads = l.pad_mode != 1;
        return PoolAxis{size, window, stride, before, counts_pads ? before : 0, counts_pads ? after : 0};
    };
    return {axis(in.h, l.window_h, l.stride_h, l.pad_top, l.pad_bottom),
            axis(in.w, l.window_w, l.stride_w, l.pad_left, l.pad_right),
            axis(in.d, l.window_d, l.stride_d, l.pad_front, l.pad_back)};
}

// NaN, where the window holds one.
template <class T> T largest_in(const Window<T>& window) {
    T largest = T(lowest_of<T>);
    window.each([&](T v, ptrdiff_t) { largest = v > largest || std::isnan(float(v)) ? v : largest; });
    return largest;
}

int run(TarnNet* net, uint32_t, uint32_t offset) {
    const Pooling3dLayer& l = *at<Pooling3dLayer>(net, offset);
    const auto body = [&]<class T>(const ViewOf<T>& in, const ViewOf<T>& out) {
        if (in.shape.n != out.shape.n || in.shape.c != out.shape.c) return tarn_bad_argument;
        each_window(in, out, axes_of(l, in.shape), [&](const Window<T>& window, T& result) {
            if (PoolKind(l.method) != PoolKind::average) result = largest_in(window);
            else if constexpr (is_byte<T>)
                result = byte_mean_by_reciprocal(sum_in(window, pad_byte(l)), window.counted());
            else result = mean_in(window);
        });
        return tarn_ok;
    };
    return run_as<float, uint8_t>(net, offset, {.takes_depth = true}, body);
}
}

const TarnOpTypeDescriptor op_desc_type65 = op_type<Pooling3dLayer, 0x252>(65, with_tensors<{1}, one_or_more, shape>);
const TarnKernelRecord cpu_kernel_type65_5d = cpu_kernel<KernelState<11>, 0x364>(run);
const Operator op_pooling3d = {"Pooling3D", &op_desc_type65, {.volume = &cpu_kernel_type65_5d}};

Tensor pool3d(NetBuilder& b, Tensor x, const Pool3dOptions& o) {
    const bool skips_pads = o.plane.kind == PoolKind::average && !o.plane.count_pads;
    require(!skips_pads || o.plane.rounding == PoolRounding::down, tarn_bad_argument);
    const LayerDescription layer = {.inputs = {x}, .passes_range = true, .finish = pad_with_zero_point<Pooling3dLayer>};
    return b.add<Pooling3dLayer>(op_pooling3d, layer, [&](Pooling3dLayer& l) {
        write_pool_options(o.plane, l);
        if (skips_pads) l.pad_mode = 1;
        l.window_d = o.window_d, l.stride_d = o.stride_d;
        l.pad_front = o.pad_front, l.pad_back = o.pad_back;
    });
}
}
