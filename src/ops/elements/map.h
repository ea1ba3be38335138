// Runs a layer on the CPU whose outputs each depend on the input at their own place alone.
//
//     return map_floats(net, layer, [](Vector<float> x) { return x * x; });
#pragma once
#include "ops/frame/run.h"
#include "ops/frame/vector.h"

namespace ops {
template <class Function> int map_floats(TarnNet* net, uint32_t layer, Function function) {
    return run_as<float>(net, layer, {.same_shape = true}, [&]<class T>(const ViewOf<T>& in, const ViewOf<T>& out) {
        each_run([&](int n, int c, int y, int z, int count) {
            const T* const from = in.at(n, c, y, 0, z);
            T* const to = out.at(n, c, y, 0, z);
            int i = 0;
            for (; i + lanes<float> <= count; i += lanes<float>) store_floats(function(load_floats(from + i)), to + i);
            if (i < count) store_floats(function(load_floats(from + i, count - i)), to + i, count - i);
        }, in, out);
        return tarn_ok;
    });
}
}
