// Convolution on OpenCL: a kernel for each window, behind a pass that adds the border. Depthwise ones need none.
#include "ops/convolution/convolution_opencl.h"

#include "engine/opencl/programs.h"
#include "ops/frame/window.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// describe fills in activation, depthwise and padding.enabled, and passes relies on them. The size
// and the offset of activation are asserted below, so a new field has to come out of reserved.
struct ClConvolutionState {
    Word tag;
    TarnClKernelSlot kernel;
    ClSidePass padding;
    ClActivation activation;
    uint32_t depthwise;
    uint8_t reserved[124];

    void each_part(auto& visit) { visit(kernel), padding.each_part(visit); }
};
#pragma pack(pop)
static_assert(sizeof(ClConvolutionState) == 404 && offsetof(ClConvolutionState, activation) == 268);

constexpr const char* whole_plane = "depthwise_full_conv";

// The pads are part of the name, in the order left, right, top, bottom: 1, 1, 0 and 2 end it in
// _p1x1x0x2.
std::string depthwise_name(const ConvolutionLayer& p) {
    return window_name("depthwise_conv", p) +
           kernel_name("_p%dx%dx%dx%d", p.pad_left, p.pad_right, p.pad_top, p.pad_bottom);
}

// 32 groups over 32 channels in and 64 out are grouped, but not depthwise. A single group with one
// channel in and out passes, so callers that need real groups test for them as well.
bool is_depthwise(TarnNet* net, uint32_t layer) {
    const int32_t groups = at<ConvolutionLayer>(net, layer)->group;
    return groups == input(net, layer).dims[dim_c] && groups == output(net, layer).dims[dim_c];
}

// One window for each channel, which covers its plane.
bool covers_plane(const ClLayer& l) {
    // The input is measured before its border is added: 5 columns with a pad of 1 on both sides
    // match a kernel 7 wide. Sums are taken in 64 bits so that large pads can't overflow.
    const ConvolutionLayer& p = l.parameters<ConvolutionLayer>();
    const Shape in = shape_of(input(l.net, l.offset));
    return is_depthwise(l.net, l.offset) && int64_t{p.pad_left} + in.w + p.pad_right == p.kernel_w &&
           int64_t{p.pad_top} + in.h + p.pad_bottom == p.kernel_h;
}

// The weights of such a window come to lie like a tensor.
void lay_out_weights(const ClLayer& l) {
    // The weights go through host memory: they are read from where conversion put them, and
    // written into a 3D image with one block for each group.
    const ConvolutionLayer& p = l.parameters<ConvolutionLayer>();
    require(p.group > 0 && p.kernel_h > 0 && p.kernel_w > 0, tarn_bad_argument);
    const ClTensor stored = l.weights(0, p.group, 1, int64_t{p.kernel_h} * p.kernel_w);
    const ClCopyShape shape = {element_size(l.type), uint32_t(p.kernel_w), uint32_t(p.kernel_h), 1, uint32_t(p.group)};
    // The host copy keeps the plane distance of the stored weights, so one set of pitches
    // describes both sides of the read.
    const ClPitches dense = {shape.row_length, uint32_t(stored.plane), uint32_t(stored.plane)};
    std::vector<std::byte> copy(shape.element_size * dense.plane * shape.blocks);
    require(!tarn_cl_mem_read(shape, stored.memory, dense, copy.data(), dense), tarn_no_room);

    TarnTensor& weights = *constant(l.net, l.offset, 0);
    // The contents are in the host copy by now, so the old memory can go before the image is made,
    // and the device needn't hold both.
    tarn_cl_mem_destroy(stored.memory);
    weights.device = tarn_cl_mem_create_image3d(l.type, shape.row_length, shape.rows, shape.blocks, {4, 4, 4});
    // Rows and planes are rounded up to multiples of four: a 7 × 7 window gets a pitch of 8 and a
    // plane of 64.
    const uint32_t pitch = round_up(shape.row_length, 4), plane = pitch * round_up(shape.rows, 4);
    require(!tarn_cl_mem_write(shape, copy.data(), dense, tarn_cl_tensor_memory(weights), {pitch, plane, plane}),
            tarn_no_room);
}

// The weights of a window that covers the source, as prepare has left them.
ClTensor laid_out_weights(const ClLayer& l, const ClTensor& source) {
    // The window is as large as the source with its border, so the stored height times width must
    // equal the source's. Type, shape and extents are then set on a local copy of the tensor.
    require(l.head.constants.count > 0 && covers_plane(l), tarn_bad_argument);
    TarnTensor weights = *constant(l.net, l.offset, 0);
    require(int64_t{weights.dims[dim_h]} * weights.dims[dim_w] == int64_t{source.h} * source.w, tarn_bad_argument);
    const Shape planes = {1, source.c, source.h, source.w};
    weights.type = l.type;
    write_shape(planes, weights.dims);
    set_extents(weights, planes);
    return l.own(weights);
}

// The border comes first, as its result is the source that the window is checked against and bound
// to. The kernel is then one for the whole plane or the one that convolution_kernel names.
void passes(ClLayer& l) {
    const ConvolutionLayer& p = l.parameters<ConvolutionLayer>();
    ClConvolutionState& state = l.state<ClConvolutionState>();
    require(l.head.inputs.count == 1 && l.head.outputs.count == 1, tarn_unsupported);
    const ClTensor source = padded_input(l, state.padding, p.border_mode, p.pad_value, pads_of(p));

    // A kernel that makes its own border has the flag set, and rules out the one for whole planes,
    // which expects a source with the border in it.
    const bool is_whole = l.chose(state.kernel, whole_plane, state.depthwise != 1 && covers_plane(l));
    if (const ClPass pass = l.pass(state.kernel, is_whole ? whole_plane : convolution_kernel(p, state.depthwise))) {
        const ClTensor out = l.out();
        check_window(l, source, {.by_kernel = !is_whole && pads_itself(p, state.depthwise),
                                 .by_pass = state.padding.enabled != 0});
        const ClTensor weights = is_whole ? laid_out_weights(l, source) : checked_weights(l, p, source, out);
        bind_window(l, pass, source, out, weights, p.group, state.activation);
    }
    l.convert_constants();
    // This rearranges what convert_constants leaves, so it has to follow it. It is kept to the
    // prepare step because it replaces the weights' memory, and a repeat would read the image as
    // if it were the earlier layout.
    if (is_whole && l.step == ClLayer::Step::prepare) lay_out_weights(l);
}

void describe(Finishing& f) {
    ClConvolutionState& state = f.state<ClConvolutionState>();
    state.activation = store_window_constants(f, f.parameters<ConvolutionLayer>());
    const Bordering bordering = choose_bordering(f);
    // The flag says that the kernel makes the border, not that the layer is depthwise: a depthwise
    // layer with a border of ones gets 0 here.
    state.depthwise = bordering.by_kernel, state.padding.enabled = bordering.by_pass;
}
}

const ClRecord cl_kernel_convolution = cl_record<ClConvolutionState, 0x7b>(passes, describe);

// The name comes from the same depthwise_name that choose_bordering looked up, so the kernel that
// runs is the one whose source was found.
std::string convolution_kernel(const ConvolutionLayer& p, uint32_t depthwise) {
    return pads_itself(p, depthwise) ? depthwise_name(p) : window_name(p.group >= 2 ? "group_conv" : "conv", p);
}

Bordering choose_bordering(const Finishing& f) {
    const ConvolutionLayer& p = f.parameters<ConvolutionLayer>();
    const bool pads_with_zeros = p.border_mode == BorderMode::constant && p.pad_value == 0;
    // The source is looked up last, after the cheaper tests. If no kernel has exactly these pads,
    // by_kernel is false and a pass makes the border instead.
    const bool by_kernel = p.group >= 2 && is_depthwise(f.net, f.layer) && pads_with_zeros &&
                           tarn_cl_source(depthwise_name(p).c_str(), 0, nullptr);
    return {by_kernel, !by_kernel && may_have_border(p)};
}

void check_window(const ClLayer& l, const Shape& source, Bordering bordering) {
    const ConvolutionLayer& p = l.parameters<ConvolutionLayer>();
    // A pass on top of such a kernel would add the border twice.
    if (bordering.by_kernel) return require(!bordering.by_pass && is_depthwise(l.net, l.offset), tarn_bad_argument);
    // Without a pass the pads must be zero, since nobody would add them. With one, source is
    // already the larger plane that the window has to fit.
    require((bordering.by_pass || !has_pads(p)) && window_fits(p, source), tarn_bad_argument);
}
}
