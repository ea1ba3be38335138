// The passes of the kernels of map.cl: a function of each element.
#pragma once
#include "ops/frame/opencl/record.h"

namespace ops {
using ClMapState = ClState<204>;

inline Int4 pitches(const ClTensor& in, const ClTensor& out) { return {in.pitch, in.plane, out.pitch, out.plane}; }

// Calls bind(pass, input, output) when the arguments are wanted. The state may be any that begins with its kernel.
template <class Bind> void map_on_opencl(ClLayer& l, const char* kernel, Bind&& bind) {
    if (const ClPass pass = l.pass(l.state<ClOneKernel>().kernel, kernel)) {
        const ClTensor in = l.in();
        bind(pass, in, l.out_like(in));
    }
    l.convert_constants();
}

// For a function without parameters.
inline void map_on_opencl(ClLayer& l, const char* kernel) {
    map_on_opencl(l, kernel, [](const ClPass& pass, const ClTensor& in, const ClTensor& out) {
        pass.bind(out, {in, out, pitches(in, out)});
    });
}
}
