// Convolution with a window of 3 × 3 on OpenCL, by Winograd's tiles (winograd.cl): of planes, or of volumes.
//
// The weights are transformed once, in prepare. Tiles and their sums are floats in every net.
#include <optional>

#include "ops/convolution/conv3d_opencl.h"
#include "ops/convolution/convolution_opencl.h"

namespace ops {
namespace {
// A tile of 4 x 4 outputs sees 6 x 6 samples, 4 + 3 - 1 along each side, hence 36 elements.
constexpr int32_t window = 3, tile = 4, elements = 36;

#pragma pack(push, 1)
struct ClWinogradState {
    Word tag;
    TarnClKernelSlot steps[4];
    ClSidePass padding;
    ClOwnTensor weights;
    TarnTensor tiles, sums;
    ClBufferNumber tiles_buffer, sums_buffer;
    ClActivation activation;
    uint8_t reserved[128];

    void each_part(auto& visit) {
        visit(steps), padding.each_part(visit);
        visit(weights), visit(tiles), visit(sums), visit(tiles_buffer), visit(sums_buffer);
        // Once the parts are released, the record is cleared so that no stale handle stays in it.
        if (visit.releases) weights = {};
    }
};
#pragma pack(pop)
static_assert(sizeof(ClWinogradState) == 964 && offsetof(ClWinogradState, weights) == 484);

// Rounds up: 4 gives 1, and 5 gives 2. Zero also gives 1, as -1 / 4 is 0.
int32_t fours(int32_t count) { return (count - 1) / 4 + 1; }

// What the last tile has beyond the output.
int32_t overhang(const ClLayer& l, Dimension axis) {
    // An output of 10 takes 3 tiles, which cover 12, and so has 2 beyond it. Until shapes are
    // known the answer is 0.
    return l.has_shapes() ? tile * fours(l.out()[axis]) - l.out()[axis] : 0;
}

// Drives four kernels: step 0 transforms the weights, 1 turns the source into tiles, 2 multiplies
// these with the weights into sums, and 3 turns the sums into outputs with bias and activation.
// Steps 1 to 3 hand their data on through the temporaries tiles and sums.
class Steps {
public:
    // A window of so many slices, for a volume.
    Steps(ClLayer& l, std::optional<int32_t> window_slices)
        : l(l), state(l.state<ClWinogradState>()), volume(window_slices.has_value()),
          slices(window_slices.value_or(1)) {}

    void list(const ClTensor& source) {
        const bool prepares = l.step == ClLayer::Step::prepare;
        // The returned pass is not needed: transform_weights binds, runs and releases this kernel
        // through its slot.
        if (prepares) pass(0);
        const ClPass into_tiles = pass(1), multiply = pass(2), from_tiles = pass(3);
        l.convert_constants();
        if (prepares) transform_weights();
        // Kernels and transformed weights can be had without the shapes; all that follows needs
        // them.
        if (!l.has_shapes()) return;

        const ClTensor out = l.out();
        // The source must hold just what the window reads along the depth: 8 output slices with a
        // window of 3 need 10.
        require(source.n == out.n && source.d == out.d + slices - 1 && (volume || out.d == 1), tarn_bad_argument);
        require(state.padding.enabled || (source.h == out.h + window - 1 && source.w == out.w + window - 1),
                tarn_bad_argument);
        l.weights(0, out.c, source.c, int64_t{slices} * window * window);
        const auto tiles_of = [&](const Shape& x) {
            // The 36 elements stand as channels, the tiles as columns, and the channels, filled up
            // to fours and times the slices, as rows. 10 channels in one slice with an output of 8
            // x 10 give 12 rows and 6 columns.
            return Shape{x.n, elements, x.d * 4 * fours(x.c), fours(out.h) * fours(out.w)};
        };
        const ClTensor tiles = l.temporary(state.tiles, state.tiles_buffer, tiles_of(source), DataType::f32);
        const ClTensor sums = l.temporary(state.sums, state.sums_buffer, tiles_of(out), DataType::f32);
        bind_into_tiles(into_tiles, source, tiles, out);
        if (l.step == ClLayer::Step::bind) bind_products(multiply, tiles, sums, fours(source.c), out);
        bind_from_tiles(from_tiles, sums, out);
    }

private:
    ClPass pass(int step) {
        return l.pass(state.steps[step], kernel_name("winograd%s_4x4_3x3_step%d", volume ? "3d" : "", step));
    }

    void transform_weights() {
        require(l.head.constants.count > 0 && slices > 0, tarn_bad_argument);
        // The counts come from the stored constant, because this runs before the shapes need be
        // known.
        const TarnTensor& stored = *constant(l.net, l.offset, 0);
        const int32_t outputs = stored.dims[dim_n], inputs = stored.dims[dim_c];
        const ClTensor from = l.weights(0, outputs, inputs, int64_t{slices} * window * window);
        // For volumes the inputs are filled up to fours and repeated for each slice: 10 inputs and
        // 3 slices make a width of 36.
        const Shape shape = {1, elements, outputs, volume ? 4 * fours(inputs) * slices : inputs};
        // Starts as a copy of the stored constant's record; type, layout, device memory and
        // extents are then replaced.
        state.weights = {stored};
        state.weights.type = l.type, state.weights.layout = l.record_in().layout;
        state.weights.device =
            tarn_cl_mem_create_image3d(l.type, uint32_t(shape.w), uint32_t(shape.h), elements, {4, 4, 4});
        write_shape(shape, state.weights.dims);
        set_extents(state.weights, shape);

        const ClTensor to = l.own(state.weights);
        const int32_t depth = l.record_in().dims[dim_d];
        const Int8 sizes = volume ? Int8{4 * fours(inputs), depth, from.pitch, from.plane, to.pitch, to.plane, inputs}
                                  : Int8{inputs, from.pitch, from.plane, to.pitch, to.plane};
        ClPass{true, &state.steps[0]}.bind({.h = shape.h, .w = shape.w}, {from, to, sizes});
        // The kernel must have finished, not just been queued, before it is released below. A
        // failure of either call ends the preparation.
        require(!tarn_cl_kernel_run(&state.steps[0]) && !tarn_cl_finish(), tarn_no_data);
        tarn_cl_kernel_release(&state.steps[0]);
    }

    void bind_into_tiles(const ClPass& pass, const ClTensor& from, const ClTensor& to, const Shape& out) const {
        // Tiles are counted by the output, so height and width are the output's and not the
        // source's.
        const Shape work = {from.n, from.c, out.h, out.w, from.d};
        if (volume) {
            // These eight numbers fill the Int8, so from.c becomes an argument of its own.
            const Int8 sizes = {from.d, 4 * fours(from.c), from.pitch, from.plane, to.pitch, to.plane, from.w, from.h};
            pass.bind(work, {from, to, sizes, from.c});
        } else {
            pass.bind(work, {from, to, Int8{from.c, from.pitch, from.plane, to.pitch, to.plane, from.w, from.h}});
        }
    }

    void bind_products(const ClPass& pass, const ClTensor& from, const ClTensor& to, int32_t input_fours,
                       const Shape& out) const {
        const ClTensor by = l.own(state.weights);
        const Shape work = {out.n, elements, fours(out.c) * out.d, to.w};
        if (volume) {
            const Int8 sizes = {from.pitch, from.plane, out.d, out.c, to.pitch, to.plane, by.pitch, by.plane};
            pass.bind(work, {from, to, by, sizes, input_fours});
        } else {
            const Int8 sizes = {from.pitch, from.plane, to.pitch, to.plane, by.pitch, by.plane, input_fours};
            pass.bind(work, {from, to, by, sizes});
        }
    }

    void bind_from_tiles(const ClPass& pass, const ClTensor& from, const ClTensor& out) const {
        const int32_t code = int32_t(state.activation.code);
        const float bound = state.activation.bound;
        const ClTensor bias = l.vector(1, out.c), slopes = l.slopes(2, out.c, state.activation.code);
        if (volume) {
            const Int8 sizes = {from.pitch, from.plane, out.d, out.c, out.pitch, out.plane, bias.plane, slopes.plane};
            pass.bind(out, {from, out, bias, slopes, code, bound, sizes});
        } else {
            // Without out.d there is room for the activation's code among the eight numbers; for
            // volumes it is a separate argument.
            const Int8 sizes = {from.pitch, from.plane, out.c, out.pitch, out.plane, bias.plane, slopes.plane, code};
            pass.bind(out, {from, out, bias, slopes, bound, sizes});
        }
    }

    ClLayer& l;
    ClWinogradState& state;
    const bool volume;
    const int32_t slices;
};

bool has_tiles(const auto& p) {
    return p.kernel_h == window && p.kernel_w == window && p.stride_h == 1 && p.stride_w == 1 && p.dilation_h == 1 &&
           p.dilation_w == 1 && p.group == 1;
}

void passes_of_planes(ClLayer& l) {
    const ConvolutionLayer& p = l.parameters<ConvolutionLayer>();
    require(has_tiles(p) && l.head.inputs.count == 1, tarn_bad_argument);
    // The bottom and the right get more, so that the last tiles are full: an output 10 high has 2
    // more rows padded.
    const Pads pads = {p.pad_top, p.pad_left, p.pad_bottom + overhang(l, dim_h), p.pad_right + overhang(l, dim_w)};
    Steps(l, {}).list(padded_input(l, l.state<ClWinogradState>().padding, p.border_mode, p.pad_value, pads));
}

void passes_of_volumes(ClLayer& l) {
    const Conv3dLayer& p = l.parameters<Conv3dLayer>();
    require(has_tiles(p) && p.stride_d == 1 && p.dilation_d == 1, tarn_bad_argument);
    const Extent more = {overhang(l, dim_h), overhang(l, dim_w)};
    // The plus makes a plain value of the field, so that the optional binds no reference to it.
    Steps(l, +p.kernel_d).list(padded_source(l, l.state<ClWinogradState>().padding, more));
}

template <class Layer> void describe(Finishing& f) {
    const Layer& p = f.parameters<Layer>();
    ClWinogradState& state = f.state<ClWinogradState>();
    state.activation = store_window_constants(f, p);
    // While this is false, Steps::list insists that the source is exactly 2 higher and 2 wider
    // than the output.
    state.padding.enabled = has_pads(p);
}
}

const ClRecord cl_kernel_convolution_winograd =
    cl_record<ClWinogradState, 0x138>(passes_of_planes, describe<ConvolutionLayer>);
const ClRecord cl_kernel_conv3d_winograd = cl_record<ClWinogradState, 0x1c5>(passes_of_volumes, describe<Conv3dLayer>);
}
