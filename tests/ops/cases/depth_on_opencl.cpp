// Volumes in maps and movers that only OpenCL takes in both precisions. Its third work index runs through D too.
#include "case.h"
#include "ops/elements/elements.h"
#include "ops/movement/movement.h"
#include "ops/operators.h"

namespace {
// Two items of five channels, 3 rows, 7 columns and 3 slices. Shape puts the depth last.
constexpr Shape volume = {2, 5, 3, 7, 3};

// The layer has a number for each channel.
Case with_numbers(std::string name, Tensor (*layer)(NetBuilder&, Tensor, Floats), float (*truth)(float, float)) {
    // Both functions are plain pointers, so the lambdas in the table must capture nothing. Their
    // auto parameters take their types from the pointer.
    return {name, real_types, [=](Net& n) {
        const Value x = n.input(volume);
        const Floats numbers = n.numbers(size_t(volume.c));
        return n.made(layer(n.b, x, numbers), [&](int i, int c, int h, int w, int z) {
            return truth(x(i, c, h, w, z), numbers[size_t(c)]);
        });
    }};
}

// `source` gives the input's place for one of the output.
Case moved(std::string name, Tensor (*layer)(NetBuilder&, Tensor), Shape (*source)(Shape)) {
    return {name, real_types, [=](Net& n) {
        const Value x = n.input(volume);
        // Goes through moved(), so the values must match without any tolerance.
        return n.moved(layer(n.b, x), [&](int i, int c, int h, int w, int z) {
            const Shape from = source({i, c, h, w, z});
            return x(from.n, from.c, from.h, from.w, from.d);
        });
    }};
}
}

// Transposing counts the axes as n, c, d, h, w, unlike Shape: {0, 2, 1, 3, 4} swaps channels and
// slices. Tiling takes its repeats in Shape's order, so {2, 1, 2, 1, 2} gives {4, 5, 6, 7, 6}. The
// truths run backwards, from output to input: with an edge of 2 to the left, column 5 reads column
// 3, and columns 0 to 2 all read column 0.
Cases depth_on_opencl_cases() {
    return {
        with_numbers("PReLU", prelu, [](float x, float slope) { return x > 0 ? x : slope * x; }),
        with_numbers("scaled by the third record",
                     [](auto& b, auto x, auto a) { return scale(b, x, a, a, Act::none, {}, op_scale.opencl[2]); },
                     [](float x, float a) { return a * x + a; }),
        moved("tiled", [](auto& b, auto x) { return tile(b, x, {2, 1, 2, 1, 2}); },
              [](Shape p) { return Shape{p.n % volume.n, p.c, p.h % volume.h, p.w, p.d % volume.d}; }),
        moved("channels and slices transposed", [](auto& b, auto x) { return transpose(b, x, {0, 2, 1, 3, 4}); },
              [](Shape p) { return Shape{p.n, p.d, p.h, p.w, p.c}; }),
        moved("all axes transposed", [](auto& b, auto x) { return transpose(b, x, {4, 2, 3, 1, 0}); },
              [](Shape p) { return Shape{p.w, p.h, p.d, p.n, p.c}; }),
        moved("the edge to the left",
              [](auto& b, auto x) { return pad3d(b, x, {.pad = {0, 2, 0, 0}, .mode = BorderMode::replicate}); },
              [](Shape p) { return Shape{p.n, p.c, p.h, std::max(p.w - 2, 0), p.d}; }),
    };
}
