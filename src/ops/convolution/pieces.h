// Kernels whose order of summing goes by an output's place: they cut the plane into rectangles, each with one order.
//
//     convolve_pieces(c, half_pieces(window, depthwise), staging);
#pragma once
#include "ops/convolution/kernel_args.h"

namespace ops {
struct Piece {
    enum Rows { all, upper, lower, unpaired };                 // rows go in pairs from the top
    // Where steps of 8 columns end, within the width or within a pitch of whole fours; and where those of 4 do.
    enum Column { left, eights, eights_of_pitch, fours, right };

    Column from, to;
    const SumOrder* order;                                     // null: the plain one
    Rows rows = all;
};
using Pieces = std::span<const Piece>;                         // none: the whole plane, in the convolution's own order

Pieces half_pieces(const ConvWindow& window, bool depthwise);          // of the direct kernels

// Some outputs along an axis, as a convolution of their own. Only rows may lie more than a `step` of 1 apart.
struct OutputRange {
    int first, count, step = 1;
};
template <class T> Convolution<T> part_of(Convolution<T> c, OutputRange rows, OutputRange columns) {
    const auto narrow = [](Axis& a, OutputRange range) {
        a.origin += range.first * a.stride;
        a.stride *= range.step;
        a.out = range.count;
    };
    narrow(c.rows, rows);
    narrow(c.columns, columns);
    if (c.out) c.out += rows.first * c.out_row + columns.first;
    c.out_row *= rows.step;
    return c;
}

template <class T> size_t pieces_staging_bytes(const Convolution<T>& c, Pieces pieces);
template <class T> void convolve_pieces(const Convolution<T>& c, Pieces pieces, void* staging);
}
