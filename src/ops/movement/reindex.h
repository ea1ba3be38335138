// The passes of the kernels of reindex.cl: each place of the output names one of the input.
#pragma once
#include "ops/frame/opencl/record.h"
#include "ops/movement/axis_order.h"

namespace ops {
using ClMoveState = ClState<204>;

// For a record whose model says which kernel it takes.
#pragma pack(push, 1)
struct ClModeState : ClOneKernel {
    uint32_t mode;
    uint8_t reserved[124];
};
#pragma pack(pop)
static_assert(sizeof(ClModeState) == 204);

// Calls bind(pass, input, output) when the arguments are wanted. It has to make sure that the shapes fit one another.
template <class Bind> void reindex(ClLayer& l, const std::string& kernel, Bind&& bind) {
    if (const ClPass pass = l.pass(l.state<ClOneKernel>().kernel, kernel)) bind(pass, l.in(), l.out());
}

// The last argument of them all: of the output.
inline Int4 geometry(const Shape& shape) { return {shape.w, shape.h, shape.d, shape.c}; }

inline Int8 both_sides(const ClTensor& in, const ClTensor& out) {
    return {in.d, in.c, in.pitch, in.plane, out.d, out.c, out.pitch, out.plane};
}

// The same elements in the same order, counted as the kernel's name says.
void reshape_on_opencl(ClLayer& l, const char* kernel);

void permute_on_opencl(ClLayer& l, const AxisOrder& order, size_t axes);

// Output i of each dimension is input begin + i · step. Rows and columns beyond the input repeat its edge.
void bind_strided(const ClPass& pass, const ClTensor& in, const ClTensor& out, const Shape& begin, const Shape& step);

// Cuts a window out, whose corner is in the layer's first two words.
extern const ClRecord cl_kernel_strided_slice_b;
}
