#include "case.h"

#include <algorithm>

#include "ops/operators.h"

namespace {
Case pooling(std::string name, Shape in, PoolOptions o) {
    return {name, real_types, [=](Net& n) {
        const Value x = n.input(in);
        const Tensor y = pool(n.b, x, o);
        const Plain truth = plain_pool(x, n.b.shape(y), o);
        return o.kind == PoolKind::max ? n.moved(y, truth) : n.made(y, truth);
    }, {no_halves_on_cpu}};
}

Case bilinear(std::string name, Samples samples) {
    return {name, real_types, [=](Net& n) {
        const Value x = n.input({2, 3, 5, 7});
        const auto along = [&](int i, int in, int out) {
            return samples == Samples::in_the_middle
                       ? (i + 0.5) * in / out - 0.5
                       : i * (samples == Samples::plain ? double(in) / out : double(in - 1) / (out - 1));
        };
        return n.made(resize_bilinear(n.b, x, {11, 18}, samples), [&](int item, int c, int h, int w) {
            const double y = along(h, 5, 11), z = along(w, 7, 18), top = std::floor(y), left = std::floor(z);
            const auto at = [&](double i, double j) {
                return double(x(item, c, int(std::clamp(i, 0.0, 4.0)), int(std::clamp(j, 0.0, 6.0))));
            };
            const double above = at(top, left) + (z - left) * (at(top, left + 1) - at(top, left));
            const double below = at(top + 1, left) + (z - left) * (at(top + 1, left + 1) - at(top + 1, left));
            return above + (y - top) * (below - above);
        });
    }, {no_halves_on_cpu}};
}

// A ramp along each axis stays one, from corner to corner.
Value trilinear(Net& n) {
    const auto ramp = [](int item, int c, double y, double x, double z) { return item - c + 2 * y + x / 2 - z; };
    const Value x = n.input(Plain({2, 3, 3, 5, 4}).fill(ramp));
    const Tensor y = n.b.add_layer(op_resize_bilinear, {{x}}, [](void* layer) {
        const int32_t corners_and_size[] = {1, 0, 5, 13}, depth = 7;
        std::memcpy(static_cast<std::byte*>(layer) + 32, corners_and_size, sizeof corners_and_size);
        std::memcpy(static_cast<std::byte*>(layer) + 61, &depth, sizeof depth);
    })[0];
    return n.made(y, [&](int item, int c, int h, int w, int z) { return ramp(item, c, h / 2.0, w / 3.0, z / 2.0); });
}
}

Cases windows_cases() {
    constexpr PoolKind mean = PoolKind::average;
    using enum PoolRounding;
    return {
        pooling("largest of 3 x 3", {2, 3, 23, 19}, {.window = 3, .stride = 2, .pad = 1, .rounding = up}),
        pooling("largest of 2 x 2", {2, 3, 13, 11}, {.window = 2, .stride = 2, .rounding = up_inside}),
        pooling("largest of 5 x 5", {2, 3, 7, 6}, {.window = 5, .stride = 1, .pad = 2}),
        without_opencl_kernel(
            pooling("largest of 2 x 3", {2, 3, 7, 6}, {.window = {2, 3}, .stride = 1, .pad = {1, 0, 0, 1}})),
        pooling("largest, short of the edge", {2, 3, 12, 11}, {.window = 2, .stride = 2, .count_pads = true}),
        pooling("largest of a plane", {1, 5, 9, 7}, {.whole_plane = true}),
        pooling("mean of 3 x 3", {2, 3, 29, 31}, {.kind = mean, .window = 3, .stride = 1, .pad = 1, .count_pads = true}),
        pooling("mean of 2 x 2", {2, 3, 29, 31}, {.kind = mean, .window = 2, .stride = 2, .rounding = up_inside, .count_pads = true}),
        pooling("mean of 3 x 3, stride 2", {2, 3, 15, 16}, {.kind = mean, .window = 3, .stride = 2, .pad = 1, .rounding = up}),
        without_opencl_kernel(
            pooling("mean of 3 x 2", {2, 3, 8, 9}, {.kind = mean, .window = {3, 2}, .stride = 1, .pad = 1, .count_pads = true})),
        pooling("mean, short of the edge", {2, 3, 12, 11}, {.kind = mean, .window = 3, .stride = 2, .count_pads = true}),
        pooling("mean of a plane", {1, 5, 9, 7}, {.kind = mean, .whole_plane = true}),
        pooling("largest of a large plane", {2, 2, 35, 33}, {.whole_plane = true}),
        pooling("mean of a column", {2, 2, 13, 1}, {.kind = mean, .whole_plane = true}),
        pooling("largest of each row", {2, 2, 3, 33}, {.window = {1, 33}}),
        pooling("mean of each row", {2, 2, 3, 13}, {.kind = mean, .window = {1, 13}}),
        refused_by(Backend::cpu, tarn_no_room, {"trilinear", real_types, trilinear}),
        bilinear("bilinear", Samples::plain),
        bilinear("bilinear, from middles", Samples::in_the_middle),
        bilinear("bilinear, corner to corner", Samples::at_corners),
    };
}
