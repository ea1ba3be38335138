// What a camera operator does on the CPU, as a row of a table: a source, a geometry and a sink, or the way back.
//
//     const TarnKernelRecord cpu_kernel_I420_to_rgb = camera_kernel<0x2ad, 36, Route{i420, same_size, colours}>;
#pragma once
#include "ops/camera/sink.h"
#include "ops/frame/kernel_record.h"

namespace ops {
enum class Geometry {
    same_size,
    resize,
    resize_halving_sums,      // see Halving
    nearest_resize,           // has no other mode
    warp,
    warp_rounding_grey,       // rounds a single plane, which may have 16 bits
};

// What the operators answer where they differ.
struct Refusals {
    TarnStatus floats = tarn_unsupported, other_types = tarn_bad_argument;        // at the first input
    TarnStatus other_modes = tarn_unsupported;

    int of_type(DataType type) const {
        return type == DataType::u8 ? tarn_ok : type == DataType::f32 ? floats : other_types;
    }
};

// Where a layer's state says that its scratch lies.
struct ScratchPlace {
    uint32_t offset, size;
};

struct Route {
    Storage source;
    Geometry geometry;
    Sink sink;
    Refusals refusals = {};

    int run(TarnNet* net, uint32_t layer, ScratchPlace place) const;
    uint64_t scratch(const Shape& out) const;
};

// From colour planes to a camera's image. Chroma is taken, never averaged: from the odd column, and the odd row.
struct WayBack {
    Storage target;
    TarnStatus odd_height = tarn_ok, odd_width = tarn_ok;
    bool takes_floats = false;

    int run(TarnNet* net, uint32_t layer, ScratchPlace place) const;
    uint64_t scratch(const Shape& out) const;
};

template <uint32_t id, int state_bytes, auto way, class State = KernelState<state_bytes / sizeof(Word)>>
constexpr TarnKernelRecord camera_kernel = cpu_kernel<State, id>(
    [](TarnNet* net, uint32_t state, uint32_t layer) -> int {
        if (!input_count(net, layer) || !output_count(net, layer)) return tarn_bad_argument;
        return way.run(net, layer, {at<State>(net, state)->scratch, at<State>(net, state)->scratch_size});
    },
    [](TarnNet* net, uint32_t layer) {
        return output_count(net, layer) ? way.scratch(shape_of(output(net, layer))) : uint64_t{0};
    });
}
