// Inner product: each output is a weighted sum over a whole item, or over one row.
//
// The constants are the weights, the bias if there is one, and PReLU's slopes.
#include "common/check.h"
#include "ops/frame/activation.h"
#include "ops/frame/byte_finish.h"
#include "ops/frame/copy.h"
#include "ops/frame/opencl/record.h"
#include "ops/frame/requantise.h"
#include "ops/frame/run.h"
#include "ops/frame/scratch.h"
#include "ops/frame/shape_rules.h"
#include "ops/frame/vulkan/kernel.h"
#include "ops/frame/weighted.h"
#include "ops/matrix/inner_product_layer.h"
#include "ops/matrix/matrix.h"
#include "ops/matrix/product.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// run reads this at a byte offset within the net, so the layout is packed and its size asserted.
// The two scratch fields go on to Scratch, beside the size that the form needs at that moment.
struct State {
    Word tag;
    uint32_t scratch, scratch_size;
    uint32_t reserved[6];
};
#pragma pack(pop)
static_assert(sizeof(State) == 36);

int shape(InnerProductLayer& l, const Dims& in, TarnTensor& out) {
    // Row by row, n, c and h stay and the width becomes num_output. A row_width of 0 matches no
    // real width, so such a layer takes the item as a whole.
    if (in.w == l.row_width) return set_shape(out, in.n, in.c, in.h, l.num_output);
    return set_shape(out, in.n, l.out_c, l.out_h, l.out_w);
}

// The layer as a product: the weights, times a column for each item, or each row, of the input.
struct Form {
    Form(TarnNet* net, uint32_t offset) {
        const Shape in = shape_of(input(net, offset)), out = shape_of(output(net, offset));
        const TarnTensor* const weights = constant(net, offset, 0);
        type = input(net, offset).type;
        // Rows are recognised by the second extent of the weights, not by the layer's row_width.
        // finish reshapes weights that would be mistaken for a row's. Bytes are taken as whole
        // items, and so is a layer without weights, which run then refuses.
        per_row = type != DataType::u8 && weights && weights->dims[dim_c] == in.w;
        const auto length = [&](Shape s) { return per_row ? s.w : times(times(s.c, s.h), s.w); };
        // An input of 2 x 3 x 4 x 5 has a depth of 60 and 2 columns as whole items, but a depth of
        // 5 and 24 columns by rows.
        outputs = length(out), depth = length(in), columns = per_row ? times(times(in.n, in.c), in.h) : in.n;
    }

    // To be asked before product(), which narrows all three to int.
    bool is_sound() const { return std::max({outputs, depth, columns}) <= INT32_MAX; }
    Product product() const { return {int(outputs), int(depth), int(columns)}; }
    bool by_dots() const { return columns < 4; }      // fewer leave the lanes of a matrix product idle

    // Floats in the scratch. A smaller input needs no more: dot products need neither of the last two.
    ptrdiff_t in_room() const { return times(depth, columns); }
    ptrdiff_t out_room() const { return times(outputs, columns); }
    ptrdiff_t weights_room() const { return type == DataType::f16 && !by_dots() ? times(outputs, depth) : 0; }
    // The order in memory is input, output, bias, widened weights, as multiply_reals lays them
    // out. Rounding up to 4 floats sets where the staging memory of multiply begins: 10 outputs, a
    // depth of 60 and 2 columns take 120 + 20 + 10 = 150 floats, so 152.
    size_t floats() const { return size_t(aligned(in_room() + out_room() + outputs + weights_room(), 4)); }
    size_t bytes() const {
        // Bytes go through the scratch item by item, so the number of columns doesn't count.
        if (type == DataType::u8) return size_t(depth + outputs);
        return sizeof(float) * floats() + (by_dots() ? 0 : staging_bytes(product()));
    }

    // A tensor of that shape as floats without gaps: column after column for dot products, else with the columns side
    // by side.
    TensorView as_columns(Shape shape, float* room) const {
        TensorView v = TensorView{room, DataType::f32, shape}.dense();
        if (by_dots()) return v;
        // With columns side by side, neighbours within a column lie `columns` floats apart, and
        // neighbouring columns 1 apart. For 8 whole items of 3 x 4 x 5, the dense steps 60, 20, 5,
        // 1 become 1, 160, 40, 8: the step of n is divided by the 60 elements of a column, the
        // others are multiplied by 8.
        for (const Dimension axis : {dim_n, dim_c, dim_h, dim_w}) {
            const bool within_column = axis == dim_w || (!per_row && axis != dim_n);
            v.step[axis] = within_column ? v.step[axis] * columns
                                         : v.step[axis] / (ptrdiff_t(shape.elements()) / columns);
        }
        return v;
    }

    DataType type;
    bool per_row;
    ptrdiff_t outputs, depth, columns;
};

// Gives 0 for extents that don't fit an int. run refuses the same form before it asks for memory,
// so that 0 is not used as a size there.
uint64_t scratch(TarnNet* net, uint32_t offset) {
    const Form form(net, offset);
    return form.is_sound() ? form.bytes() : 0;
}

template <class T>
void multiply_reals(const Form& form, const T* weights, const T* own_bias, const TensorView& in, const TensorView& out,
                    float* memory) {
    // The pointers follow the order that Form::floats counts, so a change to one needs the same
    // change in the other. A layer without a bias gets a vector of zeros, which spares both kinds
    // of product a case of their own.
    const Product p = form.product();
    float *const x = memory, *const y = x + form.in_room(), *const bias = y + form.out_room();
    for (int m = 0; m < p.rows; ++m) bias[m] = own_bias ? float(own_bias[m]) : 0;
    copy(in, form.as_columns(in.shape, x));
    if (form.by_dots()) {
        for (ptrdiff_t i = 0; i < p.columns; ++i)
            dot_rows(p.rows, p.depth, weights, x + i * p.depth, bias, y + i * p.rows);
    } else if constexpr (std::is_same_v<T, Half>) {
        // The matrix product takes floats, so weights stored as halves are widened into the room
        // behind the bias. weights_room() counts that room under the same two conditions as lead
        // here: halves, and no dot products.
        widen(weights, bias + p.rows, form.weights_room());
        multiply(p, bias + p.rows, {x, p.columns}, bias, {y, p.columns}, memory + form.floats());
    } else {
        multiply(p, weights, {x, p.columns}, bias, {y, p.columns}, memory + form.floats());
    }
    copy(form.as_columns(out.shape, y), out);
}

// Saturates, where 32 bits can't hold it.
int32_t dot(const uint8_t* x, int16_t x_zero, const uint8_t* w, int16_t w_zero, int depth, int64_t sum) {
    asm("" : "+r"(x_zero), "+r"(w_zero));         // or clang, which knows them for bytes, multiplies in 32 bits
    // A product of two differences is at most 255 * 255 = 65025 in size, so 33025 of them sum to
    // 2147450625 at most, which an int32 still holds. One more could overflow it. Longer rows are
    // summed in parts, and the parts added up in 64 bits.
    constexpr int most_at_once = INT32_MAX / (UINT8_MAX * UINT8_MAX);
    for (ptrdiff_t first = 0; first < depth; first += most_at_once) {
        int32_t part = 0;
#if defined(__clang__) && defined(__AVX__)        // where it would fill half registers
#pragma clang loop vectorize_width(16)
#endif
        for (ptrdiff_t k = first, end = std::min<ptrdiff_t>(depth, first + most_at_once); k < end; ++k)
            part += int16_t(x[k] - x_zero) * int16_t(w[k] - w_zero);
        sum += part;
    }
    return int32_t(std::clamp<int64_t>(sum, INT32_MIN, INT32_MAX));
}

// Each item is copied into x without gaps, since dot reads consecutive bytes, and its results
// gather in y before they go to the output's own layout. Both buffers are used again for the next
// item, so the scratch needs depth + outputs bytes.
void multiply_bytes(const InnerProductLayer& l, const Product& p, const uint8_t* weights, uint8_t weight_zero,
                    const int32_t* bias, const TensorView& in, const TensorView& out, uint8_t* memory) {
    uint8_t *const x = memory, *const y = x + p.depth;
    for (int n = 0; n < out.items(); ++n) {
        const TensorView from = in.part(dim_n, n, 1), to = out.part(dim_n, n, 1);
        copy(from, TensorView{x, DataType::u8, from.shape}.dense());
        for (ptrdiff_t m = 0; m < p.rows; ++m) {
            const int64_t sum =
                dot(x, uint8_t(in.zero_point), weights + m * p.depth, weight_zero, p.depth, bias ? bias[m] : 0);
            // dot has clamped the sum to 32 bits, so its product with a 32-bit multiplier fits in
            // 64.
            y[m] = requantise(sum * l.multiplier, l.shift, uint8_t(out.zero_point));
        }
        copy(TensorView{y, DataType::u8, to.shape}.dense(), to);
    }
}

// The body is compiled for floats, halves and bytes, and run_as picks by type. All checks of
// shapes and constants come before the scratch is taken, because its size and the pointers into it
// rest on the form.
int run(TarnNet* net, uint32_t state_offset, uint32_t offset) {
    const InnerProductLayer& l = *at<InnerProductLayer>(net, offset);
    const auto body = [&]<class T>(const TensorView& in, const TensorView& out) -> int {
        constexpr bool bytes = std::is_same_v<T, uint8_t>;
        const Form form(net, offset);
        // This comes before the other checks of shape, so a differing channel count gives
        // tarn_unsupported even where n or h differs too.
        if (form.per_row && in.shape.c != out.shape.c) return tarn_unsupported;
        if (!form.is_sound() || in.shape.n != out.shape.n || (form.per_row && in.shape.h != out.shape.h))
            return tarn_bad_argument;
        using Bias = std::conditional_t<bytes, int32_t, T>;
        const T* const weights = weight_data<T>(net, offset, form.outputs * form.depth);
        const Bias* const bias = l.has_bias ? constant_data<Bias>(net, offset, 1, form.outputs) : nullptr;
        // A bias that the layer claims but that can't be had is an error, not a bias of zeros. The
        // shift matters for bytes alone.
        if (!weights || (l.has_bias && !bias) || (bytes && !is_shift(l.shift))) return tarn_bad_argument;

        const State& state = *at<State>(net, state_offset);
        const Scratch memory(net, state.scratch, state.scratch_size, form.bytes());
        if (!memory.data) return tarn_no_room;
        if constexpr (bytes) {
            multiply_bytes(l, form.product(), weights, uint8_t(constant(net, offset, 0)->zero_point), bias, in, out,
                           reinterpret_cast<uint8_t*>(memory.data));
            return tarn_ok;
        } else {
            // An empty batch has nothing to multiply, but still passes through activate.
            if (out.items())
                multiply_reals(form, weights, bias, in, out, reinterpret_cast<float*>(memory.data));
            return activate(net, offset, out, l.activation);
        }
    };
    return run_as<float, Half, uint8_t>(net, offset, {}, body);
}

// Where an item of 1 x 1 x 8 is taken whole, weights of {10, 8} would look like a row's to Form,
// and its output's width would count as the outputs. As {1, 80} they are taken for what they are.
// Quantised layers get their multiplier and shift here as well.
void finish(Finishing& f) {
    InnerProductLayer& l = f.parameters<InnerProductLayer>();
    const bool on_cpu = f.backend == Backend::cpu;
    Constant& weights = f.constants[0];
    // The CPU goes row by row wherever the weights' second extent is the input's width.
    if (on_cpu && !l.row_width && weights.shape.c == f.in().dims[dim_w])
        weights.shape = {1, int32_t(weights.shape.elements())};
    if (!is_quantised(f.in().type)) return;
    // Form takes bytes as whole items, so a quantised layer by rows can't run on the CPU.
    require(!on_cpu || !l.row_width, tarn_unsupported);
    require_implied_by_range(f, Act(l.activation));
    // A sum of products counts in steps of input scale times weight scale, and the factor turns
    // these into steps of the output. Scales of 0.5 and 0.02 with an output scale of 0.1 give 0.1,
    // so a sum of 200 is 20 output steps.
    const double factor = double(f.in().scale) * weights.quantisation.scale / f.out().scale;
    l.shift = shift_for({factor});
    l.multiplier = multiplier(factor, l.shift);
}

// The values index the kernel names in on_opencl, so both have to keep the same order.
enum class Over : uint32_t { item, channels, row };

#pragma pack(push, 1)
struct ClInnerProductState : ClOneKernel {
    Over over;
    ClActivation activation;
    uint8_t reserved[124];
};
#pragma pack(pop)
static_assert(sizeof(ClInnerProductState) == 212);

void bind_product(const ClLayer& l, const ClPass& pass, Over over, const ClActivation& activation) {
    constexpr int32_t largest_group = 64;
    const ClTensor in = l.in(), out = l.out();
    const bool whole = over == Over::item, by_rows = over == Over::row;
    // What the output has to look like: a whole item keeps n alone, channels keep n, h and w, and
    // rows keep n, c and h. The extents that the layer is free to choose are filled in from the
    // output itself, so they compare equal.
    const Shape fitting = {in.n, by_rows ? in.c : out.c, whole ? out.h : in.h, whole || by_rows ? out.w : in.w};
    require(in.d == 1 && out.shape() == fitting && l.head.constants.count > 0, tarn_bad_argument);
    const int32_t terms = whole ? in.c * in.h * in.w : by_rows ? in.w : in.c;
    const int32_t outputs = whole ? out.c * out.h * out.w : by_rows ? out.w : out.c;
    const int32_t runs = constant(l.net, l.offset, 0)->dims[dim_c];       // of an output's weights, without gaps
    // The weights of an output may be stored in several runs, but these have to make up its terms
    // exactly: 512 terms with a c of 128 are 4 runs.
    require(runs > 0 && terms % runs == 0, tarn_bad_argument);

    const ClTensor weights = l.weights(0, outputs, runs, terms / runs), bias = l.vector(1, outputs);
    const ClTensor slopes = l.slopes(2, out.c, activation.code);
    const Int16 sizes = {in.w, in.h, in.c, in.pitch, in.plane, out.c, out.pitch, out.plane, weights.pitch,
                         weights.plane, bias.pitch, bias.plane, slopes.pitch, slopes.plane, int32_t(activation.code)};
    if (!whole) return pass.bind(out, {in, out, weights, bias, slopes, +activation.bound, sizes});
    // For whole items, a group of work items shares the sum of one output. The range has a row of
    // `group` items for each output and a layer for each item of the batch. The width counts
    // rounded up to 4, so 5 counts as 8.
    const int32_t group = pass.group_for(int64_t{(in.w + 3) / 4 * 4} * in.h * in.c, 1, largest_group);
    pass.bind({.h = outputs, .w = group, .d = out.n},
              {in, out, weights, bias, slopes, +activation.bound, sizes, Int2{out.w, out.h}});
}

void on_opencl(ClLayer& l) {
    constexpr const char* names[] = {"inner_product_axis_chw", "inner_product_axis_c", "inner_product_axis_w"};
    ClInnerProductState& state = l.state<ClInnerProductState>();
    // The stored number is compared with the last enumerator before it indexes the names.
    if (const ClPass pass = l.pass(state.kernel, state.over <= Over::row ? names[size_t(state.over)] : ""))
        bind_product(l, pass, state.over, state.activation);
    l.convert_constants();
}

void describe_for_opencl(Finishing& f) {
    const InnerProductLayer& l = f.parameters<InnerProductLayer>();
    ClInnerProductState& state = f.state<ClInnerProductState>();
    const Shape in = shape_of(f.in()), out = shape_of(f.out());
    const bool single_samples = std::max({in.h, in.w, out.h, out.w}) == 1;
    // Rows come first, so an input of 1 x 1 planes with a row_width of 1 still goes by rows.
    // Channels need planes of 1 x 1 on both sides; anything else is a whole item.
    state.over = in.w == l.row_width ? Over::row : single_samples ? Over::channels : Over::item;
    state.activation = ClActivation::of(l.activation);
    // The kernels take a bias in any case. Zeros inserted at place 1 give them one, and put the
    // slopes at place 2 whether or not the layer has a bias.
    if (!l.has_bias) {
        Constant zeros = by_channel(Role::bias, std::vector<float>(size_t(l.num_output)));
        zeros.store_as(f.out().type);
        f.constants.insert(f.constants.begin() + 1, std::move(zeros));
    }
    store_vector(f, 1, true);
    store_vector(f, 2, Act(l.activation) == Act::prelu);
}
}

const TarnOpTypeDescriptor op_desc_innerproduct = op_type<InnerProductLayer, 0x3>(5, one_to_one<shape>);
const TarnKernelRecord cpu_kernel_innerproduct = cpu_kernel<State, 0x85>(run, scratch);
const ClRecord cl_kernel_innerproduct = cl_record<ClInnerProductState, 0x7f>(on_opencl, describe_for_opencl);
const Operator op_inner_product = {
    "InnerProduct", &op_desc_innerproduct, {&cpu_kernel_innerproduct, &cpu_kernel_innerproduct},
    {&cl_kernel_innerproduct}, {&vk_kernel_innerproduct, &vk_kernel_innerproduct_quant}};

// The number of outputs follows from the weights: 600 of them over items of 3 x 4 x 5 are 10
// outputs of depth 60. A plane of 1 x 5 then makes 2 channels of them. By rows the plane counts as
// 1.
Tensor inner_product(NetBuilder& b, Tensor x, const InnerProductOptions& o, Floats weights, Floats bias) {
    const Shape in = b.shape(x);
    const size_t depth = o.per_row ? size_t(in.w) : in.elements() / size_t(in.n), outputs = weights.size() / depth;
    const int64_t plane = o.per_row ? 1 : times(o.plane.h, o.plane.w);
    // The division above drops a remainder, and multiplying back finds it. The plane is tested
    // before it divides.
    require(weights.size() <= INT32_MAX && outputs * depth == weights.size() &&
            (bias.empty() || bias.size() == outputs) && plane > 0 && outputs % size_t(plane) == 0,
            tarn_bad_argument);
    LayerDescription layer = {.inputs = {x}, .finish = finish};
    layer.constants = weighted_constants(b.record(x).type, {Role::weights, weights, {int32_t(outputs), int32_t(depth)}},
                                         bias, o.act, o.slopes);
    return b.add<InnerProductLayer>(op_inner_product, layer, [&](InnerProductLayer& l) {
        l.num_output = int32_t(outputs);
        l.has_bias = !bias.empty();
        l.out_c = int32_t(outputs / size_t(plane)), l.out_h = o.plane.h, l.out_w = o.plane.w;
        l.activation = uint32_t(o.act);
        l.row_width = o.per_row ? in.w : 0;
    });
}
}
