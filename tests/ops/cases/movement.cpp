/*
 * Checks the operators that join, cut, pad, repeat, pick and rearrange elements. A case makes its
 * inputs, calls the operator and hands the tensor over with a function that computes the element
 * expected at each output place. Where an output element is a plain copy of an input element, Move
 * needs just the map from output place to input place and turns into a Case by conversion. The
 * list at the end holds the direct cases and then appends the round trips and those set apart
 * because of the CPU.
 */
#include "ops/movement/movement.h"

#include "case.h"
#include "ops/elements/elements.h"

namespace {
// Bytes come in different ranges and leave in a third, which may clip.
Case joined(std::string name, Dimension axis, int more, std::optional<Range> range = {}) {
    return {name, real_and_bytes, [=](Net& n) {
        // x takes the shape as written here. The variable is then changed for the other input, so
        // the size of the first part must be read from x.shape afterwards.
        Shape second = {2, 5, 4, 7};
        const Value x = n.input(second);
        second[axis] = more;
        const Value y = n.input(second);
        // Bytes are rescaled from the range of their input to that of the output, which rounds, so
        // quantised types get a tolerance of 1 and the others 0.
        n.tolerance = is_quantised(n.type);
        return n.made(concat(n.b, {x, y}, axis), [&](int i, int c, int h, int w) {
            Shape place = {i, c, h, w};
            const bool beyond = place[axis] >= x.shape[axis];
            // With four rows in x, output row 5 becomes row 1 of y.
            if (beyond) place[axis] -= x.shape[axis];
            return (beyond ? y : x)(place.n, place.c, place.h, place.w);
        }, range);
    }};
}

Case spread(std::string name, int block, DepthOrder order) {
    return {name, real_types, [=](Net& n) {
        const Value x = n.input({2, 5 * block * block, 3, 5});
        return n.moved(depth_to_space(n.b, x, block, order), [&](int i, int c, int h, int w) {
            // Counts the positions within a block row by row. In a block of 2, an odd row and an
            // even column give place 2. Output channel 3 then comes from channel 2 · 5 + 3 = 13
            // with blocks_first, and from 3 · 4 + 2 = 14 with channels_first.
            const int place = h % block * block + w % block;
            const int channel = order == DepthOrder::blocks_first ? place * 5 + c : c * block * block + place;
            return x(i, channel, h / block, w / block);
        });
    }};
}

using Types = std::vector<DataType>;
const Types floats_and_bytes = {DataType::f32, DataType::u8};
// A Shape lists d last, so the volume has 4 rows, 7 columns and 3 slices, although transpose
// counts d as its third axis.
constexpr Shape odd = {2, 5, 3, 7}, volume = {2, 5, 4, 7, 3};

float at(const Plain& x, Shape place) { return x(place.n, place.c, place.h, place.w, place.d); }

// `source` tells from which place of the input each one of the output comes.
struct Move {
    std::string name;
    Types types;
    Shape shape;
    std::function<Tensor(NetBuilder&, Tensor)> call;
    // By default each element stays where it was, which suits chains that undo themselves.
    std::function<Shape(Shape)> source = [](Shape place) { return place; };
    std::optional<TarnLayout> layout = {};
    std::vector<Case::Refusal> refusals = {};

    // Implicit, so that a Move can stand directly in a list of cases. The function keeps its own
    // copy of the Move, because the temporary it was made from is gone by the time the case runs.
    operator Case() const {
        return {name, types, [move = *this](Net& n) {
            const Value x = n.input(move.shape, {.layout = move.layout});
            return n.moved(move.call(n.b, x),
                           [&](int i, int c, int h, int w, int z) { return at(x, move.source({i, c, h, w, z})); });
        }, refusals};
    }
};

Case gathered_blocks(std::string name, int block, DepthOrder order) {
    return Move{name, real_types, {2, 5, 3 * block, 7 * block},
                [=](NetBuilder& b, Tensor x) { return space_to_depth(b, x, block, order); }, [=](Shape p) {
        // The reverse of the map in spread. With channels_first and blocks of 3, output channel 17
        // is place 17 % 9 = 8 of input channel 1, so it reads row 3 · h + 2 and column 3 · w + 2.
        // The slice index is spelled out as 0, because at() reads d as well.
        const bool blocks_first = order == DepthOrder::blocks_first;
        const int place = blocks_first ? p.c / 5 : p.c % (block * block);
        return Shape{p.n, blocks_first ? p.c % 5 : p.c / (block * block), p.h * block + place / block,
                     p.w * block + place % block, 0};
    }};
}

// Output axis k is input axis order[k], where `axes` says which dimensions these are.
template <class Order> auto turned_back(Order order, std::vector<Dimension> axes = {dim_n, dim_c, dim_h, dim_w}) {
    return [=](Shape place) {
        // Starting from a copy keeps the index of a dimension that axes leaves out, such as d with
        // four axes. For the order N, H, W, C, the output's c becomes the input's h, its h the
        // input's w, and its w the input's c.
        Shape source = place;
        for (size_t k = 0; k < axes.size(); ++k) source[axes[order[k]]] = place[axes[k]];
        return source;
    };
}

Case permuted(std::string name, std::array<Dimension, 4> order, Shape shape = odd) {
    return Move{name, real_and_bytes, shape, [=](NetBuilder& b, Tensor x) { return permute(b, x, order); },
                turned_back(order)};
}

Case transposed(std::string name, Types types, std::vector<uint32_t> order, std::optional<TarnLayout> layout = {}) {
    const auto call = [=](NetBuilder& b, Tensor x) { return transpose(b, x, order); };
    // The length of the order picks the input: four numbers permute the planes of odd, five
    // permute the volume. The layout is handed on with five only.
    if (order.size() == 4) return Move{name, types, odd, call, turned_back(order)};
    // Axis numbers count d between c and h here. The order {0, 1, 3, 4, 2} thus turns 3 slices of
    // 4 x 7 into 4 slices of 7 x 3.
    return Move{name, types, volume, call, turned_back(order, {dim_n, dim_c, dim_d, dim_h, dim_w}), layout};
}

Case reshaped(std::string name, Types types, Shape from, Shape target,
              ElementOrder order = ElementOrder::channels_first) {
    return {name, types, [=](Net& n) {
        const Value x = n.input(from);
        const Tensor y = reshape(n.b, x, target, order);
        // The target may hold 0 or -1 in place of a size, so the real sizes are read back from the
        // built tensor.
        const Shape to = n.b.shape(y);
        return n.moved(y, [&](int i, int c, int h, int w, int z) {
            // Reads the data straight through, which relies on Plain storing its elements in the
            // order n, c, d, h, w.
            if (order == ElementOrder::channels_first)
                return x.data[size_t((((i * to.c + c) * to.d + z) * to.h + h) * to.w + w)];
            // Here the channel runs fastest on both sides. From {2, 5, 3, 7} to {1, 6, 7, 5},
            // output channel 3 at row 2, column 4 is element 14 · 6 + 3 = 87. That is channel 2 of
            // pixel 17, so it comes from row 2, column 3 of item 0. Slices are left out, so this
            // order is for shapes without depth.
            const int k = ((i * to.h + h) * to.w + w) * to.c + c, pixel = k / from.c, row = pixel / from.w;
            return x(row / from.h, k % from.c, row % from.h, pixel % from.w);
        });
    }};
}

// Without points: three equal pieces.
Case sliced(std::string name, Shape shape, Dimension axis, std::vector<int> points) {
    return {name, real_and_bytes, [=](Net& n) {
        const Value x = n.input(shape);
        // Where the current piece starts along the axis: the sum of the sizes of the pieces before
        // it. Points 1 and 3 give the starts 0, 1 and 3.
        int begin = 0;
        for (const Tensor piece : points.empty() ? split(n.b, x, axis, 3) : slice(n.b, x, axis, points)) {
            // The function refers to begin itself, so it has to be evaluated within this call,
            // before begin moves on to the next piece.
            n.also_check(n.moved(piece, [&](int i, int c, int h, int w) {
                Shape place = {i, c, h, w, 0};
                place[axis] += begin;
                return at(x, place);
            }));
            begin += n.b.shape(piece)[axis];
        }
        // A case returns one Value, so the last piece is taken out of the results again and
        // returned instead of being kept there twice. This needs at least one piece.
        const Value last = n.results.back();
        n.results.pop_back();
        return last;
    }};
}

Case thinned(std::string name, std::vector<Cut> cuts) {
    constexpr Shape shape = {2, 7, 9, 33};
    const auto call = [=](NetBuilder& b, Tensor x) { return strided_slice(b, x, cuts); };
    return Move{name, real_and_bytes, shape, call, [=](Shape p) {
        // A negative begin counts from the end: -4 of 9 rows starts at row 5. With begin 2 and
        // step 2, output column 3 comes from column 8. The end of a cut has no part in the map, as
        // it affects just how many elements there are.
        for (const Cut& cut : cuts)
            p[cut.axis] = cut.begin + (cut.begin < 0 ? shape[cut.axis] : 0) + p[cut.axis] * cut.step;
        return p;
    }};
}

Case tiled(std::string name, Shape shape, Tensor (*call)(NetBuilder&, Tensor, Shape), Shape argument) {
    const auto with_argument = [=](NetBuilder& b, Tensor x) { return call(b, x, argument); };
    return Move{name, real_and_bytes, shape, with_argument, [=](Shape p) {
        // One map serves both tile and tile_to, since the input simply repeats from the corner.
        // The target need not be a multiple of the input: of 33 columns made from 7, column 32 is
        // column 4 again.
        for (int axis = 0; axis < dimensions; ++axis) p[axis] %= shape[axis];
        return p;
    }};
}

Case cropped(std::string name, CropWindow window) {
    constexpr Shape shape = {2, 5, 6, 33};
    const auto call = [=](NetBuilder& b, Tensor x) { return crop(b, x, window); };
    return Move{name, real_and_bytes, shape, call, [=](Shape p) {
        // A window that starts before the corner is moved to it, and one that runs past the edge
        // repeats the last row or column. From top 4 with height 5, the 6 rows yield rows 4, 5, 5,
        // 5, 5.
        p.h = std::min(std::max(window.top, 0) + p.h, shape.h - 1);
        p.w = std::min(std::max(window.left, 0) + p.w, shape.w - 1);
        return p;
    }, {}, {no_halves_on_cpu}};
}

// The function pad has the same signature as pad3d and can be passed in its place. The vector at
// the end is built from a count and a value, so a volume gets one expected refusal and a plane
// gets none.
Case padded(std::string name, Types types, Shape shape, PadOptions o, decltype(&pad) call = pad3d) {
    return {name, types, [=](Net& n) {
        const Value x = n.input(shape, {.layout = TarnLayout::nchw});
        return n.moved(call(n.b, x, o), [&](int i, int c, int h, int w, int z) {
            // Moves the output place back by the padding in front of it: with 2 rows on top,
            // output row 0 is row -2 of the input, and with -1 it is row 1, which cuts a row off.
            // Padding behind the data changes the output size but not this map.
            const Shape p = {i, c, border_index(o.mode, h - o.pad.top, shape.h),
                             border_index(o.mode, w - o.pad.left, shape.w),
                             border_index(o.mode, z - o.front, shape.d)};
            // A negative index stands for a place without a source. One such axis is enough to
            // give the constant, even if the others lie inside.
            return p.h < 0 || p.w < 0 || p.d < 0 ? o.value : at(x, p);
        });
    }, std::vector(shape.d > 1, no_halves_on_cpu)};
}

Case upsampled(std::string name, Types types, Shape shape, int factor, float scale = 1) {
    return {name, types, [=](Net& n) {
        const Value x = n.input(shape);
        // Each element fills a block of factor x factor: with factor 3, rows 3 to 5 all come from
        // row 1.
        return n.moved(upsample(n.b, x, factor, scale),
                       [&](int i, int c, int h, int w) { return x(i, c, h / factor, w / factor) * scale; });
    }};
}

// Six places along the axis. A list lies along it too.
Case picked(std::string name, Dimension axis, IndexForm form, bool by_int32 = true) {
    // Indices that are cast to integers are tried with f32 data alone; without the cast they have
    // the same type as the data.
    return {name, by_int32 ? Types{DataType::f32} : real_types, [=](Net& n) {
        const Value x = n.input(odd);
        // A list has size 1 along the other axes, so a list of channels is {1, 6, 1, 1}. A tensor
        // of indices has the input's shape except along the axis.
        Shape shape = form == IndexForm::list ? Shape{} : odd;
        shape[axis] = 6;
        const auto some_place = [&](int i, int c, int h, int w) {
            // The remainder keeps each index within the axis. A list over 5 channels reads 1, 2,
            // 3, 4, 0, 1, so it also picks one channel twice.
            return (i + 11 * c + 13 * h + 17 * w + 1) % odd[axis];
        };
        const Value indices = n.input(Plain(shape).fill(some_place));
        const Tensor y = gather(n.b, x, by_int32 ? cast(n.b, indices) : indices, axis, form);
        return n.moved(y, [&](int i, int c, int h, int w) {
            Shape place = {i, c, h, w, 0};
            // The remainders apply a list at every place of the output, while a full tensor of
            // indices is read at the place itself.
            place[axis] = int(indices(i % shape.n, c % shape.c, h % shape.h, w % shape.w));
            return at(x, place);
        });
    }};
}

Case interleaved(std::string name, int first_channels) {
    return {name, real_and_bytes, [=](Net& n) {
        // The second input has 5 channels, so the first may have 5 or 6 for the channels to
        // alternate to the end. With 6, output channel 10 is channel 5 of x.
        const Value x = n.input({2, first_channels, 3, 7}), y = n.input(odd);
        n.tolerance = is_quantised(n.type);
        return n.made(interleave(n.b, {x, y}),
                      [&](int i, int c, int h, int w) { return (c % 2 ? y : x)(i, c / 2, h, w); });
    }, {no_halves_on_cpu}};
}

// Each link takes its operands' channels in turn, as long as both have some.
Case chained(std::string name, std::vector<int> channels) {
    return refused_by(Backend::cpu, tarn_unsupported, {name, real_types, [=](Net& n) {
        std::vector<Tensor> tensors;
        std::vector<std::pair<size_t, int>> order;            // input and channel
        for (size_t i = 0; i < channels.size(); ++i) {
            // The number of an input in order is also its index in n.inputs, so inputs have to be
            // made in this sequence and no other may come before them.
            tensors.push_back(n.input({2, channels[i], 3, 7}));
            // Weaves the next input into the order so far by putting its channel c at position 2c
            // + 1, or at the end if that is nearer. For 2, 5 and 3 channels named a, b and c, the
            // order goes from a0 a1 to a0 b0 a1 b1 b2 b3 b4, and then to a0 c0 b0 c1 a1 c2 b1 b2
            // b3 b4.
            for (int c = 0; c < channels[i]; ++c)
                order.insert(order.begin() + std::min<ptrdiff_t>(2 * c + 1, std::ssize(order)), {i, c});
        }
        // Slopes belong to the channels of the final output, not to those of an input or of a link
        // in between.
        const Floats slopes = n.numbers(order.size());
        return n.made(interleave(n.b, tensors, Act::prelu, slopes), [&](int i, int c, int h, int w) {
            const auto [input, channel] = order[size_t(c)];
            return activated(n.inputs[input](i, channel, h, w), Act::prelu, slopes[size_t(c)]);
        });
    }});
}

// What the CPU has no kernel for, or refuses.
Cases beyond_the_cpu() {
    using enum BorderMode;
    // Leaves the indices uncast, which the CPU is expected to answer with tarn_bad_argument.
    const auto by_real_indices = [](std::string name, Dimension axis, IndexForm form) {
        return refused_by(Backend::cpu, tarn_bad_argument, picked(name + " of the data's type", axis, form, false));
    };
    // Keeps item 1, channels 1 and 4, slices 0 and 2, rows 1 to 3 and columns 1, 3 and 5. The
    // source map given with the case below names the same places and has to change together with
    // these cuts.
    const auto thinned_volume = [](NetBuilder& b, Tensor x) {
        return strided_slice(b, x,
                             {{dim_n, 1, 2}, {dim_c, 1, 5, 3}, {dim_d, 0, 3, 2}, {dim_h, 1, 4}, {dim_w, 1, 7, 2}});
    };
    // In the cases between blocks and items, the four items cut from one input item lie next to
    // each other. Item 6 of the output is thus place 2 of input item 1 and takes its odd rows and
    // even columns.
    return {
        padded("a constant around planes", real_types, odd, {.pad = {1, 2, 0, 3}, .value = 1.5f}, pad),
        padded("a reflection around planes", real_types, odd, {.pad = {2, 1, 1, 3}, .mode = reflect}, pad),
        padded("a mirror around planes", real_types, odd, {.pad = {2, 1, 3, 2}, .mode = symmetric}, pad),
        padded("the edge around planes", real_types, odd, {.pad = {2, 1, 0, 3}, .mode = replicate}, pad),
        Move{"blocks to items", real_types, {2, 5, 6, 14}, [](auto& b, auto x) { return space_to_batch(b, x, 2); },
             [](Shape p) { return Shape{p.n / 4, p.c, 2 * p.h + p.n / 2 % 2, 2 * p.w + p.n % 2, 0}; }},
        Move{"items to blocks", real_types, {8, 5, 3, 7}, [](auto& b, auto x) { return batch_to_space(b, x, 2); },
             [](Shape p) { return Shape{4 * p.n + 2 * (p.h % 2) + p.w % 2, p.c, p.h / 2, p.w / 2, 0}; }},
        Move{"to items and back", real_types, {2, 5, 6, 14},
             [](auto& b, auto x) { return batch_to_space(b, space_to_batch(b, x, 2), 2); }},
        Move{"a volume doubled", real_types, {2, 5, 3, 5, 3}, [](auto& b, auto x) { return upsample3d(b, x, 2, 2); },
             [](Shape p) { return Shape{p.n, p.c, p.h / 2, p.w / 2, p.d / 2}; }},
        {"with constant channels", real_types, [](Net& n) {
             const Value x = n.input(volume);
             // Channels 0 to 4 are copied from the volume, and those from 5 on hold the constant.
             return n.moved(const_expand(n.b, x, 2, 1.5f), [&](int i, int c, int h, int w, int z) {
                 return c < volume.c ? x(i, c, h, w, z) : 1.5f;
             });
         }},
        refused_by(Backend::cpu, tarn_no_room,
                   Move{"a volume thinned along every axis", real_types, volume, thinned_volume,
                        [](Shape p) { return Shape{1, 1 + 3 * p.c, 1 + p.h, 1 + 2 * p.w, 2 * p.d}; }}),
        chained("three interleaved", {2, 5, 3}),
        chained("eight interleaved", {3, 1, 2, 9, 1, 4, 2, 3}),
        by_real_indices("items picked by a list", dim_n, IndexForm::list),
        by_real_indices("rows picked by a list", dim_h, IndexForm::list),
        by_real_indices("channels picked by a tensor", dim_c, IndexForm::tensor),
        by_real_indices("columns picked by a tensor", dim_w, IndexForm::tensor),
    };
}

// These chains must return their input element for element. A mistake that both directions share
// would cancel out, so they add to the direct cases and cannot replace them.
Cases round_trips() {
    const auto there_and_back = [](std::string name, Types types, auto call) -> Case {
        return Move{name + " and back", types, {2, 5, 6, 14}, call};
    };
    return {
        there_and_back("permuted", real_and_bytes, [](NetBuilder& b, Tensor x) {
            // The inner call moves h to c, w to h and c to w; the outer order picks them from
            // there, which restores the input.
            return permute(b, permute(b, x, {dim_n, dim_h, dim_w, dim_c}), {dim_n, dim_w, dim_c, dim_h});
        }),
        there_and_back("to depth", real_types,
                       [](NetBuilder& b, Tensor x) { return depth_to_space(b, space_to_depth(b, x, 2), 2); }),
        there_and_back("to a volume", floats_and_bytes, [](NetBuilder& b, Tensor x) {
            // Both shapes hold 840 elements, as a reshape requires.
            return reshape(b, reshape(b, x, {2, 5, 4, 7, 3}), {2, 5, 6, 14});
        }),
        there_and_back("with one more axis", floats_and_bytes,
                       [](NetBuilder& b, Tensor x) { return squeeze(b, unsqueeze(b, x, 1), 1); }),
        {"sliced and joined", real_and_bytes, [](Net& n) {
             const Value x = n.input(odd, {.range = Range{-1, 2}});
             // Input and joined result are given the same range, so that bytes can come back
             // unchanged. With different ranges they would be rescaled and rounded.
             const Tensor y = n.b.fix(concat(n.b, slice(n.b, x, dim_w, {1, 4}), dim_w), {.range = Range{-1, 2}});
             return n.moved(y, [&](int i, int c, int h, int w) { return x(i, c, h, w); });
         }},
    };
}
}

Cases movement_cases() {
    using enum BorderMode;
    // The map for the flattened case splits a channel of 105 back into channel, row and column: 50
    // is channel 2, row 1, column 1, since 2 · 21 + 7 + 1 = 50.
    Cases all = {
        joined("joined channels", dim_c, 2),
        joined("joined rows", dim_h, 3),
        joined("joined columns", dim_w, 33),
        joined("joined into a range that clips", dim_c, 3, Range{-0.2f, 0.4f}),
        only_as_listed({"joined with a constant", real_types, [](Net& n) {
             const Value x = n.input({2, 2, 3, 3});
             const Floats added = n.numbers(18), slopes = n.numbers(4);
             // The constant has a single item that serves both items of x, so its index below does
             // not contain i: output channel 3, row 1, column 2 reads number 9 + 3 + 2 = 14. The
             // four slopes cover its two channels as well as those of x.
             const ConcatOptions o = {.constant = added, .constant_shape = {1, 2, 3, 3},
                                      .act = Act::prelu, .slopes = slopes};
             return n.made(concat(n.b, {x}, dim_c, o), [&](int i, int c, int y, int w) {
                 const auto joined = c < 2 ? x(i, c, y, w) : added[size_t(9 * (c - 2) + 3 * y + w)];
                 return activated(joined, Act::prelu, slopes[size_t(c)]);
             });
         }}),
        only_as_listed({"three joined across two seams", real_types, [](Net& n) {
             const Value x = n.input({2, 2, 3, 6}), y = n.input({2, 2, 3, 5}), z = n.input({2, 2, 3, 6});
             const Floats slopes = n.numbers(2);
             // The parts are 6, 5 and 6 columns wide, so the seams lie at columns 6 and 11 of 17.
             // The slopes go by channel and are the same on both sides of a seam.
             const Tensor all = concat(n.b, {x, y, z}, dim_w, {.act = Act::prelu, .slopes = slopes});
             return n.made(all, [&](int i, int c, int h, int w) {
                 const float value = w < 6 ? x(i, c, h, w) : w < 11 ? y(i, c, h, w - 6) : z(i, c, h, w - 11);
                 return activated(value, Act::prelu, slopes[size_t(c)]);
             });
         }}),
        {"moved into another range", {}, [](Net& n) {
             const Value x = n.input(odd);
             // Tiling once along each axis just copies, which leaves the change of range as the
             // thing under test.
             return n.made(tile(n.b, x, {1, 1, 1, 1}), [&](int i, int c, int h, int w) { return x(i, c, h, w); },
                           Range{-0.2f, 0.4f});
         }},
        {"shuffled", real_and_bytes, [](Net& n) {
             const Value x = n.input({2, 12, 3, 5});
             // Four groups of three channels are dealt out in turn: outputs 0 to 3 come from
             // channels 0, 3, 6 and 9, and output 5 from channel 4.
             return n.moved(shuffle_channel(n.b, x, 4),
                            [&](int i, int c, int h, int w) { return x(i, c % 4 * 3 + c / 4, h, w); });
         }},
        spread("channels to blocks of 2", 2, DepthOrder::blocks_first),
        spread("channels to blocks of 3", 3, DepthOrder::channels_first),
        gathered_blocks("blocks of 2 to channels", 2, DepthOrder::blocks_first),
        gathered_blocks("blocks of 3 to channels, channels first", 3, DepthOrder::channels_first),
        interleaved("interleaved", 5),
        interleaved("interleaved with one channel more", 6),
        Move{"handed on", real_and_bytes, odd, identity},
        Move{"flattened", real_and_bytes, odd, flatten,
             [](Shape p) { return Shape{p.n, p.c / 21, p.c / 7 % 3, p.c % 7, 0}; }},
        reshaped("reshaped", real_and_bytes, odd, {0, 3, 7, -1}),
        reshaped("reshaped across items", real_and_bytes, odd, {5, 1, 2, 21}),
        reshaped("reshaped from a row to a column", real_and_bytes, {2, 1, 1, 33}, {2, 1, 33, 1}),
        reshaped("reshaped with channels last", real_and_bytes, odd, {1, 6, 7, 5}, ElementOrder::channels_last),
        reshaped("reshaped with the same planes", real_and_bytes, odd, {5, 2, 3, 7}),
        reshaped("reshaped to a volume", floats_and_bytes, odd, {2, 1, 3, 5, 7}),
        reshaped("reshaped from a volume", floats_and_bytes, volume, {2, 7, 6, 10}),
        permuted("permuted to NCHW", {dim_n, dim_c, dim_h, dim_w}),
        permuted("permuted to NCWH", {dim_n, dim_c, dim_w, dim_h}),
        permuted("permuted to NHCW", {dim_n, dim_h, dim_c, dim_w}),
        permuted("permuted to NHWC", {dim_n, dim_h, dim_w, dim_c}),
        permuted("permuted to NWCH", {dim_n, dim_w, dim_c, dim_h}),
        permuted("permuted to NWHC", {dim_n, dim_w, dim_h, dim_c}, {2, 5, 19, 33}),      // in several strips
        transposed("rows and columns transposed", real_and_bytes, {0, 1, 3, 2}),
        transposed("items and channels transposed", real_and_bytes, {1, 0, 2, 3}),
        transposed("all four axes transposed", real_and_bytes, {2, 3, 1, 0}),
        transposed("a volume's items and channels transposed", floats_and_bytes, {1, 0, 2, 3, 4}),
        transposed("a volume transposed", floats_and_bytes, {0, 1, 3, 4, 2}),
        transposed("a volume's items transposed", floats_and_bytes, {4, 2, 1, 3, 0}),
        transposed("channels and slices transposed", floats_and_bytes, {0, 2, 1, 3, 4}, TarnLayout::nchw),
        transposed("each slice transposed", floats_and_bytes, {0, 1, 2, 4, 3}, TarnLayout::nchw),
        sliced("channels sliced", odd, dim_c, {1, 3}),
        sliced("rows sliced", odd, dim_h, {}),
        sliced("columns sliced", {2, 5, 3, 33}, dim_w, {1, 8}),
        sliced("columns sliced finely", {2, 5, 3, 13}, dim_w, {5, 6, 8}),
        sliced("a vector sliced", {2, 1, 1, 10}, dim_w, {4}),
        thinned("every other channel", {{dim_c, 1, 7, 2}}),
        thinned("the last rows", {{dim_h, -4, 100}}),
        thinned("some rows and columns", {{dim_h, 1, 8, 3}, {dim_w, 2, -1, 2}}),
        tiled("tiled", odd, tile, {2, 2, 3, 5}),
        tiled("channels tiled", odd, tile, {1, 3, 1, 1}),
        tiled("a column tiled", {2, 5, 3, 1}, tile, {1, 1, 1, 33}),
        tiled("tiled to a shape", odd, tile_to, {3, 4, 7, 33}),
        Move{"tiled along D", floats_and_bytes, odd,
             [](NetBuilder& b, Tensor x) { return tile(b, x, {1, 1, 1, 1, 3}); },
             [](Shape p) { return Shape{p.n, p.c, p.h, p.w, 0}; }},
        cropped("cropped", {.top = 1, .left = 9, .height = 3, .width = 7}),
        cropped("cropped from before the corner", {.top = -2, .left = -1, .height = 3, .width = 7}),
        cropped("cropped beyond the edges", {.top = 4, .left = 28, .height = 5, .width = 9}),
        padded("padded with a constant", real_types, odd, {.pad = {1, 2, 0, 3}, .value = 1.5f}),
        padded("padded by reflection", real_types, odd, {.pad = {2, 1, 1, 3}, .mode = reflect}),
        padded("padded symmetrically", real_types, odd, {.pad = {2, 1, 3, 2}, .mode = symmetric}),
        padded("padded with the edge", real_types, odd, {.pad = {2, 1, 0, 3}, .mode = replicate}),
        padded("padded by many reflections", real_types, {2, 5, 3, 1}, {.pad = {9, 2, 8, 3}, .mode = reflect}),
        padded("padded by less than nothing", real_types, odd, {.pad = {-1, -2, 2, -1}, .mode = symmetric}),
        padded("padded along D", real_types, volume, {.pad = 1, .front = 2, .back = 1, .mode = reflect}),
        padded("a constant along D", real_types, volume, {.pad = {1, 0, 0, 2}, .front = 1, .back = 2, .value = 1.5f}),
        padded("a mirror along D", real_types, volume, {.pad = {0, 2, 1, 0}, .front = 2, .mode = symmetric}),
        padded("the edge along D", real_types, volume, {.pad = 1, .front = -1, .back = 2, .mode = replicate}),
        upsampled("doubled", real_and_bytes, {2, 5, 3, 33}, 2),
        only_as_listed(upsampled("doubled and halved", real_types, odd, 2, 0.5f)),
        only_as_listed(without_opencl_kernel(upsampled("tripled and halved", real_types, odd, 3, 0.5f))),
        without_opencl_kernel(upsampled("41 times as large", real_and_bytes, {1, 1, 2, 3}, 41)),
        picked("items picked by a list", dim_n, IndexForm::list),
        picked("channels picked by a list", dim_c, IndexForm::list),
        picked("columns picked by a list", dim_w, IndexForm::list),
        picked("channels picked for each place", dim_c, IndexForm::tensor),
        picked("rows picked for each place", dim_h, IndexForm::tensor),
    };
    // The two temporary lists live until the loop ends. Their cases are copied, since the elements
    // of a braced list are constant.
    for (const Cases& more : {round_trips(), beyond_the_cpu()}) all.insert(all.end(), more.begin(), more.end());
    return all;
}
