// What a layer may ask for, and only its Vulkan record serves.
#include <algorithm>

#include "case.h"
#include "ops/movement/movement.h"
#include "ops/normalisation/normalisation.h"

namespace {
// The order is items, channels, rows, columns, depth: `volume` has 4 rows of 7 columns and is 3
// deep.
constexpr Shape odd = {2, 5, 3, 7}, volume = {2, 6, 4, 7, 3};

// `source` tells from which place of the input each one of the output comes.
template <class Source> Value moved_from(Net& n, const Value& x, Tensor y, Source source) {
    return n.moved(y, [&](int i, int c, int h, int w, int z) {
        const Shape p = source(Shape{i, c, h, w, z});
        return x(p.n, p.c, p.h, p.w, p.d);
    });
}

// One cut at 1 gives two pieces: the first holds place 0 of the axis, the second the rest. The
// first is checked on the side and the second is the case's result, so an error in either shows.
Case volume_sliced(std::string name, Dimension axis) {
    return {name, real_types, [=](Net& n) {
        const Value x = n.input(volume);
        const std::vector<Tensor> pieces = slice(n.b, x, axis, {1});
        n.also_check(moved_from(n, x, pieces[0], [](Shape p) { return p; }));
        // Place 0 of the second piece is place 1 of the input, hence the step along the sliced
        // axis alone.
        return moved_from(n, x, pieces[1], [&](Shape p) { return ++p[axis], p; });
    }};
}

Value volume_thinned(Net& n) {
    const Value x = n.input(volume);
    // Begin, end and step for each axis, in no particular order of axes: item 1, channels 1, 3 and
    // 5, slices 0 and 2, columns 2 and 5. Rows are not named and stay whole.
    const Tensor y = strided_slice(n.b, x, {{dim_n, 1, 2}, {dim_c, 1, 6, 2}, {dim_d, 0, 3, 2}, {dim_w, 2, 7, 3}});
    return moved_from(n, x, y, [](Shape p) { return Shape{1, 1 + 2 * p.c, p.h, 2 + 3 * p.w, 2 * p.d}; });
}

// The operator of planes leaves the output's depth as the model has it.
Case volume_padded(std::string name, PadOptions o, bool along_d) {
    return {name, real_types, [=](Net& n) {
        const Value x = n.input(volume);
        // A pad of 1 on each side makes 6 rows of 9 columns out of 4 of 7. The fixed shape adds
        // the depth of 3, which padding by planes does not change.
        const Tensor y = along_d ? pad3d(n.b, x, o) : n.b.fix(pad(n.b, x, o), {.shape = Shape{2, 6, 6, 9, 3}});
        // A mode past the last named one, such as 9, is expected to give zeros outside the input,
        // not the 0.5 that the options carry. It borrows the indices of the constant border to
        // find out what lies outside.
        const bool known = o.mode <= BorderMode::replicate;
        const BorderMode mode = known ? o.mode : BorderMode::constant;
        return n.moved(y, [&](int i, int c, int h, int w, int z) {
            // With 4 slices in front of a depth of 3, the first output slice asks for index -4.
            // Mirroring it once gives 3, which is still outside, so the case needs the mirror to
            // repeat.
            const int row = border_index(mode, h - o.pad.top, volume.h), slice = border_index(mode, z - o.front, 3),
                      column = border_index(mode, w - o.pad.left, volume.w);
            // A negative index on one axis is enough to put the place outside, so the smallest of
            // the three decides.
            return std::min({row, column, slice}) >= 0 ? x(i, c, row, column, slice) : known ? o.value : 0;
        });
    }};
}

// Every other place lies halfway between two samples, and takes the later one.
Value volume_doubled(Net& n) {
    const Value x = n.input(volume);
    const Tensor y = n.b.fix(resize_nearest(n.b, x, {8, 14}, Nearest::rounded), {.shape = Shape{2, 6, 8, 14, 3}});
    return moved_from(n, x, y, [](Shape p) {
        // Halves rounded up: output row 3 lies at 1.5 and takes row 2. The last row, 7, lies at
        // 3.5 and would take row 4, so the limit brings it back to 3; column 13 goes back from 7
        // to 6 likewise.
        return Shape{p.n, p.c, std::min((p.h + 1) / 2, volume.h - 1), std::min((p.w + 1) / 2, volume.w - 1), p.d};
    });
}

Case volumes_joined(std::string name, Dimension axis) {
    return {name, real_types, [=](Net& n) {
        const Value x = n.input(volume), y = n.input(volume);
        // Both inputs have the same extent along the axis, so the remainder is the place within
        // the second: joined channel 8 is channel 2 of `y`.
        return n.made(concat(n.b, {x, y}, axis), [&](int i, int c, int h, int w, int z) {
            Shape p = {i, c, h, w, z};
            const Value& from = p[axis] < volume[axis] ? x : y;
            p[axis] %= volume[axis];
            return from(p.n, p.c, p.h, p.w, p.d);
        });
    }};
}

// Whole types store the constant like the input: it is a part of that.
Value joined_with_constant(Net& n) {
    const Value x = n.input(odd);
    // The first 42 numbers of the input are channels 0 and 1 of item 0, the shape the constant is
    // given. Slopes are needed for 5 + 2 = 7 channels, those of the constant included.
    const Floats added = Floats(x.data).first(2 * 3 * 7), slopes = n.numbers(7, {-3, 3});
    const ConcatOptions o = {.constant = added, .constant_shape = {1, 2, 3, 7}, .act = Act::prelu, .slopes = slopes};
    return n.made(concat(n.b, {x}, dim_c, o), [&](int i, int c, int h, int w) {
        // The constant has a single item, so both output items read item 0 of it: output channel 5
        // is channel 0 there, 6 is channel 1.
        return activated(c < odd.c ? x(i, c, h, w) : x(0, c - odd.c, h, w), Act::prelu, slopes[size_t(c)]);
    });
}

Case smallest_of(std::string name, Shape in, std::vector<Dimension> axes) {
    return only_as_listed({name, {DataType::f32}, [=](Net& n) {
        const Value x = n.input(in);
        const Tensor y = reduce(n.b, x, Reduce::smallest, axes);
        const Shape out = n.b.shape(y);
        return n.moved(y, [&](int i, int c, int h, int w, int z) {
            float least = INFINITY;
            // Stepping by the output's extent serves reduced and kept axes alike. A reduced axis
            // has extent 1, so all its places are visited; a kept one has the input's extent, so
            // the loop ends after the place itself. For `odd` reduced over rows, that means rows
            // 0, 1 and 2 of one column.
            for (int row = h; row < in.h; row += out.h)
                for (int column = w; column < in.w; column += out.w) least = std::min(least, x(i, c, row, column, z));
            return least;
        });
    }});
}
}

Cases vulkan_only_cases() {
    return {
        volume_sliced("a volume's channels sliced", dim_c),
        volume_sliced("a volume's depth sliced", dim_d),
        volume_sliced("a volume's columns sliced", dim_w),
        {"a volume thinned", real_types, volume_thinned},
        volume_padded("a volume mirrored", {.pad = 1, .front = 4, .back = 1, .mode = BorderMode::symmetric}, true),
        volume_padded("an unknown border", {.pad = 1, .front = 1, .mode = BorderMode(9), .value = 0.5f}, true),
        volume_padded("a volume's planes padded", {.pad = 1, .mode = BorderMode::replicate}, false),
        {"a volume doubled, with ties", real_types, volume_doubled},
        volumes_joined("volumes' channels joined", dim_c),
        volumes_joined("volumes' depths joined", dim_d),
        {"joined with a constant, with slopes", real_types, joined_with_constant},
        smallest_of("smallest of columns", odd, {dim_h}),
        smallest_of("smallest of planes", {2, 5, 9, 13}, {dim_h, dim_w}),
        smallest_of("smallest of a volume's rows", volume, {dim_w}),
    };
}
