// What a window sees beyond the edge of its input.
#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "ops/frame/vector.h"

// As layers store it. For samples 1 2 3: reflect gives 3 2 | 1 2 3 | 2 1, symmetric 2 1 | 1 2 3 | 3 2.
enum class BorderMode : uint32_t { constant, reflect, symmetric, replicate };

// The sample that stands for number i of `size`; −1: the border's constant value.
inline int border_index(BorderMode mode, int i, int size) {
    if (i >= 0 && i < size) return i;
    if (mode == BorderMode::constant || size < 1) return -1;
    if (mode == BorderMode::replicate || size == 1) return std::clamp(i, 0, size - 1);
    const int period = mode == BorderMode::reflect ? 2 * size - 2 : 2 * size;
    i = (i % period + period) % period;
    return i < size ? i : mode == BorderMode::reflect ? period - i : period - 1 - i;
}

// Copies rows that go on beyond both ends, from one place on, with their samples sorted: every step-th from there, then
// every step-th from the next one on, for as many phases as are wanted. A constant border isn't written: it has to be in
// the copy already.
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

    void copy(const T* row, T* to) const {
        for (int i = begin; i < first; ++i) copy_edge(row, to, i);
        for (int i = last; i < end; ++i) copy_edge(row, to, i);
        row += from;
        if (step == 1 && last - first >= lanes<T>)
            each_vector([&](int i) { store(load(row + i), to + i); });
        else if (step == 2 && last - first >= lanes<T>)
            each_vector([&](int i) {
                const Vector<T> a = load(row + 2 * i), b = load(row + 2 * i + lanes<T>);
                store(every_other<0>(a, b), to + i);
                if (phases == 2) store(every_other<1>(a, b), to + count + i);
            });
        else
            for (int q = 0; q < phases; ++q)
                for (int i = first; i < last; ++i) to[q * count + i] = row[i * step + q];
    }

private:
    // The last one is moved back to end with the row.
    template <class Visit> void each_vector(Visit&& visit) const {
        int i = first;
        for (; i < last - lanes<T>; i += lanes<T>) visit(i);
        visit(last - lanes<T>);
    }
    void copy_edge(const T* row, T* to, int i) const {
        for (int q = 0; q < phases; ++q)
            if (const int place = border_index(mode, from + i * step + q, size); place >= 0) to[q * count + i] = row[place];
    }
    int size, from, step, phases, count;
    BorderMode mode;
    int first, last;                                     // steps that lie wholly inside the row
    int begin = 0, end = count;                          // those with anything to copy
};
