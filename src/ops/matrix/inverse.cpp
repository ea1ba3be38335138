// The inverse of each plane, as a square matrix: by Gauss-Jordan with row pivoting. A pivot of 0 gives zeros.
#include "ops/frame/opencl/record.h"
#include "ops/frame/shape_rules.h"
#include "ops/matrix/matrix.h"
#include "ops/operators.h"

namespace ops {
namespace {
using InverseLayer = BareLayer<64>;

// Rejects planes that aren't square; the output has the input's four extents.
int shape(InverseLayer&, const Dims& in, TarnTensor& out) {
    return in.h == in.w ? set_four(out, in) : tarn_bad_argument;
}

// A work group holds a matrix, in floats.
void on_opencl(ClLayer& l) {
    const ClPass pass = l.pass(l.state<ClState<204>>().kernel, "inverse");
    if (!pass) return;
    const ClTensor in = l.in(), out = l.out_like(in);
    // A matrix of 5 x 5 gets a side of 8, hence a group of 64 work items, 32 bytes for a row and
    // 256 for a matrix.
    const uint32_t side = round_up(uint32_t(in.w), 4);
    require(in.h == in.w, tarn_bad_argument);
    if (TarnClKernelHandle* const kernel = pass.kernel) {
        // The group can't be split, since its items share the matrix in local memory. A side whose
        // square exceeds the kernel's limit is therefore refused.
        require(side * side <= tarn_cl_kernel_work_group_limit(kernel), tarn_bad_argument);
        kernel->local_x = kernel->local_y = side, kernel->local_z = 1;
    }
    const LocalMemory row = {sizeof(float) * side}, matrix = {row.bytes * side};
    // Range and group have the same padded side, so a plane is the work of one group. The true
    // width goes along as in.w.
    pass.bind({out.n, out.c, int32_t(side), int32_t(side), out.d},
              {in, out, matrix, matrix, row, row, row, Int8{in.pitch, in.plane, out.pitch, out.plane, in.w}});
}
}

const TarnOpTypeDescriptor op_desc_inverse =
    op_type<InverseLayer, 0x42c>(130, with_tensors<{1}, one_or_more, first_to_first<shape>>);
const ClRecord cl_kernel_inverse = cl_record<ClState<204>, 0x42f>(on_opencl);
const Operator op_inverse = {"Inverse", &op_desc_inverse, {}, {&cl_kernel_inverse}};

Tensor inverse(NetBuilder& b, Tensor x) { return b.add_layer(op_inverse, {{x}})[0]; }
}
