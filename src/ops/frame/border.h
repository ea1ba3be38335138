// Rows of an input with the border that a window sees beyond their ends.
#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "ops/frame/border_mode.h"
#include "ops/frame/vector.h"

namespace ops {
// Copies rows that go on beyond both ends, from one place on, with their samples sorted: every step-th from there, then
// every step-th from the next one on, for as many phases as are wanted. A constant border isn't written: it has to be
// in the copy already.
//
//     const BorderedRow<float> row(width, -1, 1, 1, width + 2, BorderMode::constant);
//     row.copy(in + y * width, out);                    // leaves out[0] and out[width + 1] as they are
template <class T> class BorderedRow {
public:
    BorderedRow(int size, int from, int step, int phases, int count, BorderMode mode)
        : size(size), from(from), step(step), phases(phases), count(count), mode(mode),
          first(std::clamp(from < 0 ? (-from + step - 1) / step : 0, 0, count)),
          last(std::clamp(from < size ? (size - from) / step : 0, first, count)) {
        if (mode != BorderMode::constant) return;
        begin = first > 0 && from + (first - 1) * step + phases > 0 ? first - 1 : first;
        end = last < count && from + last * step < size ? last + 1 : last;
    }

    // So many rows, which lie `from_row` samples apart and go to places `to_row` apart. Phases lie `to_phase` apart; 0:
    // one right after the other.
    void copy(const T* in, T* out, int rows = 1, ptrdiff_t from_row = 0, ptrdiff_t to_row = 0,
              ptrdiff_t to_phase = 0) const {
        const ptrdiff_t phase = to_phase ? to_phase : count;
        const auto each_row = [&](int column, ptrdiff_t place, auto&& visit) {
            const T* source = in + column;
            T* target = out + place;
            for (int y = 0; y < rows; ++y, source += from_row, target += to_row) visit(source, target);
        };
        const auto edge = [&](int i) {
            for (int q = 0; q < phases; ++q)
                if (const int column = border_index(mode, from + i * step + q, size); column >= 0)
                    each_row(column, q * phase + i, [](const T* sample, T* to) { *to = *sample; });
        };
        for (int i = begin; i < first; ++i) edge(i);
        for (int i = last; i < end; ++i) edge(i);

        const int steps = last - first;
        if (steps == 0) return;
        const auto each_vector = [&](auto&& visit) {      // the last one of a row is moved back to end with it
            each_row(from + first * step, first, [&](const T* samples, T* place) {
                const Lane* const row = reinterpret_cast<const Lane*>(samples);
                Lane* const to = reinterpret_cast<Lane*>(place);
                for (ptrdiff_t i = 0; i < steps - lanes<T>; i += lanes<T>) visit(row, to, i);
                visit(row, to, steps - lanes<T>);
            });
        };
        if (steps < lanes<T> || step > 2)
            each_row(from + first * step, first, [&, step = step, phases = phases](const T* row, T* to) {
                for (int q = 0; q < phases; ++q)
                    for (int i = 0; i < steps; ++i) to[q * phase + i] = row[i * step + q];
            });
        else if (step == 1) each_vector([](const Lane* row, Lane* to, ptrdiff_t i) { store(load(row + i), to + i); });
        else if (phases == 1)
            each_vector([](const Lane* row, Lane* to, ptrdiff_t i) { store(load_pairs(row + 2 * i).first, to + i); });
        else
            each_vector([phase](const Lane* row, Lane* to, ptrdiff_t i) {
                const auto [even, odd] = load_pairs(row + 2 * i);
                store(even, to + i);
                store(odd, to + phase + i);
            });
    }

private:
    using Lane = std::conditional_t<std::is_same_v<T, Half>, uint16_t, T>;      // which vectors can be made of

    int size, from, step, phases, count;
    BorderMode mode;
    int first, last;                                     // steps that lie wholly inside the row
    int begin = 0, end = count;                          // those with anything to copy
};
}
