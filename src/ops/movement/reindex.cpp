/*
 * Checks the shapes and binds the arguments of OpenCL kernels that look up an input place for each
 * output place. Reshape and permute do so inside reindex(), thus only when arguments are wanted,
 * while bind_strided() works on a pass its caller already has.
 */
#include "ops/movement/reindex.h"

#include <algorithm>

namespace ops {
void reshape_on_opencl(ClLayer& l, const char* kernel) {
    reindex(l, kernel, [](const ClPass& pass, const ClTensor& in, const ClTensor& out) {
        require(in.elements() == out.elements(), tarn_bad_argument);
        pass.bind(out, {in, out,
                        Int16{in.w, in.h, in.d, in.c, in.n, in.pitch, in.plane, out.w, out.h, out.d, out.c, out.n,
                              out.pitch, out.plane},
                        geometry(out)});
    });
}

void permute_on_opencl(ClLayer& l, const AxisOrder& order, size_t axes) {
    reindex(l, "permute", [&](const ClPass& pass, const ClTensor& in, const ClTensor& out) {
        // Called for its checks alone; the kernel gets the order as given.
        checked_sources(order, axes, in, out);
        Int16 sizes = {};
        // The eight sizes come first, then the order, then the number of axes.
        int32_t* const rest = std::ranges::copy(both_sides(in, out), sizes.data()).out;
        *std::ranges::copy(order, rest).out = int32_t(axes);
        pass.bind(out, {in, out, sizes, geometry(out)});
    });
}

void bind_strided(const ClPass& pass, const ClTensor& in, const ClTensor& out, const Shape& begin, const Shape& step) {
    for (const Dimension axis : volume_axes) {
        // Both ends are checked because a step may be negative. Begin 1, step 2 and 3 outputs read
        // 1, 3 and 5.
        const int64_t last = begin[axis] + int64_t{out[axis] - 1} * step[axis];
        const int64_t end = axis == dim_h || axis == dim_w ? INT32_MAX : in[axis];
        require(begin[axis] >= 0 && begin[axis] < end && last >= 0 && last < end, tarn_bad_argument);
    }
    pass.bind(out, {in, out, both_sides(in, out),
                    Int16{begin.n, begin.c, begin.h, begin.w, begin.d, step.n, step.c, step.h, step.w, step.d, in.h,
                          in.w},
                    geometry(out)});
}
}
