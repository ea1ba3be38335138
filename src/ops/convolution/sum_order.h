// The orders in which kernels sum the terms of an output. They decide its last bit, and stored results rely on that.
//
// An order says what one input channel adds to the running sum, which begins as the bias. It works on a stack of sums:
// go_on() adds terms to the topmost, open() begins a new one with its first product, join() adds the topmost to the one
// below. A term is named by its row and its column in the window.
//
//     {3, 3, {go_on("00 02 11 20 22"), open("01 10 12 21"), join()}}       // two chains for a window of 3 x 3
#pragma once
#include <algorithm>
#include <initializer_list>
#include <string_view>

namespace ops {
enum class Precision {
    own,          // rounded once, to the type of the data
    mixed,        // halves: rounded to single precision, and that to half
    single,       // halves: left in single precision
};

struct SumOrder {
    struct Link {
        enum Kind { goes_on, opens, joins } kind = goes_on;
        Precision precision = Precision::own;
        int count = 0;
        int terms[28] = {};                   // within the order's window, row by row
    };

    constexpr SumOrder(int rows, int columns, std::initializer_list<Link> list) : taps(rows * columns) {
        int level = 1;
        for (Link link : list) {
            for (int& term : link.terms) term = term / 10 * columns + term % 10;
            level += link.kind == Link::opens ? 1 : link.kind == Link::joins ? -1 : 0;
            depth = std::max(depth, level);
            needs_floats |= link.precision != Precision::own;
            links[length++] = link;
        }
    }
    // For the rows of several channels: `last` takes a channel that is left over.
    constexpr SumOrder(int rows, int columns, std::initializer_list<Link> list, const SumOrder& last)
        : SumOrder(rows, columns, list) {
        this->last = &last, has_last = true;
    }

    int taps;
    const SumOrder* last = nullptr;
    Link links[8] = {};
    int length = 0, depth = 1;                // of the list, and of the stack
    bool needs_floats = false, has_last = false;
};

namespace orders {
constexpr SumOrder::Link chain(SumOrder::Link::Kind kind, std::string_view terms, Precision precision) {
    SumOrder::Link link = {kind, precision};
    for (size_t i = 0; i < terms.size(); i += 3) link.terms[link.count++] = (terms[i] - '0') * 10 + terms[i + 1] - '0';
    return link;
}
constexpr SumOrder::Link go_on(std::string_view terms, Precision precision = Precision::own) {
    return chain(SumOrder::Link::goes_on, terms, precision);
}
constexpr SumOrder::Link open(std::string_view terms, Precision precision = Precision::own) {
    return chain(SumOrder::Link::opens, terms, precision);
}
constexpr SumOrder::Link join(Precision precision = Precision::own) { return {SumOrder::Link::joins, precision}; }

// For any window: one term after the other.
inline constexpr SumOrder plain = {1, 1, {go_on("00")}};
inline constexpr SumOrder mixed = {1, 1, {go_on("00", Precision::mixed)}};

// Halves.
inline constexpr SumOrder two_chains = {3, 3, {go_on("00 02 11 20 22"), open("01 10 12 21"), join()}};
inline constexpr SumOrder odd_channel = {3, 3, {go_on("00 10 01 20 22"), open("02 12 11 21"), join()}};
inline constexpr SumOrder channel_pairs = {        // rows 3 to 5 are those of the second channel
    6, 3, {go_on("00 01 02 20 22 30 31 32 50 52"), open("10 11 12 21 40 41 42 51"), join()}, odd_channel};
inline constexpr SumOrder mixed_aside = {3, 3, {open("00 01 02 10 11 12 20 21 22", Precision::mixed), join()}};
inline constexpr SumOrder columns_3012 = {4, 4, {open("03 13 23 33"), join(), open("00 10 20 30"), join(),
                                                 open("01 11 21 31"), join(), open("02 12 22 32"), join()}};
inline constexpr SumOrder columns_2301 = {4, 4, {open("02 12 22 32"), join(), open("03 13 23 33"), join(),
                                                 open("00 10 20 30"), join(), open("01 11 21 31"), join()}};
inline constexpr SumOrder single_aside = {5, 1, {open("00 10 20 30 40", Precision::single), join()}};
inline constexpr SumOrder upper_5x5 = {
    5, 5, {go_on("11 13 20 22 24 31 33 40 42 44 02 00"), open("10 12 14 21 23 30 32 34 41 43 01 03 04"), join()}};
inline constexpr SumOrder lower_5x5 = {
    5, 5, {go_on("00 02 04 11 13 20 22 24 31 33 40 42"), open("01 03 10 12 14 21 23 30 32 34 41 43 44"), join()}};
inline constexpr SumOrder rows_34012 = {
    5, 5, {go_on("30 31 32 33 34 40 41 42 43 44 00 01 02 03 04 10 11 12 13 14 20 21 22 23 24")}};

// Halves, depthwise.
inline constexpr SumOrder columns_012 = {3, 3, {go_on("00 10 20"), open("01 11 21"), join(), open("02 12 22"), join()}};
inline constexpr SumOrder columns_021 = {3, 3, {go_on("00 10 20"), open("02 12 22"), join(), open("01 11 21"), join()}};
inline constexpr SumOrder two_chains_stride_3 = {3, 3, {go_on("00 02 10 12 21"), open("01 11 20 22"), join()}};
inline constexpr SumOrder middle_column_single = {3, 3, {open("01 11 21"), join(Precision::single), open("00 10 20"),
                                                         open("02 12 22"), join(Precision::single), join()}};
inline constexpr SumOrder even_and_odd_columns = {
    7, 7, {go_on("00 02 04 06 10 12 14 16 20 22 24 26 30 32 34 36 40 42 44 46 50 52 54 56 60 62 64 66"),
           open("01 03 05 11 13 15 21 23 25 31 33 35 41 43 45 51 53 55 61 63 65"), join()}};

// Floats; all but the first depthwise.
inline constexpr SumOrder middle_last = {3, 3, {go_on("00 02 01 10 12 11 20 22 21")}};
inline constexpr SumOrder left_column = {3, 3, {go_on("00 10 20"), open("01 02 11 12 21 22"), join()}};
inline constexpr SumOrder middle_column = {
    3, 3, {open("01 11 21"), join(), open("00 10 20"), open("02 12 22"), join(), join()}};
inline constexpr SumOrder right_column = {
    3, 3, {open("02 12 22"), join(), open("00 10 20"), open("01 11 21"), join(), join()}};
}
}
