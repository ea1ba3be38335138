// The one loop that counts: some output channels by some vectors of outputs, with all sums in registers. Only the
// files behind tiles.h include it, each with an arithmetic A of its own (arithmetic.h):
//
//     A::Data, Sample, Out                      the convolution's type; what is read, and what is written
//     A::Sum, lanes, vectors, row_vectors       a vector of sums; how many fit the registers, for 4 channels and 1
//     A::load(samples), A::splat(weight)        the operands of A::add<precision>(sum, weight, samples)
//     a.start(channel, v), a.store(channel, sums, to)
#pragma once
#include <array>
#include <utility>

#include "common/check.h"
#include "ops/convolution/arithmetic.h"
#include "ops/convolution/tiles.h"

namespace ops {
constexpr int tile_channels = 4;

template <class T, int count> struct Scattered {
    T* operator()(int v) const { return at[v]; }
    T* at[count];
};
template <class T, int lanes> struct Adjacent {
    T* operator()(int v) const { return start + v * lanes; }
    T* start;
};

template <class Sample> const Sample* at_tap(const Sample* place, ptrdiff_t bytes) {
    return reinterpret_cast<const Sample*>(reinterpret_cast<const std::byte*>(place) + bytes);
}

template <class A> using JobOf = Job<typename A::Data, typename A::Sample>;
template <class A> using BatchOf = Batch<typename A::Sample, typename A::Out>;
template <class A> using RowsOf = OutputRows<typename A::Sample, typename A::Out>;

// The constructor settles where the weights of each channel lie. run() then starts the sums, sends
// the taps through follow() and stores what ends up in stack[0]. add() is the step for one tap,
// and public because RunPairs walks the taps by itself.
template <class A, int channels, int vectors, class From> class Tile {
public:
    using Sums = typename A::Sum[channels][vectors];

    // Where the place has fewer channels, the first one is worked out again and dropped.
    [[gnu::always_inline]] Tile(const JobOf<A>& job, const WeightBlocks::Place& place, const From& from)
        : present(channels == 1 ? 1 : std::min(channels, place.channels)), weights(job.weights + place.offset),
          tap_step(place.tap_step), taps(job.taps), count(job.count), from(from) {
        // With 3 of 4 channels present and a channel_step of 1 the offsets are 0, 1, 2, 0, so the
        // spare channel reads weights that belong to this place.
        UNROLLED for (int c = 0; c < channels; ++c) of_channel[c] = c < present ? c * place.channel_step : 0;
    }

    template <const SumOrder& order, class To>
    [[gnu::always_inline]] void run(const A& a, int channel, const To& to, ptrdiff_t out_plane) const {
        Sums stack[order.depth];
        UNROLLED for (int c = 0; c < channels; ++c)
            UNROLLED for (int v = 0; v < vectors; ++v) stack[0][c][v] = a.start(channel + (c < present ? c : 0), v);
        ptrdiff_t k = 0;
        // The order is repeated along the taps: with 9 in it and a count of 27, k is 0, 9 and 18.
        // A remainder goes to order.last, which is followed once and so has to cover all of it.
        // Without one, count must be a multiple of order.taps, or the final taps stay out of the
        // sums.
        ROLLED for (; k + order.taps <= count; k += order.taps) follow<order, 0, 0>(stack, k);
        if constexpr (order.has_last)
            if (k < count) follow<*order.last, 0, 0>(stack, k);
        // Spare channels are not stored, as their place in the output belongs to another channel
        // or lies past the last one.
        UNROLLED for (int c = 0; c < channels; ++c)
            if (c < present) a.store(channel + c, stack[0][c], [&](int v) { return to(v) + c * out_plane; });
    }

    template <Precision precision> [[gnu::always_inline]] void add(Sums& sums, ptrdiff_t k) const {
        const ptrdiff_t tap = taps[k];
        typename A::Operand samples[vectors];
        UNROLLED for (int v = 0; v < vectors; ++v) samples[v] = A::load(at_tap(from(v), tap));
        const typename A::Sample* of_tap = weights + k * tap_step;
        if constexpr (channels > 1) asm("" : "+r"(of_tap));       // or each channel gets a pointer to move
        UNROLLED for (int c = 0; c < channels; ++c) {
            const typename A::Operand weight = A::splat(of_tap[of_channel[c]]);
            UNROLLED for (int v = 0; v < vectors; ++v)
                sums[c][v] = A::template add<precision>(sums[c][v], weight, samples[v]);
        }
    }

private:
    // The order from link i on, for the taps from k on; stack[top] is the topmost sum.
    template <const SumOrder& order, int i, int top>
    [[gnu::always_inline]] void follow(Sums* stack, ptrdiff_t k) const {
        constexpr const SumOrder::Link& link = order.links[i];
        // A link that opens goes one sum up, one that joins goes one down, any other stays. From
        // top 0, an opening link sets stack[1] to -0.0 and adds its terms there; a joining link
        // after it first adds stack[1] to stack[0], then puts its own terms on stack[0].
        constexpr int next = top + (link.kind == link.opens) - (link.kind == link.joins);
        // The zero has to be negative: +0.0 would turn a sum of -0.0 into +0.0.
        UNROLLED for (int c = 0; c < channels; ++c)
            UNROLLED for (int v = 0; v < vectors; ++v)
                if constexpr (next > top) stack[next][c][v] = A::constant(-0.0f);     // which changes no product
                else if constexpr (next < top)
                    stack[next][c][v] = A::template plus<link.precision>(stack[next][c][v], stack[top][c][v]);
        // One index picks both the tap and its weight, so an order changes the sequence of the
        // additions, but not which sample meets which weight.
        if constexpr (A::unrolls_chains && order.taps <= 9) {
            UNROLLED for (int j = 0; j < link.count; ++j) add<link.precision>(stack[next], k + link.terms[j]);
        } else {
            ROLLED for (int j = 0; j < link.count; ++j) add<link.precision>(stack[next], k + link.terms[j]);
        }
        if constexpr (i + 1 < order.length) follow<order, i + 1, next>(stack, k);
    }

    const int present;
    const typename A::Sample* const weights;
    ptrdiff_t of_channel[channels];
    const ptrdiff_t tap_step;
    const int32_t* const taps;
    const int count;
    const From from;
};

// `vectors` of a batch, from one on, through all output channels. Beyond the batch's end the first is repeated.
template <class A, const SumOrder& order, int vectors> struct RunBatch {
    [[gnu::noinline]] static void run(const JobOf<A>& job, const BatchOf<A>& batch, int first) {
        using From = Scattered<const typename A::Sample, vectors>;
        // With 3 in the batch and 5 vectors the indices are 0, 1, 2, 0, 0; the repeats store equal
        // results to the same place. `first` itself must be below batch.count.
        const auto vector = [&](int v) { return first + v < batch.count ? first + v : first; };
        From from;
        Scattered<typename A::Out, vectors> to;
        UNROLLED for (int v = 0; v < vectors; ++v) from.at[v] = batch.from[vector(v)];

        A a(job.c);
        const int channels = job.c.out_channels;
        if constexpr (requires { a.totals; }) {
            using Totals = typename A::Totals;
            // The ones begin right behind the weights of all output channels: at 12 for 3 channels
            // of 4 taps. Their sums are in a.totals before the loop below hands `a` to its tiles.
            const WeightBlocks::Place ones = {ptrdiff_t{channels} * job.count, 1, 0, 1};
            const Adjacent<uint32_t, A::lanes> totals = {a.totals};
            Tile<Totals, 1, vectors, From>(job, ones, from).template run<order>(Totals(job.c), 0, totals, 0);
        }
        for (int channel = 0; channel < channels;) {
            const WeightBlocks::Place place = job.blocks.find(channel, job.position);
            UNROLLED for (int v = 0; v < vectors; ++v) to.at[v] = batch.to[vector(v)] + channel * batch.out_plane;
            // A lone channel gets a tile of its own instead of one that drops three of four. In
            // longer orders it goes through the wide tile all the same.
            if constexpr (order.taps == 1)
                if (place.channels == 1) {
                    Tile<A, 1, vectors, From>(job, place, from).template run<order>(a, channel++, to, 0);
                    continue;
                }
            const Tile<A, tile_channels, vectors, From> tile(job, place, from);
            tile.template run<order>(a, channel, to, batch.out_plane);
            // A block of eight takes two rounds: find() offers 8 channels at its start, of which
            // the tile takes 4, and then the other 4. A last block with 3 channels moves on by 3,
            // which ends the loop.
            channel += std::min(tile_channels, place.channels);
        }
    }
};

// Each level of the order needs sums of its own, so the registers are divided: 5 vectors stay 5 at
// depth 1 and become 2 at depth 2. At depth 3 the quotient is 1, but two are kept.
template <class A, const SumOrder& order> constexpr int batch_vectors = std::max(2, A::vectors / order.depth);

template <class A, const SumOrder& order> void run_batch(const JobOf<A>& job, const BatchOf<A>& batch) {
    constexpr int vectors = batch_vectors<A, order>;
    static_assert(A::lanes <= most_lanes && vectors <= JoinedRows::most_vectors &&
                  vectors * A::lanes * sizeof(typename A::Out) <= batch_bytes);
    // With 5 vectors, a batch of 2 runs one vector at a time, while a batch of 3 goes through the
    // full tile with two repeats.
    if constexpr (order.taps == 1)
        if (2 * batch.count <= vectors) {
            for (int v = 0; v < batch.count; ++v) RunBatch<A, order, 1>::run(job, batch, v);
            return;
        }
    // This is a single run from 0, so a batch must not hold more than `vectors`, the number that
    // tiles_of() puts into the table.
    RunBatch<A, order, vectors>::run(job, batch, 0);
}

// Depthwise, a channel has no other to share a sample with, so its tile takes more outputs: of one row,
template <class A, const SumOrder& order, int vectors> struct RunRows {
    static void run(const JobOf<A>& job, int channel, const RowsOf<A>& rows) {
        using From = Adjacent<const typename A::Sample, A::lanes>;
        const A a(job.c);
        const WeightBlocks::Place place = job.blocks.find(channel);
        each_piece(rows.columns, vectors * A::lanes, [&](int x) {
            From from = {rows.from + x};
            Adjacent<typename A::Out, A::lanes> to = {rows.to + x};
            for (int y = 0; y < rows.rows; ++y, from.start += rows.from_row, to.start += rows.to_row)
                Tile<A, 1, vectors, From>(job, place, from).template run<order>(a, channel, to, 0);
        });
    }
};

// or, in the plain order, of two, which share the samples that both see,
template <class A, const SumOrder&, int vectors> struct RunPairs {
    // With 9 taps and a lag of 3, taps 0 to 2 serve the upper row alone. Taps 3 to 8 serve both:
    // the sample of tap 3 meets weight 3 for the upper row and weight 0 for the lower. The lower
    // row then adds its own taps 6 to 8. So each sum still takes its weights from 0 to 8 in turn.
    static void run(const JobOf<A>& job, int channel, const RowsOf<A>& rows) {
        using From = Adjacent<const typename A::Sample, A::lanes>;
        using To = Adjacent<typename A::Out, A::lanes>;
        using Row = Tile<A, 1, vectors, From>;
        constexpr Precision own = Precision::own;
        const A a(job.c);
        const WeightBlocks::Place place = job.blocks.find(channel);
        const typename A::Sample* const weights = job.weights + place.offset;
        const int all = job.count, lag = rows.lag;
        each_piece(rows.columns, vectors * A::lanes, [&](int x) {
            each_piece(rows.rows, 2, [&](int y) {
                const From from = {rows.from + y * rows.from_row + x};
                typename Row::Sums upper, lower;
                UNROLLED for (int v = 0; v < vectors; ++v) upper[0][v] = lower[0][v] = a.start(channel, v);
                ROLLED for (int k = 0; k < lag; ++k) Row(job, place, from).template add<own>(upper, k);
                ROLLED for (int k = lag; k < all; ++k) {
                    const auto weight = A::splat(weights[k * place.tap_step]),
                               earlier = A::splat(weights[(k - lag) * place.tap_step]);
                    UNROLLED for (int v = 0; v < vectors; ++v) {
                        auto samples = A::load(at_tap(from(v), job.taps[k]));
                        if constexpr (std::is_same_v<typename A::Data, float>) keep(samples);
                        upper[0][v] = A::template add<own>(upper[0][v], weight, samples);
                        lower[0][v] = A::template add<own>(lower[0][v], earlier, samples);
                    }
                }
                const Row below(job, place, {from.start + rows.from_row});
                ROLLED for (int k = all - lag; k < all; ++k) below.template add<own>(lower, k);
                a.store(channel, upper[0], To{rows.to + y * rows.to_row + x});
                a.store(channel, lower[0], To{rows.to + (y + 1) * rows.to_row + x});
            });
        });
    }
};

// or a vector from each of several rows: a little slower, but one shape serves all widths.
template <class A, const SumOrder& order> void run_columns(const JobOf<A>& job, int channel, const RowsOf<A>& rows) {
    constexpr int vectors = std::clamp(A::row_vectors / order.depth, 1, 4);
    using From = Scattered<const typename A::Sample, vectors>;
    const A a(job.c);
    const WeightBlocks::Place place = job.blocks.find(channel);
    for (int y = 0; y < rows.rows; y += vectors)
        each_piece(rows.columns, A::lanes, [&](int x) {
            From from;
            Scattered<typename A::Out, vectors> to;
            UNROLLED for (int v = 0; v < vectors; ++v) {
                // Past the end the last row is repeated: 6 rows in steps of 4 finish with rows 4,
                // 5, 5, 5, and the repeats store the same values again.
                from.at[v] = rows.from + std::min(y + v, rows.rows - 1) * rows.from_row + x;
                to.at[v] = rows.to + std::min(y + v, rows.rows - 1) * rows.to_row + x;
            }
            Tile<A, 1, vectors, From>(job, place, from).template run<order>(a, channel, to, 0);
        });
}

// As few pieces as cover a row, without much in common between them.
template <template <class, const SumOrder&, int> class Run, class A, const SumOrder& order, int most>
void run_in_pieces(const JobOf<A>& job, int channel, const RowsOf<A>& rows) {
    static constexpr auto functions = []<int... i>(std::integer_sequence<int, i...>) {
        return std::array{Run<A, order, i + 1>::run...};
    }(std::make_integer_sequence<int, most>());
    // With 8 lanes and at most 12 vectors, 100 columns take 2 pieces of 7 vectors, not 2 of 12.
    // For 12 columns the first try is 1 piece of 2 vectors, wider than the row, so the loop goes
    // on to 2 pieces of 1. A row needs at least A::lanes columns, or no number of pieces would end
    // the loop.
    int vectors, pieces = (rows.columns - 1) / (most * A::lanes);
    do {
        ++pieces;
        vectors = (rows.columns + pieces * A::lanes - 1) / (pieces * A::lanes);
    } while (vectors * A::lanes > rows.columns);
    functions[size_t(vectors - 1)](job, channel, rows);
}

template <class A, const SumOrder& order> void run_rows(const JobOf<A>& job, int channel, const RowsOf<A>& given) {
    RowsOf<A> rows = given;
    // Four rows of 10 become one of 40, and the pairs below no longer apply.
    if (rows.from_row == rows.columns && rows.to_row == rows.columns)         // without gaps they are one
        rows.columns *= std::exchange(rows.rows, 1);
    // Half the vectors, since each needs a sum for the upper row and one for the lower. A single
    // row has no partner.
    if constexpr (order.taps == 1)
        if (rows.lag && rows.rows > 1) return run_in_pieces<RunPairs, A, order, A::row_vectors / 2>(job, channel, rows);
    run_in_pieces<RunRows, A, order, A::row_vectors / order.depth>(job, channel, rows);
}

// A row of a type's table. Only the tiles that some kernel uses are compiled: regular ones, and depthwise ones by rows
// or by columns.
enum Use { in_batches = 1, by_rows = 2, by_columns = 4 };
// What is not asked for stays null, so a kernel may call only the members that `uses` names. Given
// both, by_columns wins over by_rows, as they fill the same member.
template <class A, const SumOrder& order, int uses> constexpr Tiles<typename A::Data, typename A::Sample> tiles_of() {
    Tiles<typename A::Data, typename A::Sample> tiles = {A::lanes, batch_vectors<A, order>, nullptr, nullptr};
    if constexpr ((uses & in_batches) != 0) tiles.regular = run_batch<A, order>;
    if constexpr ((uses & by_rows) != 0) tiles.depthwise = run_rows<A, order>;
    if constexpr ((uses & by_columns) != 0) tiles.depthwise = run_columns<A, order>;
    return tiles;
}

template <class T> struct OrderedTiles {
    const SumOrder* order;
    Tiles<T, T> tiles;
};
// Orders are told apart by address, not by content, so a copy of one is not found. Null stands for
// the plain order, and a table that is asked with null needs a row for it.
template <class T, size_t size> Tiles<T, T> find_tiles(const OrderedTiles<T> (&table)[size], const SumOrder* order) {
    const auto found = std::ranges::find(table, order ? order : &orders::plain, &OrderedTiles<T>::order);
    INVARIANT(found != std::end(table));
    return found->tiles;
}
}
