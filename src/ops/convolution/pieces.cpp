/*
 * Splits a convolution's output into rectangles and runs each as a convolution of its own, with
 * its own order of summing. half_pieces looks the window up in a constant table; convolve_pieces
 * turns the entries into ranges of rows and columns for the actual size and narrows the
 * convolution to them. The pieces run one after another in the same staging memory, so
 * pieces_staging_bytes has to size it for the largest.
 */
#include "ops/convolution/pieces.h"

#include "ops/convolution/sum_order.h"

namespace ops {
namespace {
using enum Piece::Column;
using enum Piece::Rows;

template <const SumOrder& order> constexpr Piece everywhere[] = {{left, right, &order}};
template <const SumOrder& before, Piece::Column cut, const SumOrder& after>
constexpr Piece cut_once[] = {{left, cut, &before}, {cut, right, &after}};

// Together these pieces cover each output once: pairs of rows up to the last whole 8 columns, the
// odd row left over below them, and the remaining columns in full height.
constexpr Piece pieces_5x5[] = {{left, eights, &orders::upper_5x5, upper},
                                {left, eights, &orders::lower_5x5, lower},
                                {left, eights, nullptr, unpaired},
                                {eights, right, nullptr}};
constexpr Piece pieces_5x5_stride_2[] = {
    {left, right, nullptr, upper}, {left, right, &orders::rows_34012, lower}, {left, right, nullptr, unpaired}};
constexpr Piece pieces_depthwise_stride_3[] = {{left, eights, &orders::two_chains_stride_3},
                                               {eights, fours, nullptr},
                                               {fours, right, &orders::middle_column_single}};

struct CutKernel {
    bool depthwise;
    ConvWindow window;
    Pieces pieces;
};
constexpr CutKernel half_kernels[] = {
    {true, {3, 3, 1, 1, 2, 2}, cut_once<orders::columns_012, eights, orders::columns_021>},
    {true, {3, 3, 3, 3, 1, 1}, pieces_depthwise_stride_3},
    {true, {5, 5, 1, 1, 1, 1}, pieces_5x5},
    {true, {5, 5, 2, 2, 1, 1}, pieces_5x5_stride_2},
    {true, {7, 7, 1, 1, 1, 1}, everywhere<orders::even_and_odd_columns>},
    {false, {3, 3, 1, 1, 1, 1}, cut_once<orders::two_chains, eights_of_pitch, orders::plain>},
    {false, {3, 3, 1, 1, 2, 2}, everywhere<orders::channel_pairs>},
    {false, {3, 3, 1, 1, 4, 4}, cut_once<orders::two_chains, fours, orders::mixed_aside>},
    {false, {3, 3, 1, 1, 8, 8}, cut_once<orders::two_chains, eights, orders::mixed>},
    {false, {3, 3, 1, 1, 16, 16}, cut_once<orders::two_chains, eights, orders::mixed_aside>},
    {false, {3, 3, 2, 2, 1, 1}, everywhere<orders::two_chains>},
    {false, {4, 4, 4, 4, 1, 1}, cut_once<orders::columns_3012, eights, orders::columns_2301>},
    {false, {5, 1, 1, 1, 1, 1}, cut_once<orders::plain, eights, orders::single_aside>},
    {false, {5, 5, 1, 1, 1, 1}, pieces_5x5},
    {false, {5, 5, 2, 2, 1, 1}, pieces_5x5_stride_2},
};

// With a height of 5, upper gives rows 0 and 2, lower rows 1 and 3, and unpaired row 4; with an
// even height unpaired is empty.
OutputRange rows_of(const Piece& piece, int height) {
    if (piece.rows == all) return {0, height};
    if (piece.rows == unpaired) return {height - height % 2, height % 2};
    return {piece.rows == lower, height / 2, 2};
}

OutputRange columns_of(const Piece& piece, int width) {
    // Indexed by Piece::Column, so both must keep the same order. A width of 13 puts eights at 8
    // and fours at 12; with a usual pitch of 16, eights_of_pitch is min(13, 16) = 13.
    const int columns[] = {0, width / 8 * 8, std::min(width, usual_pitch<Half>(width) / 8 * 8), width / 4 * 4, width};
    return {columns[piece.from], columns[piece.to] - columns[piece.from]};
}
}

Pieces half_pieces(const ConvWindow& window, bool depthwise) {
    for (const CutKernel& kernel : half_kernels)
        if (kernel.depthwise == depthwise && kernel.window == window) return kernel.pieces;
    return {};
}

// Every other row is a longer stride, which may take more.
template <class T> size_t pieces_staging_bytes(const Convolution<T>& c, Pieces pieces) {
    // Upper and lower pieces have the same count and stride, so measuring one of them does for
    // both.
    size_t most = staging_bytes(c);
    for (const Piece& piece : pieces)
        if (piece.rows == upper)
            most = std::max(most, staging_bytes(part_of(c, rows_of(piece, c.rows.out), {0, c.columns.out})));
    return most;
}

template <class T> void convolve_pieces(const Convolution<T>& c, Pieces pieces, void* staging) {
    if (pieces.empty()) return convolve(c, staging);
    for (const Piece& piece : pieces) {
        const OutputRange rows = rows_of(piece, c.rows.out), columns = columns_of(piece, c.columns.out);
        // Small outputs leave pieces empty: a width of 5 has no whole 8 columns, so what ends at
        // eights drops out.
        if (rows.count < 1 || columns.count < 1) continue;
        Convolution<T> part = part_of(c, rows, columns);
        part.order = piece.order;
        convolve(part, staging);
    }
}

template size_t pieces_staging_bytes(const Convolution<float>&, Pieces);
template size_t pieces_staging_bytes(const Convolution<Half>&, Pieces);
template size_t pieces_staging_bytes(const Convolution<uint8_t>&, Pieces);
template void convolve_pieces(const Convolution<float>&, Pieces, void*);
template void convolve_pieces(const Convolution<Half>&, Pieces, void*);
template void convolve_pieces(const Convolution<uint8_t>&, Pieces, void*);
}
