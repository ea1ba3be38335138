// The pass of a kernel of map.cl: a function of each element, without parameters.
#pragma once
#include "ops/frame/opencl/record.h"

namespace ops {
using ClMapState = ClState<204>;

inline void map_on_opencl(ClLayer& l, const char* kernel) {
    if (const ClPass pass = l.pass(l.state<ClMapState>().kernel, kernel)) {
        const ClTensor in = l.in(), out = l.out_like(in);
        pass.bind(out, {in, out, Int4{in.pitch, in.plane, out.pitch, out.plane}});
    }
}
}
