// Pooling on OpenCL: a kernel for each window, and work groups that reduce whole planes or whole rows.
#include <algorithm>

#include "ops/frame/opencl/padding.h"
#include "ops/windows/global_pooling.h"
#include "ops/windows/pooling_layer.h"
#include "ops/windows/windows.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Sets up the OpenCL passes of a pooling layer. describe() settles in the state whether the
// windows are whole rows and whether a padded copy is wanted; passes() then chooses between
// reducing planes, reducing rows and a kernel named after the window. The state also keeps the two
// sets of pads, and a call without shapes binds those that are already there.
struct Sides {
    int32_t left, right, top, bottom;
};
struct ClPoolingState {
    Word tag;
    TarnClKernelSlot kernel;
    ClSidePass padding;
    Sides counted, reached;                    // pads: those of a mean's divisor, and those that windows reach into
    uint32_t along_rows;
    uint8_t reserved[124];

    // Shows the visitor the kernel slot and then the parts of the padding pass; a slot added to
    // the state has to be added here too.
    void each_part(auto& visit) { visit(kernel), padding.each_part(visit); }
};
#pragma pack(pop)
static_assert(sizeof(ClPoolingState) == 428 && offsetof(ClPoolingState, along_rows) == 300);

// A stride of 1 downwards gives each input row an output row of its own. The stride across isn't
// asked for, as one window already fills the row.
bool covers_rows(const PoolingLayer& p, const Shape& in) {
    return p.window_w == in.w && p.window_h == 1 && p.stride_h == 1 && !has_pads(p);
}

void pool_planes(ClLayer& l, const std::string& name) {
    const ClPass pass = l.pass(l.state<ClPoolingState>().kernel, name);
    if (!pass) return;
    const ClTensor in = l.in();
    // The factor is one over the number of samples, 1/49 for 7 × 7 with a depth of 1, and is
    // handed over for maxima too.
    bind_plane_reduction(l, pass, 1 / float(in.w * in.h * in.d));
}

void pool_rows(ClLayer& l, const std::string& name) {
    const ClPass pass = l.pass(l.state<ClPoolingState>().kernel, name);
    if (!pass) return;
    const ClTensor in = l.in();
    // along_rows was decided in describe(), so the present input is checked again: a width that no
    // longer equals the window is refused.
    require(covers_rows(l.parameters<PoolingLayer>(), in), tarn_bad_argument);
    bind_row_reduction(l, pass, 1 / float(in.w));
}

void work_out_pads(const ClLayer& l, ClPoolingState& state) {
    const PoolingLayer& p = l.parameters<PoolingLayer>();
    require(std::min({p.pad_top, p.pad_left, p.pad_bottom, p.pad_right}) >= 0, tarn_bad_argument);
    const PoolPads pads = tarn_pooling_effective_pads(l.net, l.offset);
    state.counted = {pads.border_left, pads.border_right, pads.border_top, pads.border_bottom};
    state.reached = {pads.left, pads.right, pads.top, pads.bottom};
}

void pool_windows(ClLayer& l, const std::string& name) {
    const PoolingLayer& p = l.parameters<PoolingLayer>();
    ClPoolingState& state = l.state<ClPoolingState>();
    if (l.has_shapes()) work_out_pads(l, state);
    const Sides counted = state.counted, reached = state.reached;
    // A repeated edge can't raise a maximum, while a mean has to see the pad value.
    const BorderMode border = PoolKind(p.method) == PoolKind::max ? BorderMode::replicate : BorderMode::constant;
    // An end pad below 0 becomes 0 for the copy, but the kernel gets the number as it is. The +
    // makes a temporary int, so that std::max doesn't bind a reference to a packed field.
    const Pads pads = {reached.top, reached.left, std::max(0, +reached.bottom), std::max(0, +reached.right)};
    const ClTensor source = padded_input(l, state.padding, border, p.pad_value, pads);
    if (const ClPass pass = l.pass(state.kernel, name)) {
        const ClTensor in = l.in(), out = l.out();
        require(in.d == 1 && out.d == 1, tarn_unsupported);
        pass.bind(out, {source, out,
                        Int16{in.w, in.h, source.pitch, source.plane, out.pitch, out.plane, counted.left, counted.right,
                              counted.top, counted.bottom, reached.left, reached.right, reached.top, reached.bottom,
                              state.padding.enabled != 0}});
    }
}

std::string window_name(const PoolingLayer& p, const char* method) {
    // One sample is its own maximum and its own mean, so the name for 1 × 1 leaves the method out.
    // A 3 × 3 maximum at stride 2 becomes pooling_max_k3x3_s2x2.
    if (p.window_h == 1 && p.window_w == 1) return kernel_name("pooling_k1x1_s%dx%d", p.stride_h, p.stride_w);
    return kernel_name("pooling_%s_k%dx%d_s%dx%d", method, p.window_h, p.window_w, p.stride_h, p.stride_w);
}

void passes(ClLayer& l) {
    const PoolingLayer& p = l.parameters<PoolingLayer>();
    require(PoolKind(p.method) <= PoolKind::average, tarn_bad_argument);
    require(l.head.outputs.count == 1, tarn_unsupported);      // no kernel tells where the maximum was
    const char* const method = PoolKind(p.method) == PoolKind::max ? "max" : "ave";
    const uint32_t along_rows = l.state<ClPoolingState>().along_rows;
    // The flags are compared with exact values, so a global that is neither 0 nor 1 goes to the
    // windows.
    if (p.global == 1 && along_rows == 0) pool_planes(l, kernel_name("global_pooling_%s", method));
    else if (p.global == 0 && along_rows == 1) pool_rows(l, kernel_name("global_pooling_%s_axis_w", method));
    else pool_windows(l, window_name(p, method));
    l.convert_constants();
}

// Windows are clipped without a padded copy too, only more slowly: pads that a smaller input brings need none.
void describe(Finishing& f) {
    const PoolingLayer& p = f.parameters<PoolingLayer>();
    ClPoolingState& state = f.state<ClPoolingState>();
    state.along_rows = !p.global && covers_rows(p, shape_of(f.in()));
    state.padding.enabled = !p.global && has_pads(p);
}
}

const ClRecord cl_kernel_pooling = cl_record<ClPoolingState, 0x7e>(passes, describe);
}
