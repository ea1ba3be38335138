// The pass along an axis, for operators that weigh each element against the others at its place.
//
//     across_slices(in, out, dim_c, [](Slices<float> x, Slices<float> y, int places) { ... x[c][i] ... });
//
// It takes a block of neighbouring places at a time: so loops run along memory, and what they keep for each place fits
// on the stack and in the first cache.
#pragma once
#include <algorithm>

#include "ops/frame/map.h"
#include "ops/frame/totals.h"

namespace ops {
constexpr int block_places = 512;

// One block: slice s holds the elements with index s along the axis.
template <class T> struct Slices {
    T* first;
    ptrdiff_t step;
    int count;

    T* operator[](int s) const { return first + s * step; }
};

// The views differ at most along the axis.
template <class In, class Out, class Visit>
void across_slices(const ViewOf<In>& in, const ViewOf<Out>& out, Dimension axis, Visit&& visit) {
    each_run([&](int n, int c, int y, int z, int count) {
        for (int x = 0; x < count; x += block_places)
            visit(Slices<In>{in.at(n, c, y, x, z), in.step[axis], in.shape[axis]},
                  Slices<Out>{out.at(n, c, y, x, z), out.step[axis], out.shape[axis]},
                  std::min(block_places, count - x));
    }, in.part(axis, 0, 1), out.part(axis, 0, 1));
}

// For each place, result = take(result, element) from slice to slice. It takes Lanes.
template <class T, class Take> void fold_slices(Slices<T> x, int places, float start, Take take, float* results) {
    std::fill_n(results, places, start);
    for (int s = 0; s < x.count; ++s) map_run(results, places, take, results, x[s]);
}

template <class T> void sums_of(Slices<T> x, int places, float* sums) {
    fold_slices(x, places, 0, [](Lanes sum, Lanes v) { return sum + v; }, sums);
}

// Both pass over NaN.
template <class T> void largest_of(Slices<T> x, int places, float* largest) {
    fold_slices(x, places, lowest_of<float>, [](Lanes most, Lanes v) { return at_least(v, most); }, largest);
}
inline void largest_of(Slices<uint8_t> x, int places, uint8_t* __restrict largest) {
    std::fill_n(largest, places, uint8_t{0});
    for (int s = 0; s < x.count; ++s)
        for (int i = 0; i < places; ++i) largest[i] = std::max(largest[i], x[s][i]);
}
}
