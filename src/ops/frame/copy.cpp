/*
 * Copies a view by sorting its axes into loops over bytes and moving small pieces, with or without
 * a change of type. The public copy picks a conversion for the two types, loops_of orders and
 * joins the axes, and the two outermost loops call copy_stack for the third. That hands sheets of
 * the two innermost loops to Sheet, which goes row by row where both sides are dense and tile by
 * tile elsewhere. A conversion sees only elements that lie side by side, so scattered ones are
 * gathered on the stack first and spread out afterwards.
 */
#include "ops/frame/copy.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "common/check.h"
#include "ops/frame/vector.h"

namespace ops {
namespace {
// One loop of a copy: how often, and how many bytes it moves on in the source and in the target.
struct Loop {
    ptrdiff_t count = 1, from = 0, to = 0;
};
using Loops = std::array<Loop, dimensions>;

// The first runs along the target's innermost axis, the second along the source's where that is another. Axes that
// continue one another on both sides are one loop.
Loops loops_of(const TensorView& from, const TensorView& to) {
    Loops loops;
    for (size_t axis = 0; axis < dimensions; ++axis)
        loops[axis] = {to.shape[int(axis)], from.step[axis] * ptrdiff_t{element_size(from.type)},
                       to.step[axis] * ptrdiff_t{element_size(to.type)}};
    // Loops that run once, or whose step is 0, sort last: they have no neighbours in memory to
    // follow. A negative step counts by its size.
    const auto place = [](const Loop& loop, ptrdiff_t step) {
        return loop.count > 1 && step ? std::abs(step) : PTRDIFF_MAX;
    };
    std::ranges::sort(loops, {}, [&](const Loop& loop) { return place(loop, loop.to); });
    // Turning 3 channels of 4 by 5 floats from interleaved to planar gives loops {count, from, to}
    // over width {5, 12, 4}, height {4, 60, 20} and channels {3, 4, 80}. Height continues width,
    // as 60 = 12 · 5 and 20 = 4 · 5, so they join into {20, 12, 4}. Channels don't, as 4 isn't 12
    // · 20.
    Loop* inner = loops.data();
    for (Loop* outer = inner + 1; outer != loops.data() + dimensions; ++outer)
        if (outer->from == inner->from * inner->count && outer->to == inner->to * inner->count)
            inner->count *= std::exchange(outer->count, 1);
        else inner = outer;
    // A loop that was joined to another now counts 1 and goes to the end here. The first stays
    // where it is, so that the target is still written along its innermost axis.
    std::ranges::sort(loops.begin() + 1, loops.end(), {}, [&](const Loop& loop) { return place(loop, loop.from); });
    return loops;
}

template <size_t size> void move_each(const std::byte* from, std::byte* to, Loop along, Loop across) {
    // The longer loop goes inside; the order is free, since no element depends on another.
    if (along.count < across.count) std::swap(along, across);
    for (ptrdiff_t j = 0; j < across.count; ++j, from += across.from, to += across.to)
        for (ptrdiff_t i = 0; i < along.count; ++i) std::memmove(to + i * along.to, from + i * along.from, size);
}

// Rows of the source become columns of the target, four by four words in registers.
void transpose_words(const std::byte* from, std::byte* to, Loop along, Loop across) {
    typedef uint32_t Four __attribute__((vector_size(16)));
    const auto low = [](Four a, Four b) { return __builtin_shufflevector(a, b, 0, 4, 1, 5); };
    const auto high = [](Four a, Four b) { return __builtin_shufflevector(a, b, 2, 6, 3, 7); };
    for (ptrdiff_t j = 0; j < across.count; j += 4)
        for (ptrdiff_t i = 0; i < along.count; i += 4) {
            Four row[4];
            for (int k = 0; k < 4; ++k) std::memcpy(&row[k], from + (i + k) * along.from + j * 4, sizeof(Four));
            // a holds words 0 and 1 of rows 0 and 2 in turn, b those of rows 1 and 3. Interleaving
            // the two gives word 0 of rows 0 to 3, then word 1; c and d do the same for words 2
            // and 3.
            const Four a = low(row[0], row[2]), b = low(row[1], row[3]);
            const Four c = high(row[0], row[2]), d = high(row[1], row[3]);
            const Four column[4] = {low(a, b), high(a, b), low(c, d), high(c, d)};
            for (int k = 0; k < 4; ++k) std::memcpy(to + (j + k) * across.to + i * 4, &column[k], sizeof(Four));
        }
}

void move_tile(const std::byte* from, std::byte* to, Loop along, Loop across, ptrdiff_t size) {
    // The registers need neighbours across in the source and along in the target, and whole groups
    // of four both ways, since transpose_words has no code for a rest.
    if (size == 4 && along.to == 4 && across.from == 4 && along.count % 4 == 0 && across.count % 4 == 0)
        transpose_words(from, to, along, across);
    else if (size == 4) move_each<4>(from, to, along, across);
    else if (size == 2) move_each<2>(from, to, along, across);
    else move_each<1>(from, to, along, across);
}

// The two innermost loops of a copy.
struct Sheet {
    static constexpr ptrdiff_t side = 16, area = 1024;        // of a tile: both sides use whole lines of the cache

    Loop along, across;
    ptrdiff_t from_size, to_size;
    Conversion conversion;                                    // null: the bits stay
    const void* context;

    void copy(const std::byte* from, std::byte* to) const {
        if (along.from == from_size && along.to == to_size) {
            for (ptrdiff_t j = 0; j < across.count; ++j, from += across.from, to += across.to)
                if (conversion) conversion(context, from, to, along.count);
                else std::memmove(to, from, size_t(along.count * to_size));       // a damaged plan may overlap them
            return;
        }
        // A tile never exceeds 1024 elements, which is what the buffers of copy_tile hold. A sheet
        // of 100 by 100 goes in tiles of up to 64 by 16; with only 3 across, a tile may be 341
        // long.
        const ptrdiff_t width = std::min(along.count, area / std::min(across.count, side));
        const ptrdiff_t height = area / std::max(width, side);
        for (ptrdiff_t j = 0; j < across.count; j += height)
            for (ptrdiff_t i = 0; i < along.count; i += width)
                copy_tile(from + i * along.from + j * across.from, to + i * along.to + j * across.to,
                          std::min(width, along.count - i), std::min(height, across.count - j));
    }

    void copy_tile(const std::byte* from, std::byte* to, ptrdiff_t width, ptrdiff_t height) const {
        if (!conversion)
            return move_tile(from, to, {width, along.from, along.to}, {height, across.from, across.to}, to_size);
        // Room for 4 bytes an element, the largest size that move_tile moves.
        alignas(16) std::byte gathered[4 * area], converted[4 * area];
        move_tile(from, gathered, {width, along.from, from_size}, {height, across.from, width * from_size}, from_size);
        conversion(context, gathered, converted, width * height);
        move_tile(converted, to, {width, to_size, along.to}, {height, width * to_size, across.to}, to_size);
    }
};

// The third loop. Where each sheet goes on in the target's rows of the one before, those rows lie far apart and push
// one another out of the cache: then a few rows go through a few sheets before the next ones start.
void copy_stack(Sheet sheet, const Loop& stack, const std::byte* from, std::byte* to) {
    constexpr ptrdiff_t few_rows = 8, few_sheets = 16;
    const Loop rows = sheet.across;
    const bool go_on = stack.count > 1 && std::abs(stack.to) < std::abs(rows.to) && sheet.along.from != sheet.from_size;
    const ptrdiff_t strip = go_on ? few_rows : rows.count;
    for (ptrdiff_t first = 0; first < stack.count; first += few_sheets)
        for (ptrdiff_t row = 0; row < rows.count; row += strip) {
            // The sheet is this function's own copy, so its row count can be cut to the strip: 20
            // rows go as 8, 8 and 4.
            sheet.across.count = std::min(strip, rows.count - row);
            for (ptrdiff_t k = first; k < std::min(first + few_sheets, stack.count); ++k)
                sheet.copy(from + (k * stack.from + row * rows.from), to + (k * stack.to + row * rows.to));
        }
}

void convert(const float* from, Half* to, ptrdiff_t count) { narrow(from, to, count); }
void convert(const Half* from, float* to, ptrdiff_t count) { widen(from, to, count); }
void convert(const uint8_t* from, float* to, ptrdiff_t count) { std::copy_n(from, count, to); }

void convert(const float* from, uint8_t* to, ptrdiff_t count) {
    constexpr int at_once = 4 * lanes<float>;                 // a vector of bytes
    ptrdiff_t i = 0;
    for (; i + at_once <= count; i += at_once) {
        int32_t whole[at_once];
        for (int k = 0; k < at_once; k += lanes<float>) {
            // Compared this way round, NaN fails v > 0 and becomes 0. Both bounds come before the
            // conversion, which has no defined result for floats outside the range of int32_t.
            const Vector<float> v = load(from + i + k), positive = v > 0 ? v : splat(0);
            store(__builtin_convertvector(positive < 255 ? positive : splat(255), Vector<int32_t>), whole + k);
        }
        for (int k = 0; k < at_once; ++k) to[i + k] = uint8_t(whole[k]);
    }
    // The same for the rest: -3 gives 0, 300 gives 255 and 254.9 gives 254.
    for (; i < count; ++i) to[i] = from[i] > 0 ? uint8_t(std::min(from[i], 255.0f)) : 0;
}

// Between halves and bytes, by way of floats.
template <class From, class To> void convert(const From* from, To* to, ptrdiff_t count) {
    // Goes through the stack in pieces: 600 elements take 256, 256 and 88. The inner calls match
    // the plain overloads exactly, and those win over this template, so it doesn't call itself.
    float floats[256];
    for (ptrdiff_t i = 0; i < count; i += std::ssize(floats)) {
        const ptrdiff_t some = std::min(std::ssize(floats), count - i);
        convert(from + i, floats, some);
        convert(static_cast<const float*>(floats), to + i, some);
    }
}

struct Pair {
    DataType from, to;
    Conversion conversion;
};
template <class From, class To> constexpr Pair pair = {
    type_of<From>, type_of<To>, [](const void*, const void* from, void* to, ptrdiff_t count) {
        convert(static_cast<const From*>(from), static_cast<To*>(to), count);
    }};
constexpr Pair pairs[] = {pair<float, Half>,    pair<Half, float>,   pair<float, uint8_t>,
                          pair<uint8_t, float>, pair<Half, uint8_t>, pair<uint8_t, Half>};
}

void copy(const TensorView& from, const TensorView& to, Conversion conversion, const void* context) {
    INVARIANT(from.shape == to.shape);
    if (is_outline(from.data) || is_outline(to.data)) return;
    // An empty axis leaves nothing to copy, and the tile sizes are divisions that count on at
    // least 1.
    for (int axis = 0; axis < dimensions; ++axis)
        if (to.shape[axis] < 1) return;
    const Loops loops = loops_of(from, to);
    const Sheet sheet = {loops[0], loops[1], element_size(from.type), element_size(to.type), conversion, context};
    const Loop &outer = loops[4], &middle = loops[3];
    for (ptrdiff_t i = 0; i < outer.count; ++i)
        for (ptrdiff_t j = 0; j < middle.count; ++j)
            copy_stack(sheet, loops[2], static_cast<const std::byte*>(from.data) + i * outer.from + j * middle.from,
                       static_cast<std::byte*>(to.data) + i * outer.to + j * middle.to);
}

void copy(const TensorView& from, const TensorView& to) {
    if (from.type == to.type) {
        // The same memory with the same steps already holds the result.
        if (from.data != to.data || from.step != to.step) copy(from, to, nullptr, nullptr);
        return;
    }
    const Pair* const found =
        std::ranges::find_if(pairs, [&](const Pair& p) { return p.from == from.type && p.to == to.type; });
    INVARIANT(found != std::end(pairs));
    copy(from, to, found->conversion, nullptr);
}
}
