// The frame of a run on the CPU: checks a layer's tensors, and calls the kernel's body with their element type.
//
//     int run(TarnNet* net, uint32_t, uint32_t layer) {
//         const auto body = [&]<class T>(const ViewOf<T>& in, const ViewOf<T>& out) {
//             ...
//             return tarn_ok;
//         };
//         return run_as<float, Half>(net, layer, {.same_shape = true}, body);
//     }
#pragma once
#include "ops/frame/kernel_record.h"

namespace ops {
// What a kernel asks of its tensors, and what it can do without. Others get 101, unless told otherwise.
struct Demands {
    bool same_shape = false;                  // the first output has the first input's; else 2
    bool takes_depth = false;                 // a D above 1
    bool any_steps = false;                   // also channels last, as a kernel that only calls copy()
    bool dense_rows = false;                  // no gaps between rows
    bool mixed_inputs = false;                // further inputs may have other types than the first
    DataType output = DataType::none;         // of the first output; none: the first input's
    TarnStatus other_type = tarn_unsupported; // for a first input that the kernel doesn't take
};

// Also: 2 without an input or an output, 7 for a tensor without data.
int check_tensors(TarnNet* net, uint32_t layer, const Demands& demands);

// The body gets the first input and the first output; where their types differ, it takes the output as a TensorView.
template <class... Types, class Body> int run_as(TarnNet* net, uint32_t layer, const Demands& demands, Body&& body) {
    if (!input_count(net, layer)) return tarn_bad_argument;
    const DataType type = input(net, layer).type;
    if (((type != type_of<Types>) && ...)) return demands.other_type;
    int status = check_tensors(net, layer, demands);
    if (status) return status;
    const TensorView in = view(input(net, layer)), out = view(output(net, layer));
    (void)((type == type_of<Types> && (status = body.template operator()<Types>(in, out), true)) || ...);
    return status;
}

// For kernels that take nothing but planes of floats with dense rows.
inline int check_floats(TarnNet* net, uint32_t layer) {
    if (input(net, layer).type != DataType::f32) return tarn_unsupported;
    return check_tensors(net, layer, {.dense_rows = true});
}

// For kernels that only move elements: one body, (const TensorView& in, const TensorView& out), serves all the types.
template <class... Types, class Body> int move_as(TarnNet* net, uint32_t layer, Demands demands, Body&& body) {
    demands.any_steps = true;
    return run_as<Types...>(net, layer, demands,
                            [&]<class>(const TensorView& in, const TensorView& out) -> int { return body(in, out); });
}
}
