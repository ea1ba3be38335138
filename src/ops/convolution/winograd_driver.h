// winograd() for every type: tiles lie in the lanes, and go through transforms and products a batch at a time.
#pragma once
#include "ops/convolution/in_turns.h"
#include "ops/convolution/winograd_steps.h"

namespace ops {
// A vector whose + and − round as its arithmetic does.
template <class A, class V> struct Number {
    V v;
    friend Number operator+(Number a, Number b) { return {A::plus(a.v, b.v)}; }
    friend Number operator-(Number a, Number b) { return {A::minus(a.v, b.v)}; }
};

// A transforms and ends the sums; Products multiplies.
template <class A, class Products, bool volume = false> class Winograd {
    using T = typename A::Data;
    using Sample = typename A::Sample;
    using Product = typename Products::Out;
    using Sum = typename A::Sum;
    using Samples = Number<A, typename A::Operand>;
    using Sums = Number<A, Sum>;
    // A batch holds up to `tiles` tiles, one to a lane: with 4 lanes and 2 vectors, tile 5 is lane
    // 1 of vector 1.
    static constexpr int lanes = A::lanes, vectors = A::vectors, tiles = vectors * lanes, side = winograd_window;
    static constexpr bool halves = std::is_same_v<T, Half>;
    static constexpr int positions = volume ? volume_positions : winograd_positions, slices = volume ? 2 : 1;

public:
    // Areas are cut from scratch in the order in which the members are declared, so memory must
    // stand before staging, and staging before the rest. winograd_bytes has to count the same
    // areas. The convolution is kept by reference and must outlive the object.
    Winograd(const Convolution<T>& c, const Sample* weights, void* scratch, int16_t in_zero_point = 0)
        : c(c), windows(tile_windows(c)), weights(weights), in_zero_point(in_zero_point), memory(scratch),
          staging(windows, memory),
          samples_step(ptrdiff_t{position_pitch(c.in_channels)} * tiles),
          products_step(ptrdiff_t{position_pitch(c.out_channels)} * tiles),
          channel_taps(memory.take<int32_t>(c.in_channels)),
          samples(memory.take<Sample>(positions * samples_step)),
          products(memory.take<Product>(positions * products_step)) {
        // Byte offsets from the first channel of a position to channel i: with 8 tiles of 16-bit
        // samples, channel 3 begins at 48.
        for (int i = 0; i < c.in_channels; ++i) channel_taps[i] = i * tiles * int32_t{sizeof(Sample)};
    }

    // Each region is staged one layer of tiles at a time and cut into batches. A batch goes
    // through all its steps before the next one starts, since samples, products and lane_orders
    // have room for a single batch.
    void run() {
        staging.each_region([&](int y0, int x0) {
            for (int z = 0; z < windows.slices.out; ++z) {
                staging.stage(y0, x0, z);
                for (JoinedRows batch(staging.region, lanes, vectors); batch.next();) {
                    // Both the input and the output transform read these masks, so they are set
                    // first.
                    if constexpr (halves) choose_orders(batch, y0, x0);
                    if constexpr (volume) transform_volumes(batch);
                    else transform_input(batch);
                    multiply(batch.count);
                    transform_output(batch, y0, x0, z);
                }
            }
        });
    }

private:
    // Halves round in orders that go by a tile's number. The lanes of those that differ from the usual one:
    using Mask = decltype(Sum{} < Sum{});
    struct Orders {
        Mask after_eights, after_fours;       // in no whole set of so many tiles
        Mask in_block;                        // in a set of four that lies in one row, with both rows of outputs
    };
    // Both sides are computed for all lanes; the mask picks between them afterwards.
    static Sums where(Mask mask, Sums then, Sums otherwise) { return {mask ? then.v : otherwise.v}; }

    void choose_orders(const JoinedRows& batch, int y0, int x0) {
        const int64_t across = windows.columns.out, all = across * windows.rows.out;
        std::ranges::fill(lane_orders, Orders{});
        ends_plane = false;
        for (const JoinedRows::Segment& s : batch.segments())
            for (int i = 0; i < s.count; ++i) {
                const int y = y0 + s.y, x = x0 + s.x + i, lane = (s.lane + i) % lanes;
                // Tiles are counted row by row over the whole plane, not over the region, which is
                // why y0 and x0 go in. set_begins is the column where the tile's set of four
                // starts. It is negative if that set began in the row above: with 5 tiles across,
                // tile 5 at x = 0 gives -1.
                const int64_t number = y * across + x, set_begins = x - number % 4;
                Orders& o = lane_orders[(s.lane + i) / lanes];
                // Of 15 tiles, 8 to 14 are in no whole set of eight, and 12 to 14 in no whole set
                // of four. The -1 is what a comparison of vectors gives for true.
                if (number >= all / 8 * 8) o.after_eights[lane] = -1, ends_plane = true;
                if (number >= all / 4 * 4) o.after_fours[lane] = -1;
                // With an odd number of output rows, the last row of tiles has just one row of
                // outputs and does not qualify.
                if (set_begins >= 0 && set_begins + 4 <= across && 2 * y + 1 < c.rows.out) o.in_block[lane] = -1;
            }
    }

    void transform_input(const JoinedRows& batch) const {
        ptrdiff_t taps[winograd_positions];
        std::copy_n(staging.taps, winograd_positions, taps);
        const ptrdiff_t step = samples_step;
        for (int channel = 0; channel < c.in_channels; ++channel)
            for (int v = 0; v < batch.count; ++v) {
                const Sample* const from = staging.copy + channel * staging.region.plane + batch.places[v];
                // Within a position the tiles of one channel lie together and the channels follow
                // each other; the positions are samples_step apart.
                Sample* const to = samples + channel * tiles + v * lanes;
                const auto window = [&](int y, int x) { return Samples{A::load(at_tap(from, taps[side * y + x]))}; };
                Line<Samples> rows[side];
                UNROLLED for (int y = 0; y < side; ++y)
                    rows[y] = winograd_samples(window(y, 0), window(y, 1), window(y, 2), window(y, 3));
                // The rows are transformed already; the pass down the columns gives positions side
                // * y + x, the numbering that the transformed weights have too.
                UNROLLED for (int x = 0; x < side; ++x) {
                    Line<Samples> column = winograd_samples(rows[0][x], rows[1][x], rows[2][x], rows[3][x]);
                    // The last tiles take the two samples of the top and of the bottom row one at a time.
                    if constexpr (halves)
                        if (ends_plane && x != 1) {
                            // For x = 0, 2 and 3 the transform of a row is one sample minus
                            // another, and the tables name the two: 0 - 2, 2 - 1 and 1 - 3. Column
                            // 1 is a sum and is skipped. The terms are the same as in the usual
                            // order, but grouped otherwise, which changes how they round.
                            constexpr int plus[] = {0, 0, 2, 1}, minus[] = {2, 0, 1, 3};      // of a row's differences
                            const Mask last = lane_orders[v].after_eights;
                            column[0] = where(last, window(0, plus[x]) - (window(0, minus[x]) + rows[2][x]), column[0]);
                            column[3] = where(last, (rows[1][x] - window(3, plus[x])) + window(3, minus[x]), column[3]);
                        }
                    UNROLLED for (int y = 0; y < side; ++y) A::put(column[y].v, to + (side * y + x) * step);
                }
            }
    }

    void transform_volumes(const JoinedRows& batch) const {
        const ptrdiff_t step = samples_step;
        for (int channel = 0; channel < c.in_channels; ++channel)
            for (int v = 0; v < batch.count; ++v) {
                // A channel of a volume has four planes in staging, one for each slice of a tile.
                const Sample* const from = staging.copy + channel * side * staging.region.plane + batch.places[v];
                Sample* const to = samples + channel * tiles + v * lanes;
                VolumeTile<typename A::Operand> tile;
                if constexpr (is_byte<T>) tarn_conv3d_wino_tile_load_int8(from, staging.taps, tile, in_zero_point);
                else tarn_conv3d_wino_tile_load(from, staging.taps, tile);
                transform_volume(tile, [=](int position, typename A::Operand u) { A::put(u, to + position * step); });
            }
    }

    void multiply(int count) const {
        const Convolution<T> bare = {.out_channels = c.out_channels};
        // Positions do not mix: each is one run over all input channels, which are reached through
        // channel_taps. From run to run just job.position and the pointers change. The bare
        // convolution carries nothing but the number of outputs.
        JobOf<Products> job = {bare, weights, c.blocks, channel_taps, c.in_channels};
        BatchOf<Products> batch = {{}, {}, count, tiles};
        for (; job.position < positions; ++job.position) {
            for (int v = 0; v < count; ++v) {
                batch.from[v] = samples + job.position * samples_step + v * lanes;
                batch.to[v] = products + job.position * products_step + v * lanes;
            }
            run_batch<Products, orders::plain>(job, batch);
        }
    }

    // The left and the right output of a row of each tile.
    [[gnu::always_inline]] std::array<Sum, 2> end_row(const Line<Sums>& s, Sums bias, int channel, int v) const {
        if constexpr (is_byte<T>) {
            // The weights are four times too large, so the sum is quartered before the bias, which
            // has its proper scale, is added.
            return {A::quarter((s[0] + s[1] + s[2]).v) + bias.v, A::quarter((s[1] - s[2] - s[3]).v) + bias.v};
        } else if constexpr (halves) {
            // Channels after the last whole eight do not use the order for blocks: of 20 channels,
            // 16 to 19 take the other one.
            const Mask in_block = channel < c.out_channels / 8 * 8 ? lane_orders[v].in_block : Mask{};
            Sums left = where(in_block, ((s[0] + s[1]) + s[2]) + bias, ((s[0] + bias) + s[1]) + s[2]);
            // A tile after the last whole four cannot be in_block, as its set is incomplete, so
            // this choice does not compete with the one above. Such a tile is also after the last
            // whole eight, which is why ends_plane is enough of a test.
            if (ends_plane) left = where(lane_orders[v].after_fours, ((s[1] + bias) + s[2]) + s[0], left);
            return {left.v, where(in_block, (s[1] - (s[2] + s[3])) + bias, (s[1] + bias) - (s[2] + s[3])).v};
        } else {
            // The place of the bias among the additions decides the last bits; moving it changes
            // results.
            return {((s[0] + bias) + (s[1] + s[2])).v, ((s[1] + bias) - (s[2] + s[3])).v};
        }
    }

    // A vector of tiles becomes two rows of two vectors of outputs.
    [[gnu::always_inline]] void store_tiles(const A& a, int channel, int v, T* to, ptrdiff_t to_row) const {
        // Columns come first: the four positions below each other give one value for the upper and
        // one for the lower row of outputs. end_row then finishes each row across. The order of
        // the additions differs for halves because it decides how they round.
        Line<Sums> upper, lower;
        UNROLLED for (int x = 0; x < side; ++x) {
            Line<Sums> m;
            UNROLLED for (int y = 0; y < side; ++y)
                m[y] = {Products::load(products + (side * y + x) * products_step + channel * tiles + v * lanes)};
            upper[x] = halves ? (m[0] + m[1]) + m[2] : m[1] + (m[0] + m[2]);
            lower[x] = m[1] - (m[2] + m[3]);
        }
        const Sums bias = {a.start(channel, v)};
        const std::array<Sum, 2> top = end_row(upper, bias, channel, v), bottom = end_row(lower, bias, channel, v);
        // The left and right output of a tile are neighbours in the plane, so the two vectors are
        // interleaved: with four lanes, L0 R0 L1 R1 and then L2 R2 L3 R3.
        Sum outputs[] = {in_turns<0>(top[0], top[1]), in_turns<1>(top[0], top[1]),
                         in_turns<0>(bottom[0], bottom[1]), in_turns<1>(bottom[0], bottom[1])};
        // i counts by row and then by vector: i = 3 is the second vector of the lower row.
        a.store(channel, outputs, [&](int i) { return to + i / 2 * to_row + i % 2 * lanes; });
    }

    // Likewise, in each of two slices.
    void store_volumes(const A& a, int channel, int v, T* to, ptrdiff_t to_row, ptrdiff_t to_slice) const {
        const auto sum = [from = products + channel * tiles + v * lanes, step = products_step](int position) {
            return Products::load(from + position * step);
        };
        std::array<Sum, 8> sums;
        if constexpr (is_byte<T>) sums = tarn_conv3d_wino_output_transform_int8(sum);
        else sums = tarn_conv3d_wino_output_transform(sum);
        // For bytes the weights of a volume are eight times too large, and here too the sum is
        // scaled before the bias joins it.
        const auto biased = [bias = a.start(channel, v)](Sum s) {
            if constexpr (is_byte<T>) return A::eighth(s) + bias;
            else return s + bias;
        };
        Sum outputs[8];
        UNROLLED for (size_t i = 0; i < sums.size(); i += 2) {
            const Sum left = biased(sums[i]), right = biased(sums[i + 1]);
            outputs[i] = in_turns<0>(left, right), outputs[i + 1] = in_turns<1>(left, right);
        }
        // The eight outputs are numbered by slice, row and vector: i = 6 is the first vector of
        // row 1 in slice 1.
        a.store(channel, outputs, [&](int i) { return to + i / 4 * to_slice + i / 2 % 2 * to_row + i % 2 * lanes; });
    }

    // Straight into the output where every vector lies in one row and within the plane; else by way of short rows.
    void transform_output(const JoinedRows& batch, int y0, int x0, int z) const {
        T* const out = c.out + slices * z * c.out_slice;
        // An odd number of output slices leaves one for the last layer of tiles: of 5 slices, z =
        // 2 has 1.
        const int present = std::min(slices, c.slices.out - slices * z);
        T* places[vectors] = {};
        int whole = 0;
        for (const JoinedRows::Segment& s : batch.segments())
            for (int i = 0; s.lane % lanes == 0 && i + lanes <= s.count; i += lanes) {
                const int y = 2 * (y0 + s.y), x = 2 * (x0 + s.x + i);
                if (y + 1 < c.rows.out && x + 2 * lanes <= c.columns.out) places[whole++] = out + y * c.out_row + x;
            }
        const bool straight = whole == batch.count && present == slices;

        const A a(c);
        constexpr int aside_row = 2 * tiles;
        // Room for one channel's outputs of the batch at the full size of its tiles, by slice and
        // row; the next channel overwrites it.
        T aside[slices * 2 * aside_row];
        for (int channel = 0; channel < c.out_channels; ++channel) {
            for (int v = 0; v < batch.count; ++v) {
                T* const to = straight ? places[v] + channel * c.out_plane : aside + 2 * v * lanes;
                const ptrdiff_t row = straight ? c.out_row : aside_row;
                if constexpr (volume) store_volumes(a, channel, v, to, row, straight ? c.out_slice : 2 * aside_row);
                else store_tiles(a, channel, v, to, row);
            }
            if (straight) continue;
            for (const JoinedRows::Segment& s : batch.segments()) {
                // Just the outputs that exist are copied: with 5 columns, the tile at x = 4 gives
                // 1 of its 2. A tile is two outputs wide, hence 2 * s.lane.
                const int y = 2 * (y0 + s.y), x = 2 * (x0 + s.x), count = std::min(2 * s.count, c.columns.out - x);
                for (int slice = 0; slice < present; ++slice)
                    for (int i = 0; i < std::min(2, c.rows.out - y); ++i)
                        std::copy_n(aside + (2 * slice + i) * aside_row + 2 * s.lane, count,
                                    out + channel * c.out_plane + slice * c.out_slice + (y + i) * c.out_row + x);
            }
        }
    }

    const Convolution<T>& c;
    const Convolution<T> windows;
    const Sample* const weights;
    const int16_t in_zero_point;
    Areas memory;
    const Staging<T, Sample> staging;
    const ptrdiff_t samples_step, products_step;      // from position to position
    int32_t* const channel_taps;
    Sample* const samples;                            // of a batch, transformed: by position, channel and tile
    Product* const products;                          // likewise
    // Holds for the batch at hand, and is written for halves alone.
    Orders lane_orders[vectors];
    bool ends_plane = false;                          // some tile of the batch is in no set of eight
};
}
