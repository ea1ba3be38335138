// The operators that read at places which their data name.
#include <algorithm>

#include "case.h"

namespace {
// How much sample i counts for a coordinate.
double share(int i, double coordinate, int size, const GridOptions& o) {
    // One mirroring may not be enough, hence the loop: 4.5 becomes 2 - 4.5 = -2.5, then -2 + 2.5 =
    // 0.5. The coordinate must be finite, or this never ends.
    while (o.outside == GridOutside::reflection && std::abs(coordinate) > 1)
        coordinate = std::copysign(2, coordinate) - coordinate;
    // Aligned, -1 and 1 are the centres of the first and last sample; otherwise they are the outer
    // edges, half a sample further out. With 7 samples, 0.5 lands at 0.75 * 6 = 4.5 or at (1.5 * 7
    // - 1) / 2 = 4.75.
    double place = o.align_corners ? (coordinate + 1) / 2 * (size - 1) : ((coordinate + 1) * size - 1) / 2;
    // Reflection needs the clamp too, since edges at ±1 lie half a sample beyond the centres.
    // Under zeros the place stays outside, and the share that falls there is simply missing from
    // the sum.
    if (o.outside != GridOutside::zeros) place = std::clamp(place, 0.0, size - 1.0);
    // Linear at place 4.75 gives sample 4 a share of 0.25 and sample 5 one of 0.75. For nearest,
    // nearbyint in the default rounding mode takes halves to the even neighbour, 2.5 to 2.
    return o.sampling == GridSampling::nearest ? i == std::nearbyint(place) : std::max(1 - std::abs(place - i), 0.0);
}

Case sampled(GridOptions o, bool volume, bool constant_grid = false) {
    const std::string name = std::string(volume ? "volume" : "plane") + (constant_grid ? " by a constant" : "") +
                             ", sampling " + std::to_string(int(o.sampling)) + ", outside " +
                             std::to_string(int(o.outside)) + (o.align_corners ? ", corners aligned" : "");
    return {name, real_types, [=](Net& n) {
        const Value x = n.input({2, 3, 5, 7, volume ? 3 : 1});
        // A plane's grid is item, output row, output column, coordinate. A volume's is item,
        // output slice, output column, coordinate, with the output row as its depth, so {2, 2, 5,
        // 3, 3} makes 2 slices of 3 rows and 5 columns.
        Plain grid(volume ? Shape{2, 2, 5, 3, 3} : Shape{2, 3, 9, 2});
        // 4.5 is far enough out to be mirrored more than once; 1.3 passes the edge on either side.
        const float reach = o.outside == GridOutside::reflection ? 4.5f : 1.3f;
        const Floats places = n.numbers(grid.data.size(), {-reach, reach});
        grid.data.assign(places.begin(), places.end());
        const Tensor y = constant_grid ? grid_sample(n.b, x, places, grid.shape, o)
                                       : grid_sample(n.b, x, n.input(grid), o);
        return n.made(y, [&](int item, int c, int h, int w, int z) {
            const auto along = [&](int axis, int i, int size) {
                // Axis 0 holds the column, 1 the row and 2 the slice.
                return share(i, volume ? grid(item, z, w, axis, h) : grid(item, h, w, axis), size, o);
            };
            double sum = 0;
            // Goes over the whole input, though most shares are 0, so that no choice of neighbours
            // is needed that could itself be wrong.
            for (int slice = 0; slice < x.shape.d; ++slice)
                for (int row = 0; row < x.shape.h; ++row)
                    for (int column = 0; column < x.shape.w; ++column)
                        sum += x(item, c, row, column, slice) * along(0, column, x.shape.w) * along(1, row, x.shape.h) *
                               (volume ? along(2, slice, x.shape.d) : 1);
            return sum;
        });
    }};
}

// Sides that are powers of two have centres that halves can name.
Value by_identity_grid(Net& n) {
    const Value x = n.input({2, 3, 4, 8});
    // The inverse of the unaligned formula in share, for 4 rows and 8 columns: row 0 gets -0.75,
    // and (0.25 * 4 - 1) / 2 is 0 again. The fill's channel is the output row and its height the
    // output column.
    const auto centre = [](int, int y, int w, int axis) { return axis ? (y + 0.5) / 2 - 1 : (w + 0.5) / 4 - 1; };
    return n.moved(grid_sample(n.b, x, n.input(Plain({2, 4, 8, 2}).fill(centre))),
                   [&](int item, int c, int h, int w) { return x(item, c, h, w); });
}

// Only for grids that arrive as an input; the cases with a constant grid go without this refusal.
Case with_grid_as_input(Case c) { return refused_by(Backend::vulkan, tarn_unsupported, std::move(c)); }

constexpr int levels = 4, colours = 3, outputs = 2;
constexpr Shape image_shape = {2, colours, 7, 13}, guide_shape = {2, 1, 7, 13};

Case sliced_bilaterally(std::string name, bool has_offset) {
    return {name, real_types, [=](Net& n) {
        const int terms = colours + has_offset;
        const Value grid = n.input({2, outputs * terms * levels, 3, 5});
        const Value guide = n.input(guide_shape, {.range = Range{0, 1}}), image = n.input(image_shape);
        const auto weight = [](int cell, double part, int cells) {
            // Turns a part from 0 to 1 into share's coordinate from -1 to 1. Border keeps the
            // shares summing to 1 at the ends: guide 0 would land at -0.5 and is held at level 0,
            // while guide 0.5 over 4 levels lands at 1.5, half on level 1 and half on level 2.
            return share(cell, 2 * part - 1, cells, {.outside = GridOutside::border});
        };
        const Tensor y = bilateral_slice(n.b, grid, guide, image, levels, has_offset);
        return n.made(y, [&](int item, int o, int h, int w) {
            // The grid's channels run over outputs, then terms, then levels fastest: with offsets,
            // output 1, term 2, level 3 is channel (1 * 4 + 2) * 4 + 3 = 27. The term after the
            // colours is the offset and multiplies 1 instead of the image.
            double sum = 0;
            for (int c = 0; c < terms; ++c)
                for (int z = 0; z < levels; ++z)
                    for (int row = 0; row < grid.shape.h; ++row)
                        for (int column = 0; column < grid.shape.w; ++column)
                            sum += grid(item, (o * terms + c) * levels + z, row, column) *
                                   (c < colours ? image(item, c, h, w) : 1) * weight(z, guide(item, 0, h, w), levels) *
                                   weight(row, (h + 0.5) / image_shape.h, grid.shape.h) *
                                   weight(column, (w + 0.5) / image_shape.w, grid.shape.w);
            return sum;
        });
    }};
}

Value by_one_affine_map(Net& n) {
    constexpr float map[outputs][colours + 1] = {{0.5f, -1, 0.25f, 2}, {0, 1.5f, 1, -0.5f}};
    // Undoes that channel order: 27 / 4 = 6, then 6 / 4 = 1 and 6 % 4 = 2 pick map[1][2]. The
    // plain 4s are the terms, colours + 1, and must change with colours.
    const auto everywhere = [&](int, int c, int, int) { return map[c / levels / 4][c / levels % 4]; };
    const Value grid = n.input(Plain({2, outputs * 4 * levels, 3, 5}).fill(everywhere));
    const Value guide = n.input(guide_shape, {.range = Range{0, 1}}), x = n.input(image_shape);
    // The map is the same in every cell and the shares sum to 1, so neither guide nor position
    // matters, and the expected value needs no interpolation.
    return n.made(bilateral_slice(n.b, grid, guide, x, levels, true), [&](int i, int o, int h, int w) {
        return map[o][0] * x(i, 0, h, w) + map[o][1] * x(i, 1, h, w) + map[o][2] * x(i, 2, h, w) + map[o][3];
    });
}
}

Cases sampling_cases() {
    Cases all = {
        only_as_listed(with_grid_as_input({"an identity grid", real_types, by_identity_grid})),
        sampled({}, false, true),
        sampled({}, true, true),
        sliced_bilaterally("bilateral slice", false),
        sliced_bilaterally("bilateral slice with offsets", true),
        {"a bilateral grid of one affine map", real_types, by_one_affine_map},
    };
    for (const GridSampling sampling : {GridSampling::linear, GridSampling::nearest})
        for (const GridOutside outside : {GridOutside::zeros, GridOutside::border, GridOutside::reflection})
            for (const bool align_corners : {false, true})
                for (const bool volume : {false, true}) {
                    all.push_back(with_grid_as_input(sampled({sampling, outside, align_corners}, volume)));
                    // That picks planes without aligned corners and volumes with them, 12 constant
                    // grids beside the 24 given as inputs.
                    if (volume == align_corners)          // with it as a constant: each kind once
                        all.push_back(sampled({sampling, outside, align_corners}, volume, true));
                }
    return all;
}
