// The element map: each output is a function of the inputs at its own place. Halves count as floats.
//
//     map_elements(out, [](Lanes x, Lanes y) { return x * y; }, first, second);
//     map_channels(out, [&](int, int c) { return [k = splat(factors[c])](Lanes x) { return x * k; }; }, in);
//
// All views have the output's shape, and rows without gaps. The output may be one of the inputs.
#pragma once
#include "ops/frame/run.h"
#include "ops/frame/vector.h"

namespace ops {
using Lanes = Vector<float>;

// Where one of the two is NaN, both give the bound.
inline Lanes at_least(Lanes x, Lanes bound) { return x > bound ? x : bound; }
inline Lanes at_most(Lanes x, Lanes bound) { return x < bound ? x : bound; }
inline Lanes within(Lanes x, float low, float high) { return at_most(at_least(x, splat(low)), splat(high)); }

template <class To, class Function, class... From> void map_run(To* to, int count, Function function, From*... from) {
    int i = 0;
    for (; i + lanes<float> <= count; i += lanes<float>) store_floats(function(load_floats(from + i)...), to + i);
    if (i < count) store_floats(function(load_floats(from + i, count - i)...), to + i, count - i);
}

// function_of(n, c) gives the function for that channel.
template <class To, class FunctionOf, class... From>
void map_channels(const ViewOf<To>& out, const FunctionOf& function_of, const ViewOf<From>&... in) {
    each_run([&](int n, int c, int y, int z, int count) {
        map_run(out.at(n, c, y, 0, z), count, function_of(n, c), in.at(n, c, y, 0, z)...);
    }, out, in...);
}

template <class To, class Function, class... From>
void map_elements(const ViewOf<To>& out, const Function& function, const ViewOf<From>&... in) {
    map_channels(out, [&](int, int) { return function; }, in...);
}

// What a layer that maps its first input asks of its tensors.
constexpr Demands map_demands(TarnStatus other_type = tarn_unsupported, DataType output = DataType::none) {
    return {.same_shape = true, .takes_depth = true, .output = output, .other_type = other_type};
}
}
