// Pooling of a volume: the largest value, or the mean, of each window along D, H and W.
#include "common/check.h"
#include "ops/frame/map.h"
#include "ops/frame/opencl/padding.h"
#include "ops/frame/scratch.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"
#include "ops/windows/global_pooling.h"
#include "ops/windows/largest.h"
#include "ops/windows/pool_finish.h"
#include "ops/windows/pooled_extent.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Pools volumes on the CPU and through OpenCL, and builds the layers for it. Shape inference first
// writes the resolved window and pads into the layer; axes_of then turns them into three axes,
// from which both back ends take their windows and divisors. On the CPU a mean visits each window
// whole, while a maximum goes by rows and needs scratch memory. OpenCL may pad the input in a pass
// of its own before the pooling pass, and a global layer takes a separate kernel that reduces each
// channel to one value.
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
// 32 bytes of head, 76 of settings and 36 reserved; the second condition catches fields that
// change places without changing the size.
static_assert(sizeof(Pooling3dLayer) == 144 && offsetof(Pooling3dLayer, method) == 100);

bool has_pads(const Pooling3dLayer& l) {
    return l.pad_front || l.pad_back || l.pad_top || l.pad_bottom || l.pad_left || l.pad_right;
}

int shape(TarnNet* net, uint32_t offset) {
    Pooling3dLayer& l = *at<Pooling3dLayer>(net, offset);
    const Dims in = dims_of(input(net, offset));
    if (l.global) l.window_d = int32_t(in.d), l.window_h = int32_t(in.h), l.window_w = int32_t(in.w);
    const WindowAxis deep = {in.d, l.window_d, l.stride_d, 1}, down = {in.h, l.window_h, l.stride_h, 1},
                     across = {in.w, l.window_w, l.stride_w, 1};
    if (pads_by_type(l)) {
        if (l.pad_type > 3) return tarn_bad_argument;
        // Settles height and width alone, so the depth pads follow below by the same pad type.
        settle_pads(l, down, across);
        const AxisPads slices = deep.pads(l.pad_type, {l.pad_front, l.pad_back});
        l.pad_front = slices.begin, l.pad_back = slices.end;
    }
    // Has to wait for the settled pads, and covers all three axes, as a pad on one changes the
    // rounding of the others in mode 0.
    const bool padded = has_pads(l);
    const auto extent = [&](const WindowAxis& axis, AxisPads pads) {
        // An axis that its window does not fit gets 0 outputs, and set_five's status is then what
        // the caller sees.
        return axis.fits(axis.in, pads.begin, pads.end) ? pooled_extent(l, axis, pads, padded) : 0;
    };
    const Dims pooled = {in.n, in.c, extent(down, {l.pad_top, l.pad_bottom}), extent(across, {l.pad_left, l.pad_right}),
                         extent(deep, {l.pad_front, l.pad_back})};
    if (const int status = set_five(output(net, offset), pooled)) return status;
    return output_count(net, offset) < 2 ? tarn_ok : set_five(output(net, offset, 1), pooled);
}

// Turns the layer into axes in the order down, across, deep, which work_out_pads unpacks by
// position.
PoolAxes axes_of(const Pooling3dLayer& l, Shape in) {
    const auto axis = [&](int size, int window, int stride, int before, int after) {
        // With window 3 and one pad before the input, the first window holds 2 samples. Its mean
        // divides by 3 where pads count, and by 2 in mode 1.
        const bool counts_pads = l.pad_mode != 1;
        return PoolAxis{size, window, stride, before, counts_pads ? before : 0, counts_pads ? after : 0};
    };
    return {axis(in.h, l.window_h, l.stride_h, l.pad_top, l.pad_bottom),
            axis(in.w, l.window_w, l.stride_w, l.pad_left, l.pad_right),
            axis(in.d, l.window_d, l.stride_d, l.pad_front, l.pad_back)};
}

using State = KernelState<11>;

// Must ask for as much as run() claims, hence the shared formula. An input 4 deep, 8 high and 10
// wide with outputs 5 wide needs 4 · (4 · 8 · 5 + 10) = 680 bytes. Means need none.
uint64_t scratch(TarnNet* net, uint32_t offset) {
    const bool max = PoolKind(at<Pooling3dLayer>(net, offset)->method) != PoolKind::average;
    return max ? largest_scratch(shape_of(input(net, offset)), shape_of(output(net, offset))) : 0;
}

int run(TarnNet* net, uint32_t state_offset, uint32_t offset) {
    const Pooling3dLayer& l = *at<Pooling3dLayer>(net, offset);
    const auto body = [&]<class T>(const ViewOf<T>& in, const ViewOf<T>& out) -> int {
        // Pooling leaves items and channels alone, and the loops go by the output's counts, so a
        // smaller input would be read past its end.
        if (in.shape.n != out.shape.n || in.shape.c != out.shape.c) return tarn_bad_argument;
        const PoolAxes axes = axes_of(l, in.shape);
        if (PoolKind(l.method) == PoolKind::average) {
            // Bytes add the pad byte for each counted pad cell: samples 10 and 20 with one pad of
            // 4 sum to 34, over a count of 3. Float pads add 0 but still count.
            each_window(in, out, axes, [&](const Window<T>& window, T& result) {
                if constexpr (is_byte<T>)
                    result = byte_mean_by_reciprocal(sum_in(window, pad_byte(l)), window.counted());
                else result = mean_in(window);
            });
            return tarn_ok;
        }
        const State& state = *at<State>(net, state_offset);
        const Scratch memory(net, state.scratch, state.scratch_size, largest_scratch(in.shape, out.shape));
        if (!memory.data) return tarn_no_room;
        // NaN, where the window holds one.
        pool_largest(in, out, axes, memory.data, [](auto most, auto v) { return v > most || v != v ? v : most; });
        return tarn_ok;
    };
    return run_as<float, uint8_t>(net, offset, {.takes_depth = true}, body);
}

#pragma pack(push, 1)
// Filled by position in work_out_pads, so the order of the fields matters.
struct Sides {
    int32_t left, right, top, bottom, front, back;
};
struct ClPooling3dState {
    Word tag;
    TarnClKernelSlot kernel;
    ClSidePass padding;
    Sides counted, reached;                   // pads: those of a mean's divisor, and those that windows reach into
    uint8_t reserved[128];

    // Whatever walks the kernels reaches the padding pass through here too; a kernel slot added to
    // the state needs its own visit.
    void each_part(auto& visit) { visit(kernel), padding.each_part(visit); }
};
#pragma pack(pop)
static_assert(sizeof(ClPooling3dState) == 444 && offsetof(ClPooling3dState, reached) == 292);

// Keeps two sets of pads, as windows can overhang the input by cells that a mean does not count,
// such as those from rounding up.
void work_out_pads(const ClLayer& l, ClPooling3dState& state) {
    const Pooling3dLayer& p = l.parameters<Pooling3dLayer>();
    require(std::min({p.pad_top, p.pad_left, p.pad_bottom, p.pad_right, p.pad_front, p.pad_back}) >= 0,
            tarn_bad_argument);
    const auto [down, across, deep] = axes_of(p, l.in());
    const Shape out = l.out();
    const auto beyond = [](const PoolAxis& axis, int64_t windows) {
        // For size 5, window 2 and stride 2 without pads, 3 windows end 1 beyond the input. With 2
        // windows the sum is −1, a sample left over, and becomes 0.
        return int32_t(std::max<int64_t>((windows - 1) * axis.stride + axis.window - axis.pad - axis.size, 0));
    };
    state.counted = {across.counted_before, across.counted_after, down.counted_before,
                     down.counted_after,    deep.counted_before,  deep.counted_after};
    state.reached = {across.pad, beyond(across, out.w), down.pad, beyond(down, out.h), deep.pad, beyond(deep, out.d)};
}

void windows_on_opencl(ClLayer& l, const std::string& name) {
    const Pooling3dLayer& p = l.parameters<Pooling3dLayer>();
    ClPooling3dState& state = l.state<ClPooling3dState>();
    // The pads stay in the state, so a call without shapes goes on with those worked out before.
    if (l.has_shapes()) work_out_pads(l, state);
    const Sides counted = state.counted, reached = state.reached;
    // A maximum must not see a made-up value: zeros would win over −3 and −5. Repeating the edge
    // sample is harmless because finish_pooling refuses windows that lie wholly beside the input.
    const BorderMode border = PoolKind(p.method) == PoolKind::max ? BorderMode::replicate : BorderMode::constant;
    // VolumePads wants top, left, bottom, right, an order unlike that of Sides.
    const VolumePads pads = {{reached.top, reached.left, reached.bottom, reached.right}, reached.front, reached.back};
    const ClTensor source = padded_volume(l, state.padding, border, p.pad_value, pads);
    if (const ClPass pass = l.pass(state.kernel, name)) {
        const ClTensor in = l.in(), out = l.out();
        // Sizes are those of the input before padding, pitches those of the source actually read.
        // The last number says whether padding was enabled, which reached cannot tell: rounding up
        // makes it positive without any stored pads.
        pass.bind(out, {source, in.w, in.h, in.d, source.pitch, source.plane, out, out.d, out.pitch, out.plane,
                        counted.left, counted.right, counted.top, counted.bottom, counted.front, counted.back,
                        reached.left, reached.right, reached.top, reached.bottom, reached.front, reached.back,
                        int32_t(state.padding.enabled != 0)});
    }
}

void on_opencl(ClLayer& l) {
    const Pooling3dLayer& p = l.parameters<Pooling3dLayer>();
    require(PoolKind(p.method) <= PoolKind::average, tarn_bad_argument);
    // The second output, which shape() allows for, has no kernel here.
    require(l.head.outputs.count == 1, tarn_unsupported);
    const std::string method = PoolKind(p.method) == PoolKind::max ? "max" : "ave";
    if (!p.global) {
        // A window of one sample has the same maximum and mean, so its kernel's name leaves the
        // method out.
        const bool picks = p.window_d == 1 && p.window_h == 1 && p.window_w == 1;
        // Depth comes first in both triples: a maximum with window 1×2×2 and stride 1×2×2 is
        // pooling3d_max_k1x2x2_s1x2x2.
        windows_on_opencl(l, "pooling3d" + (picks ? "" : '_' + method) +
                                 kernel_name("_k%dx%dx%d_s%dx%dx%d", p.window_d, p.window_h, p.window_w, p.stride_d,
                                             p.stride_h, p.stride_w));
    } else if (const ClPass pass = l.pass(l.state<ClPooling3dState>().kernel, "global_pooling_" + method)) {
        const ClTensor in = l.in();
        require(!has_pads(p), tarn_bad_argument);
        // The factor makes a sum into a mean: 1/32 for a volume of 2×4×4.
        bind_plane_reduction(l, pass, 1 / float(in.d * in.h * in.w));
    }
    l.convert_constants();
}

void describe_for_opencl(Finishing& f) {
    const Pooling3dLayer& p = f.parameters<Pooling3dLayer>();
    // The global kernels read the input directly, so padding is left off for them.
    f.state<ClPooling3dState>().padding.enabled = !p.global && has_pads(p);
}
}

const TarnOpTypeDescriptor op_desc_type65 = op_type<Pooling3dLayer, 0x252>(65, with_tensors<{1}, one_or_more, shape>);
const TarnKernelRecord cpu_kernel_type65_5d = cpu_kernel<State, 0x364>(run, scratch);
const ClRecord cl_kernel_pooling3d = cl_record<ClPooling3dState, 0x33d>(on_opencl, describe_for_opencl);
const Operator op_pooling3d = {"Pooling3D", &op_desc_type65, {.volume = &cpu_kernel_type65_5d}, {&cl_kernel_pooling3d}};

Tensor pool3d(NetBuilder& b, Tensor x, const Pool3dOptions& o) {
    const bool skips_pads = o.plane.kind == PoolKind::average && !o.plane.count_pads;
    // Skipping pads takes mode 1, and pooled_extent does not round up there.
    require(!skips_pads || o.plane.rounding == PoolRounding::down, tarn_bad_argument);
    const LayerDescription layer = {.inputs = {x}, .passes_range = true, .finish = finish_pooling<Pooling3dLayer>};
    return b.add<Pooling3dLayer>(op_pooling3d, layer, [&](Pooling3dLayer& l) {
        write_pool_options(o.plane, l);
        // Has to follow write_pool_options, which sets the mode from the rounding.
        if (skips_pads) l.pad_mode = 1;
        // The shared options describe a plane, so depth is written here.
        l.window_d = o.window_d, l.stride_d = o.stride_d;
        l.pad_front = o.pad_front, l.pad_back = o.pad_back;
    });
}
}
