// Convolution on OpenCL with weights that are the layer's last input: a pass takes their gaps out in every forward.
//
// The constants are the bias and the slopes.
#include "ops/convolution/convolution_opencl.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// The dense copy of the weights belongs to the state: its shape is fixed at the plan step and its
// memory is made at the prepare step.
struct ClGivenWeightsState {
    Word tag;
    TarnClKernelSlot kernel, padding, close_gaps;
    TarnTensor padded;
    ClBufferNumber buffer;
    uint32_t is_padded;
    ClOwnTensor weights;                       // C outputs, H inputs of a group, W taps
    uint32_t reserved;
    uint32_t depthwise;
    ClActivation activation;
    uint8_t reserved2[128];

    // A new slot, tensor or buffer has to be added here too, or visitors will pass it by.
    void each_part(auto& visit) {
        visit(kernel), visit(padding), visit(close_gaps);
        visit(padded), visit(buffer), visit(weights);
    }
};
#pragma pack(pop)
static_assert(sizeof(ClGivenWeightsState) == 596 && offsetof(ClGivenWeightsState, depthwise) == 456);

// Decides both the work size in dense_weights() and the alignment in make_room(), which have to
// agree on the layout of the copy.
bool is_pointwise(const ConvolutionLayer& p) { return p.kernel_h == 1 && p.kernel_w == 1; }

// Binds the pass that copies them, and returns the copy.
ClTensor dense_weights(const ClLayer& l, const ClPass& pass, ClOwnTensor& record) {
    const ConvolutionLayer& p = l.parameters<ConvolutionLayer>();
    const ClTensor in = l.in(), given = l.in(l.head.inputs.count > 1 ? 1 : 0), out = l.out();
    require(p.group > 0 && in.c % p.group == 0 && out.c % p.group == 0, tarn_bad_argument);
    const int32_t inputs = in.c / p.group;
    require(given.h == p.kernel_h && given.w == p.kernel_w && given.d == 1, tarn_bad_argument);
    // Only the product counts, so n and c may split it in any way. With 16 inputs, 32 outputs and
    // 2 groups, inputs is 8 and the product must be 256; a window of 3 by 3 then gives the shape
    // 1, 32, 8, 9.
    require(int64_t{given.n} * given.c == int64_t{out.c} * inputs, tarn_bad_argument);
    const Shape shape = {1, out.c, inputs, given.h * given.w};
    // The plan writes down type and shape, and the other steps only compare. Weights that later
    // change either are refused, because the memory was made for the planned ones.
    if (l.step == ClLayer::Step::plan) record.type = l.type, write_shape(shape, record.dims);
    require(record.type == l.type && shape_of(record) == shape, tarn_bad_argument);
    record.layout = TarnLayout::plain;         // so its pitches are those of its memory, whatever the model says
    const ClTensor dense = {shape, tarn_cl_tensor_memory(record), int32_t(tarn_cl_tensor_row_pitch(&record)),
                            int32_t(tarn_cl_tensor_plane_size(&record))};
    // A pointwise window takes four outputs to a column, rounded up: 10 outputs make 3 columns.
    // Other windows have a row for each output and a column for each input.
    const Shape work = is_pointwise(p) ? Shape{.h = inputs, .w = (out.c + 3) / 4} : Shape{.h = out.c, .w = inputs};
    pass.bind(work, {given, dense,
                     Int8{given.w, given.h, inputs, out.c, given.pitch, given.plane, dense.pitch, dense.plane}});
    return dense;
}

void make_room(ClOwnTensor& weights, const ConvolutionLayer& p) {
    const Shape shape = shape_of(weights);
    weights.device = tarn_cl_mem_create_image2d(weights.type, uint32_t(shape.w), uint32_t(shape.h), uint32_t(shape.c),
                                                is_pointwise(p) ? ClAlignment{1, 4, 4} : ClAlignment{});
    require(weights.device != nullptr, tarn_no_room);
}

// The other two passes are bound inside the main kernel's block, because each yields a tensor that
// this kernel reads: the padded source and the dense weights.
void passes(ClLayer& l) {
    const ConvolutionLayer& p = l.parameters<ConvolutionLayer>();
    ClGivenWeightsState& state = l.state<ClGivenWeightsState>();
    const ClPass padding = state.is_padded ? l.pass(state.padding, border_kernel("padding", p.border_mode)) : ClPass{};
    const ClPass close_gaps = l.pass(state.close_gaps, "nchw_to_oihw");
    if (const ClPass pass = l.pass(state.kernel, convolution_kernel(p, state.depthwise))) {
        const ClTensor in = l.in();
        const ClTensor source = padding ? l.temporary(state.padded, state.buffer, with_pads(in, pads_of(p))) : in;
        if (padding) bind_border(padding, in, source, p.border_mode, p.pad_value, pads_of(p));
        check_window(l, source, {.by_kernel = pads_itself(p, state.depthwise), .by_pass = state.is_padded != 0});
        const ClTensor weights = dense_weights(l, close_gaps, state.weights);
        bind_window(l, pass, source, l.out(), weights, p.group, state.activation, 0);
    }
    // This has to follow dense_weights(), which checks the shape and sets the layout that the
    // memory is made for.
    if (l.step == ClLayer::Step::prepare) make_room(state.weights, p);
    l.convert_constants();
}

void describe(Finishing& f) {
    const ConvolutionLayer& p = f.parameters<ConvolutionLayer>();
    ClGivenWeightsState& state = f.state<ClGivenWeightsState>();
    // It must go before the vectors are stored: the bias moves from place 1 to 0 and the slopes
    // from 2 to 1, the places used below.
    f.constants.erase(f.constants.begin());    // it stands for the weights
    store_vector(f, 0, p.bias_term);
    store_vector(f, 1, Act(p.activation) == Act::prelu);
    state.activation = ClActivation::of(p.activation);
    const Bordering bordering = choose_bordering(f);
    // The field depthwise records that the kernel makes the border itself; passes() hands it on to
    // choose the kernel and to check the window.
    state.depthwise = bordering.by_kernel, state.is_padded = bordering.by_pass;
}
}

const ClRecord cl_kernel_convolution_oihw = cl_record<ClGivenWeightsState, 0x280>(passes, describe);
}
