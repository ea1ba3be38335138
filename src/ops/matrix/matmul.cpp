// Matrix product A · B, plane by plane. One of the two may be a constant.
#include "common/check.h"
#include "ops/frame/activation.h"
#include "ops/frame/copy.h"
#include "ops/frame/opencl/record.h"
#include "ops/frame/run.h"
#include "ops/frame/scratch.h"
#include "ops/frame/shape_rules.h"
#include "ops/frame/vulkan/kernel.h"
#include "ops/frame/weighted.h"
#include "ops/matrix/matmul_layer.h"
#include "ops/matrix/matrix.h"
#include "ops/matrix/product.h"
#include "ops/operators.h"

namespace ops {
namespace {
int shape_of_inputs(const Dims& a, const Dims& b, TarnTensor& out) {
    // This form is tried first. A of 8 x 5 x 1 and B of 5 x 3 x 1 give one plane of 8 x 3.
    // Otherwise the planes are the matrices, and A's width has to equal B's height.
    const bool channels_are_rows = a.w == 1 && b.w == 1 && a.h == b.c;        // both are matrices of C x H
    if (channels_are_rows) return set_shape(out, a.n, 1, a.c, b.h);
    return a.w == b.h ? set_shape(out, a.n, a.c, a.h, b.w) : tarn_bad_argument;
}

int shape(TarnNet* net, uint32_t offset) {
    const MatMulLayer& l = *at<MatMulLayer>(net, offset);
    const Dims in = dims_of(input(net, offset));
    TarnTensor& out = output(net, offset);
    switch (l.operands) {
    // B is the last input, so a layer with a single input multiplies it by itself.
    case Operands::inputs: return shape_of_inputs(in, dims_of(input(net, offset, input_count(net, offset) - 1)), out);
    case Operands::constant_a: return set_shape(out, in.n, in.c, l.extent, in.w);
    case Operands::constant_b:                // one matrix, or one row that lies along the channels
        return in.c == 1 || (in.h == 1 && in.w == 1) ? set_shape(out, in.n, 1, in.h, l.extent) : tarn_bad_argument;
    }
    // The operands are a number out of the model, so it may be none of the enumerators.
    return tarn_bad_argument;
}

using TarnMatmulState = KernelState<10>;

// The rows and columns of each view are those of its matrices. Operands have no data where a constant is missing.
struct Matrices {
    // Views into tensors, without memory of their own. matrices_of builds them anew from the net,
    // both for the size of the scratch and for the run.
    TensorView a, b, out;

    Product product() const { return {a.shape.h, a.shape.w, b.shape.w}; }
    bool fit() const { return multiplies_to(a.shape, b.shape, out.shape); }
    // Of floats: A without its gaps, and for halves B and the result.
    ptrdiff_t room_for(const TensorView& matrix) const {
        // Matrices are told apart by address, so this has to be given a member of this very
        // object; a copy of `a` would count as another matrix. A has its room even where it turns
        // out to have no gaps, which keeps the size independent of its steps.
        return &matrix == &a || out.type == DataType::f16 ? times(matrix.shape.h, matrix.shape.w) : 0;
    }
    // Rounded up to 4 floats, since the staging memory for multiply starts right behind: a float A
    // of 3 x 5 takes 16.
    size_t floats() const { return size_t(aligned(room_for(a) + room_for(b) + room_for(out), 4)); }
};

Matrices matrices_of(TarnNet* net, uint32_t offset) {
    const Operands operands = at<MatMulLayer>(net, offset)->operands;
    const TensorView in = view(input(net, offset)), out = view(output(net, offset));
    if (operands == Operands::inputs) return {in, view(input(net, offset, input_count(net, offset) - 1)), out};
    const TarnTensor* const stored = constant(net, offset, 0);
    // Without the constant this view is empty, and cpu_matmul_run refuses it by its null data.
    const TensorView other = stored ? stored_view(net, *stored, in.type) : TensorView{};
    if (operands == Operands::constant_a) return {other, in, out};
    // Inputs of 1 x 1 planes have their row along the channels. Seen as one matrix, 32 items of
    // 256 channels are 32 x 256, and a single product does the work of 32. The output is turned
    // the same way, so the results land in their own items.
    if (in.shape.h != 1 || in.shape.w != 1) return {in, other, out};
    // Each item is a row of one matrix.
    return {in.permuted({dim_h, dim_w, dim_n, dim_c, dim_d}), other, out.permuted({dim_c, dim_h, dim_n, dim_w, dim_d})};
}

// Where the extents don't fit there is no product to make room for. The run calls this again with
// the shapes of the moment, after it has checked that they fit.
uint64_t scratch(TarnNet* net, uint32_t offset) {
    const Matrices m = matrices_of(net, offset);
    return m.fit() ? sizeof(float) * m.floats() + staging_bytes(m.product()) : 0;
}

// An extent of 1 in n or c is repeated: its single matrix serves every plane of the output. Along
// d, the first part is taken.
TensorView plane(const TensorView& x, int n, int c) {
    return x.part(dim_n, x.shape.n > 1 ? n : 0, 1).part(dim_c, x.shape.c > 1 ? c : 0, 1).part(dim_d, 0, 1);
}

void multiply_planes(const Matrices& m, float* memory) {
    const bool halves = m.out.type == DataType::f16;
    float *const for_a = memory, *const for_b = for_a + m.room_for(m.a), *const for_out = for_b + m.room_for(m.b);
    const auto like = [](const TensorView& x, float* room) { return TensorView{room, DataType::f32, x.shape}.dense(); };
    for (int n = 0; n < m.out.items(); ++n)
        for (int c = 0; c < m.out.shape.c; ++c) {
            const TensorView a = plane(m.a, n, c), b = plane(m.b, n, c), out = plane(m.out, n, c);
            // multiply gets no step for A, so A's rows have to follow one another without gaps, or
            // be copied. B and the result bring their steps along and are used in place when they
            // are floats. Halves go through the scratch in all three.
            const ViewOf<float> left = halves || !a.has_dense_rows() ? like(a, for_a) : a;
            const ViewOf<float> right = halves ? like(b, for_b) : b, result = halves ? like(out, for_out) : out;
            copy(a, left);
            copy(b, right);
            // There is no bias. The steps are those of the views chosen above, so they fit the
            // scratch as well as a tensor's own memory.
            multiply(m.product(), left.at(0, 0), {right.at(0, 0), right.step[dim_h]}, nullptr,
                     {result.at(0, 0), result.step[dim_h]}, memory + m.floats());
            // Turns the floats of the result back into halves where it was made in the scratch.
            copy(result, out);
        }
}

// The order of the checks matters: the operands are known to be valid before matrices_of picks
// views by them, and both matrices have data and fit before the scratch is sized. The activation
// then works on the finished output.
int cpu_matmul_run(TarnNet* net, uint32_t state_offset, uint32_t offset) {
    const MatMulLayer& l = *at<MatMulLayer>(net, offset);
    return run_as<float, Half>(net, offset, {}, [&]<class>(const TensorView&, const TensorView& out) -> int {
        if (input(net, offset).layout != TarnLayout::nchw) return tarn_bad_argument;
        if (l.operands > Operands::constant_b) return tarn_unsupported;
        const Matrices m = matrices_of(net, offset);
        if (!m.a.data || !m.b.data) return tarn_bad_argument;
        if (!m.fit()) return tarn_unsupported;
        const TarnMatmulState& state = *at<TarnMatmulState>(net, state_offset);
        const Scratch memory(net, state.scratch, state.scratch_size, scratch(net, offset));
        if (!memory.data) return tarn_no_room;
        multiply_planes(m, reinterpret_cast<float*>(memory.data));
        return activate(net, offset, out, l.activation);
    });
}

// The values have to fill the shape exactly.
Constant constant_of(const ConstantMatrix& matrix) {
    require(matrix.values.size() == matrix.shape.elements(), tarn_bad_argument);
    return {Role::weights, matrix.values, matrix.shape};
}

// Shared by the three forms of matmul. Slopes are appended, so they come after a constant matrix,
// or first where there is none; the back ends find them by that place. `extent` is the side of the
// output that the inputs can't tell: a constant A's rows or a constant B's columns.
Tensor describe(NetBuilder& b, LayerDescription layer, Operands operands, int extent, const MatMulOptions& o) {
    if (o.act == Act::prelu) layer.constants.push_back(slopes_beside(b.record(layer.inputs[0]).type, o.slopes));
    return b.add<MatMulLayer>(op_matmul, std::move(layer), [&](MatMulLayer& l) {
        l.activation = uint32_t(o.act);
        l.operands = operands;
        l.extent = extent;
    });
}

#pragma pack(push, 1)
struct ClMatMulState : ClOneKernel {
    uint8_t reserved[192];
    uint32_t variant;                         // only 0 has a kernel
    ClActivation activation;
    uint8_t reserved2[124];
};
#pragma pack(pop)
static_assert(sizeof(ClMatMulState) == 404);

// Rows lie along W here: the forms that have them along the channels don't fit.
void on_opencl(ClLayer& l) {
    const Operands operands = l.parameters<MatMulLayer>().operands;
    ClMatMulState& state = l.state<ClMatMulState>();
    // Checked before the operands decide which tensors are read.
    require(operands <= Operands::constant_b, tarn_bad_argument);
    if (const ClPass pass = l.pass(state.kernel, state.variant ? "" : "matmul_axis_w")) {
        const ClTensor a = operands == Operands::constant_a ? l.stored_tensor(0) : l.in();
        const ClTensor b = operands == Operands::constant_b ? l.stored_tensor(0) : l.in(l.head.inputs.count - 1);
        // n and c may differ where one of them is 1: an A with 1 channel and a B with 8 give 8
        // channels. The check below refuses other pairs, such as 2 and 8, for which the larger
        // extent would mean nothing.
        const ClTensor out = l.out_like({std::max(a.n, b.n), std::max(a.c, b.c), a.h, b.w, a.d});
        const auto spreads = [](int32_t one, int32_t other) { return one == other || one == 1 || other == 1; };
        require(a.w == b.h && a.d == b.d && spreads(a.n, b.n) && spreads(a.c, b.c), tarn_bad_argument);
        // With two inputs and one constant, that constant is the slopes, at place 0. Beside a
        // constant matrix they are at place 1.
        const bool alone = operands == Operands::inputs && l.head.constants.count == 1;
        const ClTensor slopes = l.slopes(alone ? 0 : 1, out.c, state.activation.code);
        pass.bind(out, {a, out, b, slopes, +state.activation.bound,
                        Int16{a.w, a.pitch, a.plane, out.d, out.c, out.pitch, out.plane, b.pitch, b.plane, slopes.pitch,
                              slopes.plane, int32_t(state.activation.code), a.n, a.c, b.n, b.c}});
    }
    l.convert_constants();
}

void describe_for_opencl(Finishing& f) {
    const MatMulLayer& l = f.parameters<MatMulLayer>();
    const bool has_matrix = l.operands != Operands::inputs;
    if (has_matrix) f.constants[0].layout = TarnLayout::nchw;
    // `has_matrix` serves as an index here: the slopes are at place 1 behind a matrix, else at 0.
    store_vector(f, has_matrix, Act(l.activation) == Act::prelu);
    f.state<ClMatMulState>().activation = ClActivation::of(l.activation);
}
}

const TarnOpTypeDescriptor op_desc_matmul = op_type<MatMulLayer, 0x2da>(102, with_tensors<{1, 2}, {1}, shape>);
const TarnKernelRecord cpu_kernel_matmul = cpu_kernel<TarnMatmulState, 0x338>(cpu_matmul_run, scratch);
const ClRecord cl_kernel_matmul = cl_record<ClMatMulState, 0x2de>(on_opencl, describe_for_opencl);
const Operator op_matmul = {
    "MatMul", &op_desc_matmul, {&cpu_kernel_matmul}, {&cl_kernel_matmul}, {&vk_kernel_matmul, &vk_kernel_matmul}};

// Both shapes are known from the inputs, so the extent stays 0.
Tensor matmul(NetBuilder& b, Tensor left, Tensor right, const MatMulOptions& options) {
    return describe(b, {{left, right}}, Operands::inputs, 0, options);
}

// The right operand is the layer's input here. A constant of 10 x 64 gives an extent of 10, the
// rows of the output.
Tensor matmul(NetBuilder& b, const ConstantMatrix& left, Tensor right, const MatMulOptions& options) {
    return describe(b, {{right}, {constant_of(left)}}, Operands::constant_a, left.shape.h, options);
}

// A constant of 64 x 20 gives an extent of 20, the columns of the output.
Tensor matmul(NetBuilder& b, Tensor left, const ConstantMatrix& right, const MatMulOptions& options) {
    return describe(b, {{left}, {constant_of(right)}}, Operands::constant_b, right.shape.w, options);
}
}
