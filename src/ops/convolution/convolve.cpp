/*
 * Works out a convolution region by region: Staging copies the input that a region of outputs
 * needs, tiles sum vectors of outputs from that copy, and the results go to their places directly
 * or by way of a side buffer. convolve picks the tiles for the sample type, turns a pointwise
 * window into one long row, and leaves the rest to a Driver that lives for one call. Scratch
 * memory comes out of the caller's block through Areas, so whatever convolve takes from it,
 * staging_bytes must have counted.
 */
#include "ops/convolution/convolve.h"

#include "ops/convolution/sorted_weights.h"
#include "ops/convolution/tiles.h"
#include "platform/processor.h"

namespace ops {
namespace {
// Types other than float get empty tiles, which can't be called, so their end_columns has to stay
// 0.
template <class T, class Sample> Tiles<T, Sample> end_tiles(const Convolution<T>& c) {
    if constexpr (std::is_same_v<T, float>)
        if (c.end_columns) return float_tiles(c.end_order);
    return {};
}

// Takes a convolution through its regions, with the tiles of one type.
template <class T, class Sample> class Driver {
public:
    // The size is counted from the largest plane a region may have, while the constructor takes
    // results for the actual one.
    static size_t bytes(const Convolution<T>& c) {
        return Staging<T, Sample>::bytes(c) + Areas::bytes<T>(results_count(c, Staging<T, Sample>::largest_plane(c)));
    }

    // Empty blocks mean that the weights lie plainly, one output channel after another.
    Driver(const Convolution<T>& c, const Tiles<T, Sample>& tiles, const Sample* weights, const WeightBlocks& packed,
           Areas& memory)
        : c(c), tiles(tiles), ends(end_tiles<T, Sample>(c)), staging(c, memory), r(staging.region),
          blocks(packed.empty() ? WeightBlocks::plain(c.out_channels, staging.count) : packed),
          job{c, weights, blocks, staging.taps, staging.count}, results(memory.take<T>(results_count(c, r.plane))) {}

    void run() const {
        const bool joined = joins_rows();
        staging.each_region([&](int y0, int x0) {
            for (int z = 0; z < c.slices.out; ++z) run_region(y0, x0, z, joined);
        });
    }

private:
    void run_region(int y0, int x0, int z, bool joined) const {
        T* const out = c.out + z * c.out_slice + y0 * c.out_row + x0;
        // A dense layer stages its input once and sums all output channels from it. A depthwise
        // one stages anew for every channel, since each reads a plane of its own.
        if (!c.depthwise) {
            staging.stage(y0, x0, z);
            return joined ? run_joined(out) : run_row_by_row(out);
        }
        for (int channel = 0; channel < c.out_channels; ++channel) {
            staging.stage(y0, x0, z, channel);
            run_depthwise(channel, out + channel * c.out_plane, joined);
            // The last argument is the first end column, counted from the region's start: of 100
            // columns with 2 end columns, a region from 64 on begins at 34. This must follow
            // run_depthwise, whose outputs it replaces.
            if (c.end_columns) end_rows(channel, out + channel * c.out_plane, c.columns.out - c.end_columns - x0);
        }
    }

    // Joined rows are worked out aside: a batch of all channels, or all of one channel.
    static ptrdiff_t results_count(const Convolution<T>& c, ptrdiff_t plane) {
        // The extra lanes take what the last vector writes past the plane.
        return c.depthwise ? plane + most_lanes : times(c.out_channels, batch_bytes / sizeof(T));
    }

    int64_t vectors_for(int64_t outputs) const { return (outputs + tiles.lanes - 1) / tiles.lanes; }

    // Rows narrower than a vector must be joined, because run_row_by_row writes whole vectors to
    // the output. Otherwise the cheaper way wins. With 8 lanes, 10 rows of 9 outputs take 20
    // vectors, or 14 if joined over a span of 108. At 144 taps, 20 · 144 = 2880 exceeds 14 · 164 =
    // 2296, so they are joined; at 9 taps, 180 is less than 406, so they aren't.
    bool joins_rows() const {
        constexpr int cost_of_moving = 20;            // outputs to their places, in taps
        constexpr int fewest_in_depthwise_row = 4;    // vectors
        if (r.columns < tiles.lanes) return true;
        if (c.depthwise) return r.columns < fewest_in_depthwise_row * tiles.lanes;
        return r.rows * vectors_for(r.columns) * job.count > vectors_for(r.span()) * (job.count + cost_of_moving);
    }

    void run_row_by_row(T* out) const {
        Batch<Sample, T> batch = {{}, {}, 0, c.out_plane};
        // A batch may hold pieces of several rows. It is summed as soon as it is full, and what
        // remains after the last row is summed at the end.
        for (int y = 0; y < r.rows; ++y)
            each_piece(r.columns, tiles.lanes, [&](int x) {
                batch.from[batch.count] = staging.copy + y * r.row + x;
                batch.to[batch.count] = out + y * c.out_row + x;
                if (++batch.count < tiles.vectors) return;
                tiles.regular(job, batch);
                batch.count = 0;
            });
        if (batch.count) tiles.regular(job, batch);
    }

    // The staged rows are read as one long row, and its segments are then copied to their places.
    // In results, channels lie a full batch apart: with 24 outputs to a batch, lane 5 of channel 2
    // is at 2 · 24 + 5 = 53.
    void run_joined(T* out) const {
        Batch<Sample, T> batch = {{}, {}, 0, tiles.vectors * tiles.lanes};
        for (JoinedRows joined(r, tiles.lanes, tiles.vectors); joined.next();) {
            for (batch.count = 0; batch.count < joined.count; ++batch.count) {
                batch.from[batch.count] = staging.copy + joined.places[batch.count];
                batch.to[batch.count] = results + batch.count * tiles.lanes;
            }
            tiles.regular(job, batch);
            for (const JoinedRows::Segment& s : joined.segments())
                for (int channel = 0; channel < c.out_channels; ++channel)
                    std::copy_n(results + channel * batch.out_plane + s.lane, s.count,
                                out + channel * c.out_plane + s.y * c.out_row + s.x);
        }
    }

    void run_depthwise(int channel, T* out, bool joined) const {
        if (joined) {
            const int lanes = tiles.lanes;
            // The whole span is passed as a stack of rows one vector wide. Outputs that fall
            // between the real rows are summed as well, and dropped by the copy below.
            tiles.depthwise(job, channel, {staging.copy, results, int(vectors_for(r.span())), lanes, lanes, lanes, 0});
            for (int y = 0; y < r.rows; ++y) std::copy_n(results + y * r.row, r.columns, out + y * c.out_row);
            return;
        }
        const Axis& down = c.rows;
        // Tap j of the next output row reads the same sample as tap j + lag of this one. A 3 × 3
        // window has a lag of 3 at stride 1 and 6 at stride 2. Stride 3 shares no samples, and
        // stride 1 with dilation 2 doesn't line up, so both give 0.
        const int later = down.stride % down.spacing == 0 ? down.stride / down.spacing : 0;   // in rows of the window
        const int lag = later > 0 && later < down.taps && c.slices.taps == 1 ? later * c.columns.taps : 0;
        tiles.depthwise(job, channel, {staging.copy, out, r.rows, r.columns, r.row, c.out_row, lag});
    }

    // Outputs from one column on get their own order: a vector of each row is worked out once more, aside.
    void end_rows(int channel, T* out, int first) const {
        constexpr int rows_at_once = 12;
        T aside[rows_at_once * most_lanes];
        first = std::max(first, 0);
        for (int top = 0; first < r.columns && top < r.rows; top += rows_at_once) {
            const int rows = std::min(rows_at_once, r.rows - top), lanes = ends.lanes;
            ends.depthwise(job, channel, {staging.copy + top * r.row + first, aside, rows, lanes, r.row, lanes, 0});
            for (int y = 0; y < rows; ++y)
                for (int x = 0; x < most_end_columns; ++x)        // of so few, a call would cost more
                    if (first + x < r.columns) out[(top + y) * c.out_row + first + x] = aside[y * lanes + x];
        }
    }

    // Members are initialised in this order, which the constructor needs: r refers into staging,
    // job uses blocks and staging, and results takes its memory after staging has. The convolution
    // is held by reference and must outlive the driver.
    const Convolution<T>& c;
    const Tiles<T, Sample> tiles, ends;
    const Staging<T, Sample> staging;
    const Region& r;
    const WeightBlocks blocks;
    const Job<T, Sample> job;
    T* const results;
};

// The limit is there because as_one_row keeps the length of the joined plane in an int.
template <class T> bool is_pointwise(const Convolution<T>& c) {
    const auto one_to_one = [](const Axis& a) { return a.taps == 1 && a.stride == 1 && !a.origin && a.in == a.out; };
    return one_to_one(c.rows) && one_to_one(c.columns) && c.rows.in * c.in_pitch() <= INT32_MAX;
}

// A window of one sample sees no rows: the plane is one long row, without an end every few vectors.
template <class T> Convolution<T> as_one_row(Convolution<T> c) {
    // The gaps between rows count too, but not one after the last: 4 rows of 10 with a pitch of 12
    // make 3 · 12 + 10 = 46.
    c.columns.in = c.columns.out = int((c.rows.in - 1) * c.in_pitch() + c.columns.in);
    c.rows.in = c.rows.out = 1;
    return c;
}

Tiles<uint8_t, uint32_t> fastest_word_tiles() {
#ifdef __aarch64__
    if (has_dot_product()) return word_tiles_with_dot_product();
#endif
    return word_tiles();
}

// Sorted once for all runs, or now.
template <class Sample> const Sample* sorted_weights(const Convolution<uint8_t>& c, Areas& memory) {
    if (const Sample* const sorted = c.sorted ? c.sorted->find<Sample>(c) : nullptr) return sorted;
    Sample* const weights = memory.take<Sample>(sorted_count<Sample>(c));
    sort_weights(c, weights);
    return weights;
}

template <class Sample>
void run_bytes(const Convolution<uint8_t>& c, const Tiles<uint8_t, Sample>& tiles, Areas& memory) {
    // The weights are taken from memory ahead of the driver's areas. Once sorted they need no
    // blocks, hence the empty ones.
    const Sample* const weights = sorted_weights<Sample>(c, memory);
    Driver(c, tiles, weights, {}, memory).run();
}

template <class Sample> size_t bytes_with_weights(const Convolution<uint8_t>& c) {
    // Room for the weights is counted even if the convolution brings sorted ones, as these may not
    // suit it.
    return Areas::bytes<Sample>(sorted_count<Sample>(c)) + Driver<uint8_t, Sample>::bytes(c);
}
}

template <class T> size_t staging_bytes(const Convolution<T>& whole) {
    // Unlike convolve, this doesn't look at out_row, so the size holds whether or not the rows end
    // up joined.
    const Convolution<T> c = is_pointwise(whole) ? as_one_row(whole) : whole;         // which takes no less
    if constexpr (is_byte<T>) return c.depthwise ? bytes_with_weights<int16_t>(c) : bytes_with_weights<uint32_t>(c);
    else return Driver<T, T>::bytes(c);
}

template <class T> void convolve(const Convolution<T>& whole, void* staging) {
    // Without outputs the staging memory isn't touched.
    if (whole.rows.out < 1 || whole.columns.out < 1) return;
    // Output gaps are written along with the rows, so a joined plane lands correctly only if both
    // pitches agree. With pitches of 12 and 10, the second row would start two places late.
    const Convolution<T> c = is_pointwise(whole) && whole.out_row == whole.in_pitch() ? as_one_row(whole) : whole;
    Areas memory(staging);
    if constexpr (is_byte<T>)
        c.depthwise ? run_bytes(c, short_tiles(), memory) : run_bytes(c, fastest_word_tiles(), memory);
    else if constexpr (std::is_same_v<T, Half>) Driver(c, half_tiles(c.order), c.weights, c.blocks, memory).run();
    else Driver(c, float_tiles(c.order), c.weights, c.blocks, memory).run();
}

template size_t staging_bytes(const Convolution<float>&);
template size_t staging_bytes(const Convolution<Half>&);
template size_t staging_bytes(const Convolution<uint8_t>&);
template void convolve(const Convolution<float>&, void*);
template void convolve(const Convolution<Half>&, void*);
template void convolve(const Convolution<uint8_t>&, void*);
}
