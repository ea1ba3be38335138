/*
 * Reduces a plane to a sum, a sum of squares or its largest sample, piece by piece. Bytes are
 * gathered in integers; floats and halves go through fold, which keeps eight interleaved results
 * whatever the width of a register. total then adds these in double, one after another, so the
 * order of rounding doesn't depend on the processor.
 */
#include "ops/frame/totals.h"

#include <algorithm>

#include "ops/frame/map.h"

namespace ops {
namespace {
constexpr int side_by_side = 8;               // results of a fold: whole vectors on every processor
constexpr int longest_piece = 2048;           // samples: floats sum no more, and 32 bits hold the squares of bytes

// Result i takes every eighth sample from the i-th on. `take` serves vectors and single floats alike.
template <class T, class Take> std::array<float, side_by_side> fold(const T* x, int count, float start, Take take) {
    constexpr int vectors = side_by_side / lanes<float>;
    Lanes parts[vectors];
    // All eight results begin with start: a sum has to pass 0, a maximum may pass its best so far.
    for (Lanes& part : parts) part = splat(start);
    int i = 0;
    for (; i + side_by_side <= count; i += side_by_side)
        for (int v = 0; v < vectors; ++v) parts[v] = take(parts[v], load_floats(x + i + v * lanes<float>));
    std::array<float, side_by_side> results;
    std::memcpy(results.data(), parts, sizeof results);
    // Of 19 samples the vectors take 16; samples 16, 17 and 18 go to results 0, 1 and 2, where a
    // further vector would have put them.
    for (size_t rest = 0; i < count; ++i, ++rest) results[rest] = take(results[rest], float(x[i]));
    return results;
}

template <class T, class Visit> void each_piece(const Plane<T>& plane, Visit&& visit) {
    // 5000 columns give pieces of 2048, 2048 and 904. None runs on into the next row, as a gap may
    // lie between.
    for (int y = 0; y < plane.rows; ++y)
        for (int x = 0; x < plane.columns; x += longest_piece)
            visit(plane.data + y * plane.row_step + x, std::min(longest_piece, plane.columns - x));
}

template <class T, class Term> double total(const Plane<T>& plane, Term term) {
    double all = 0;
    each_piece(plane, [&](const T* x, int count) {
        if constexpr (is_byte<T>) {
            int32_t sum = 0;
            for (int i = 0; i < count; ++i) sum += term(int32_t{x[i]});
            all += sum;
        } else {
            for (const float part : fold(x, count, 0, [&](auto sum, auto v) { return sum + term(v); })) all += part;
        }
    });
    return all;
}
}

template <class T> double sum_of(const Plane<T>& plane) {
    return total(plane, [](auto v) { return v; });
}

template <class T> double squares_about(const Plane<T>& plane, float mean) {
    // For bytes the fraction is dropped to keep the sum in integers: a mean of 127.6 counts as
    // 127.
    const auto centre = std::conditional_t<is_byte<T>, int32_t, float>(mean);
    return total(plane, [centre](auto v) { return (v - centre) * (v - centre); });
}

template <class T> float largest_of(const Plane<T>& plane) {
    // A comparison with NaN is false, so most stays. A plane of nothing but NaN, or without
    // samples, gives lowest_of<T>.
    const auto larger = [](auto most, auto v) { return v > most ? v : most; };
    float largest = lowest_of<T>;
    each_piece(plane, [&](const T* x, int count) {
        if constexpr (is_byte<T>) {
            uint8_t most = 0;
            for (int i = 0; i < count; ++i) most = larger(most, x[i]);
            largest = larger(largest, float(most));
        } else {
            largest = std::ranges::max(fold(x, count, largest, larger));
        }
    });
    return largest;
}

// The bodies are visible only in this file, so a sample type has to be listed here before others
// can link to it.
template double sum_of(const Plane<float>&);
template double sum_of(const Plane<Half>&);
template double sum_of(const Plane<uint8_t>&);
template double squares_about(const Plane<float>&, float);
template double squares_about(const Plane<Half>&, float);
template double squares_about(const Plane<uint8_t>&, float);
template float largest_of(const Plane<float>&);
template float largest_of(const Plane<Half>&);
template float largest_of(const Plane<uint8_t>&);
}
