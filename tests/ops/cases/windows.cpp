/*
 * Checks pooling, resizing, unpooling and cost volumes against plain formulas. Each case makes an
 * input, adds the layer and hands over the expected numbers, mostly as a function of the output
 * place. Outputs that are samples of the input go through `moved`, while means, interpolations and
 * sums of products go through `made`. The table at the end sets shapes, pads and rounding, and
 * marks the cases that a back end is expected to refuse.
 */
#include "case.h"

#include <algorithm>

#include "ops/operators.h"

namespace {
Case pooling(std::string name, Shape in, PoolOptions o) {
    return {name, real_and_bytes, [=](Net& n) {
        const Value x = n.input(in);
        const Tensor y = pool(n.b, x, o);
        const Plain truth = plain_pool(x, n.b.shape(y), o);
        return o.kind == PoolKind::max ? n.moved(y, truth) : n.made(y, truth);
    }};
}

Case bilinear(std::string name, Samples samples) {
    return {name, real_and_bytes, [=](Net& n) {
        const Value x = n.input({2, 3, 5, 7});
        // Gives the place in the input for an output index. For row 3 of 11 made from 5, it is 3 ·
        // 5 / 11 ≈ 1.36 when plain, 3.5 · 5 / 11 - 0.5 ≈ 1.09 from the middles, and 3 · 4 / 10 =
        // 1.2 from corner to corner.
        const auto along = [&](int i, int in, int out) {
            return samples == Samples::in_the_middle
                       ? (i + 0.5) * in / out - 0.5
                       : i * (samples == Samples::plain ? double(in) / out : double(in - 1) / (out - 1));
        };
        return n.made(resize_bilinear(n.b, x, {11, 18}, samples), [&](int item, int c, int h, int w) {
            const double y = along(h, 5, 11), z = along(w, 7, 18), top = std::floor(y), left = std::floor(z);
            // Neighbours can lie outside: from the middles, output row 0 is at about -0.27,
            // between rows -1 and 0. Both are limited to row 0, so the blend gives the edge sample
            // itself. The limits are the last row and column of the 5 x 7 input.
            const auto at = [&](double i, double j) {
                return double(x(item, c, int(std::clamp(i, 0.0, 4.0)), int(std::clamp(j, 0.0, 6.0))));
            };
            // Blends along the columns first, in the upper and the lower row, and then between the
            // two rows.
            const double above = at(top, left) + (z - left) * (at(top, left + 1) - at(top, left));
            const double below = at(top + 1, left) + (z - left) * (at(top + 1, left + 1) - at(top + 1, left));
            return above + (y - top) * (below - above);
        });
    }};
}

// Every back end rounds places down, or to the nearest, in single precision: these sizes keep clear of ties.
Case nearest_sample(std::string name, Extent size, Nearest mode) {
    return {name, real_and_bytes, [=](Net& n) {
        const Value x = n.input({2, 5, 5, 7});
        // Whole-number arithmetic, doubled so that adding `out` means adding a half before
        // rounding down. Row 6 of 11 from 5 lies at 2.73: 60 / 22 gives 2 for `before`, 71 / 22
        // gives 3 for `rounded`.
        const auto source = [&](int i, int in, int out) {
            // From corner to corner, the gaps between samples count, not the samples, so both
            // extents lose one. After that `in` is already the last index, which is why the limit
            // below does not take one off again.
            if (mode == Nearest::at_corners) --in, --out;
            const int rounding = mode == Nearest::before ? 0 : out;
            // Rounding can pass the end: row 10 of 11 from 5 gives 111 / 22 = 5, and the limit
            // makes it 4.
            return std::min((2 * i * in + rounding) / (2 * out), mode == Nearest::at_corners ? in : in - 1);
        };
        return n.moved(resize_nearest(n.b, x, size, mode), [&](int item, int c, int h, int w) {
            return x(item, c, source(h, 5, size.h), source(w, 7, size.w));
        });
    }};
}

Value nearest_from_middles(Net& n) {
    const Value x = n.input({2, 5, 5, 7});
    return n.moved(resize_nearest(n.b, x, {11, 3}, Nearest::before, true), [&](int item, int c, int h, int w) {
        // The middle of the output place, rounded down: the three columns come from 7 / 6 = 1, 21
        // / 6 = 3 and 35 / 6 = 5. No limit is needed, as the last middle still lies inside the
        // input.
        return x(item, c, (2 * h + 1) * 5 / (2 * 11), (2 * w + 1) * 7 / (2 * 3));
    });
}

// Places count in rows as they are stored: those of halves are rounded up to four.
Value largest_with_places(Net& n) {
    Plain values({2, 5, 6, 7});
    // Only the values 0 to 3 occur, so a window of nine has ties, and the rule for them is tested
    // too.
    const Value x = n.input(values.fill([](int item, int c, int h, int w) { return (item + c + 5 * h + 3 * w) % 4; }));
    const PoolOptions o = {.window = 3, .stride = 2, .pad = 1};
    const std::vector<Tensor> both = pool_with_index(n.b, x, o);
    const Plain largest = plain_pool(x, n.b.shape(both[0]), o);
    n.also_check(n.moved(both[0], largest));
    return n.moved(both[1], [&](int item, int c, int h, int w) {
        // Walks the window row by row and returns the first sample equal to the largest, so on a
        // tie the layer has to give the earliest place. Places in the pads are skipped before they
        // are read.
        for (int i = 0; i < 9; ++i)
            if (const int row = 2 * h - 1 + i / 3, column = 2 * w - 1 + i % 3;
                x.has(row, column) && x(item, c, row, column) == largest(item, c, h, w))
                return row * (n.type == DataType::f16 ? 8 : 7) + column;
        // Reached only if no sample within the window equals the largest.
        return -1;
    });
}

Value unpooled(Net& n) {
    const Value x = n.input({2, 5, 3, 7});
    // Each sample gets a place of its own within a block of 2 x 2, in a plane 15 wide. Item 0,
    // channel 0, row 1, column 2 goes to row 2, column 5: 2 · 15 + 5 = 35. No two samples of a
    // plane share a place, so the order of writing does not matter.
    const auto place = [](int item, int c, int h, int w) {
        return (2 * h + (c + w) % 2) * 15 + 2 * w + (item + h) % 2;
    };
    const Value places = n.input(Plain(x.shape).fill(place));
    return n.moved(unpool(n.b, x, places, {6, 15}), [&](int item, int c, int h, int w) {
        // Halving the output place finds the one sample that could have landed there. Column 14
        // belongs to no block, and the test for it comes first, since column 7 of the input does
        // not exist.
        return w < 14 && place(item, c, h / 2, w / 2) == h * 15 + w ? x(item, c, h / 2, w / 2) : 0;
    });
}

Case volume_pooling(std::string name, Shape in, Pool3dOptions o) {
    const PoolOptions p = o.plane;
    return {name, real_and_bytes, [=](Net& n) {
        const Value x = n.input(in);
        const Tensor y = pool3d(n.b, x, o);
        const auto truth = [&](int item, int c, int h, int w, int z) {
            double largest = -1e30, sum = 0, count = 0;
            // One counter runs over the window, columns fastest, then rows, then slices: in 3 x 3
            // x 3, step 14 is slice 1, row 1, column 2.
            for (int i = 0; i < o.window_d * p.window.h * p.window.w; ++i) {
                const int slice = z * o.stride_d - o.pad_front + i / p.window.w / p.window.h;
                const int row = h * p.stride.h - p.pad.top + i / p.window.w % p.window.h;
                const int column = w * p.stride.w - p.pad.left + i % p.window.w;
                const bool inside = x.has(row, column) && slice >= 0 && slice < in.d;
                // Counted pads include those after the end, but not places further out, which
                // rounding up can bring in. With 8 columns, pads of 1 and stride 2, the fifth
                // window covers columns 7, 8 and 9: 7 is a sample, 8 a counted pad, and 9 does not
                // count. Nothing lies before the front pads, so only the far ends are tested.
                count += inside || (p.count_pads && slice < in.d + o.pad_back && row < in.h + p.pad.bottom &&
                                    column < in.w + p.pad.right);
                if (!inside) continue;
                largest = std::max<double>(largest, x(item, c, row, column, slice));
                sum += x(item, c, row, column, slice);
            }
            return p.kind == PoolKind::max ? largest : sum / count;
        };
        return p.kind == PoolKind::max ? n.moved(y, truth) : n.made(y, truth);
    }, {{Backend::cpu, DataType::f16, tarn_no_room}}};
}

// A ramp along each axis stays one, from corner to corner.
Value trilinear(Net& n) {
    // Linear in each coordinate, so interpolation between samples gives the same formula at the
    // places between them, and no blending has to be written out.
    const auto ramp = [](int item, int c, double y, double x, double z) { return item - c + 2 * y + x / 2 - z; };
    const Value x = n.input(Plain({2, 3, 3, 5, 4}).fill(ramp));
    // The fields are written straight into the layer's bytes, so the offsets 32 and 61 have to
    // follow its layout. The second is not a multiple of four, which is why the depth is copied as
    // bytes and not stored through a pointer to int.
    const Tensor y = n.b.add_layer(op_resize_bilinear, {{x}}, [](void* layer) {
        const int32_t corners_and_size[] = {1, 0, 5, 13}, depth = 7;
        std::memcpy(static_cast<std::byte*>(layer) + 32, corners_and_size, sizeof corners_and_size);
        std::memcpy(static_cast<std::byte*>(layer) + 61, &depth, sizeof depth);
    })[0];
    // The steps come from the gaps between corners: rows (3 - 1) / (5 - 1) = 1/2, columns (5 - 1)
    // / (13 - 1) = 1/3, depth (4 - 1) / (7 - 1) = 1/2.
    return n.made(y, [&](int item, int c, int h, int w, int z) { return ramp(item, c, h / 2.0, w / 3.0, z / 2.0); });
}

// Channel k: the mean over c of a(c, y, x) · b(c, y, x − k · step), 0 outside.
Case likeness(std::string name, Shape in, int shifts, int step) {
    return {name, real_types, [=](Net& n) {
        const Value a = n.input(in), b = n.input(in);
        return n.made(cost_volume(n.b, a, b, shifts, step), [&](int item, int k, int y, int x) {
            // A step of 0 counts as 1. The product needs 64 bits: the last channel of the case
            // with the step 1 << 30 shifts by 4 · 2³⁰ = 2³², which 32 bits would wrap round to 0.
            const int64_t column = x - int64_t{k} * std::max(1, step);
            double sum = 0;
            // A column before the first ends the loop at once and leaves 0. With 9 shifts over 7
            // columns, channels 7 and 8 are 0 throughout.
            for (int c = 0; c < in.c && column >= 0; ++c) sum += double{a(item, c, y, x)} * b(item, c, y, int(column));
            return sum / in.c;
        });
    }};
}
}

Cases windows_cases() {
    constexpr PoolKind mean = PoolKind::average;
    using enum PoolRounding;
    // Rounding up matters where the stride does not come out even: 16 columns with pads of 1, a
    // window of 3 and stride 2 leave 15 / 2, so a ninth window starts at column 15 and reaches
    // past the pad.
    return {
        likeness("cost volume", {2, 5, 3, 7}, 9, 0),
        likeness("cost volume in steps of 3", {2, 3, 5, 33}, 4, 3),
        likeness("cost volume in steps beyond all numbers", {1, 1, 1, 5}, 5, 1 << 30),
        pooling("largest of 3 x 3", {2, 3, 23, 19}, {.window = 3, .stride = 2, .pad = 1, .rounding = up}),
        pooling("largest of 2 x 2", {2, 3, 13, 11}, {.window = 2, .stride = 2, .rounding = up_inside}),
        pooling("largest of 5 x 5", {2, 3, 7, 6}, {.window = 5, .stride = 1, .pad = 2}),
        without_opencl_kernel(
            pooling("largest of 2 x 3", {2, 3, 7, 6}, {.window = {2, 3}, .stride = 1, .pad = {1, 0, 0, 1}})),
        pooling("largest, short of the edge", {2, 3, 12, 11}, {.window = 2, .stride = 2, .count_pads = true}),
        pooling("largest of a plane", {1, 5, 9, 7}, {.whole_plane = true}),
        pooling("mean of 3 x 3", {2, 3, 29, 31},
                {.kind = mean, .window = 3, .stride = 1, .pad = 1, .count_pads = true}),
        refused_by(Backend::cpu, tarn_unsupported,
                   pooling("mean of 3 x 3, without its pads", {2, 3, 9, 7}, {.kind = mean, .window = 3, .pad = 1})),
        pooling("mean of 2 x 2", {2, 3, 29, 31},
                {.kind = mean, .window = 2, .stride = 2, .rounding = up_inside, .count_pads = true}),
        pooling("mean of 3 x 3, stride 2", {2, 3, 15, 16},
                {.kind = mean, .window = 3, .stride = 2, .pad = 1, .rounding = up}),
        without_opencl_kernel(
            pooling("mean of 3 x 2", {2, 3, 8, 9},
                    {.kind = mean, .window = {3, 2}, .stride = 1, .pad = 1, .count_pads = true})),
        pooling("mean, short of the edge", {2, 3, 12, 11},
                {.kind = mean, .window = 3, .stride = 2, .count_pads = true}),
        pooling("mean of a plane", {1, 5, 9, 7}, {.kind = mean, .whole_plane = true}),
        pooling("largest of a large plane", {2, 2, 35, 33}, {.whole_plane = true}),
        pooling("mean of a column", {2, 2, 13, 1}, {.kind = mean, .whole_plane = true}),
        pooling("largest of each row", {2, 2, 3, 33}, {.window = {1, 33}}),
        pooling("mean of each row", {2, 2, 3, 13}, {.kind = mean, .window = {1, 13}}),
        without_opencl_kernel(pooling("mean of 4 x 4", {2, 5, 9, 33},
                                      {.kind = mean, .window = 4, .stride = 4, .pad = 1})),
        without_opencl_kernel(pooling("mean of 5 x 4", {2, 5, 15, 34},
                                      {.kind = mean, .window = {5, 4}, .stride = 4, .pad = 1, .count_pads = true})),
        refused_by(Backend::opencl, tarn_unsupported,
                   {"largest with places", real_types, largest_with_places,
                    {no_floats_on_vulkan, no_halves_on_vulkan}}),
        {"unpooled", {DataType::f32}, unpooled},
        volume_pooling("largest of 3 x 3 x 3", {2, 5, 5, 7, 3}, {{.window = 3, .pad = 1}, 3, 1, 1, 1}),
        volume_pooling("largest of 2 x 2 x 2", {2, 5, 5, 33, 5},
                       {{.window = 2, .stride = 2, .rounding = up_inside}, 2, 2}),
        volume_pooling("mean of 3 x 3 x 3", {2, 5, 5, 7, 4},
                       {{.kind = mean, .window = 3, .stride = 2, .pad = 1}, 3, 2, 1, 1}),
        volume_pooling("mean of 3 x 3 x 3, with its pads", {2, 5, 6, 8, 4},
                       {{.kind = mean, .window = 3, .stride = 2, .pad = 1, .rounding = up, .count_pads = true},
                        3, 2, 1, 1}),
        volume_pooling("largest of 3 x 3 x 3, stride 2", {2, 5, 7, 8, 6},
                       {{.window = 3, .stride = 2, .rounding = up}, 3, 2}),
        volume_pooling("mean of 2 x 2 x 2", {2, 5, 5, 7, 4}, {{.kind = mean, .window = 2, .stride = 2}, 2, 2}),
        volume_pooling("mean of 3 x 3 x 3, stride 1", {2, 5, 5, 7, 3},
                       {{.kind = mean, .window = 3, .pad = {1, 0, 1, 2}}, 3, 1, 0, 1}),
        volume_pooling("every other of a volume", {2, 5, 5, 7, 3}, {{.stride = 2}, 1, 2}),
        volume_pooling("mean of a volume", {2, 5, 5, 7, 3},
                       {{.kind = mean, .window = {5, 7}, .whole_plane = true}, 3}),
        refused_by(Backend::cpu, tarn_unsupported, {"nearest, from middles", real_types, nearest_from_middles}),
        nearest_sample("nearest before", {11, 33}, Nearest::before),
        nearest_sample("nearest before, fewer", {2, 3}, Nearest::before),
        nearest_sample("nearest", {11, 33}, Nearest::rounded),
        nearest_sample("nearest, corner to corner", {12, 18}, Nearest::at_corners),
        refused_by(Backend::cpu, tarn_no_room, {"trilinear", real_types, trilinear}),
        bilinear("bilinear", Samples::plain),
        bilinear("bilinear, from middles", Samples::in_the_middle),
        bilinear("bilinear, corner to corner", Samples::at_corners),
    };
}
