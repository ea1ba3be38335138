// What a window sees beyond the edge of its input.
#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>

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

// Copies every step-th sample of rows that go on beyond both ends, from one place on.
//
//     const BorderedRow<float> row(width, -1, 1, width + 2, BorderMode::constant, 0);
//     row.copy(in + y * width, out);                    // one sample of border on either side
template <class T> class BorderedRow {
public:
    BorderedRow(int size, int from, int step, int count, BorderMode mode, T value)
        : size(size), from(from), step(step), count(count), mode(mode), value(value),
          first(std::clamp(from < 0 ? (-from + step - 1) / step : 0, 0, count)),
          last(std::clamp(from < size ? (size - 1 - from) / step + 1 : 0, first, count)) {}

    void copy(const T* row, T* to) const {
        for (int i = 0; i < first; ++i) to[i] = outside(row, i);
        // Loops: rows are too short for memcpy's set-up, and a known step becomes vector code.
        if (step == 1)
            for (int i = first; i < last; ++i) to[i] = row[from + i];
        else if (step == 2)
            for (int i = first; i < last; ++i) to[i] = row[from + 2 * i];
        else
            for (int i = first; i < last; ++i) to[i] = row[from + i * step];
        for (int i = last; i < count; ++i) to[i] = outside(row, i);
    }

private:
    T outside(const T* row, int i) const {
        const int place = border_index(mode, from + i * step, size);
        return place < 0 ? value : row[place];
    }
    int size, from, step, count;
    BorderMode mode;
    T value;
    int first, last;                                     // what lies inside the row
};
