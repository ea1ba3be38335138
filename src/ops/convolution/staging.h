// The copy of a convolution's input that tiles read: a region at a time, with its border, and with rows and columns
// sorted by their phase of the stride, so that neighbouring outputs always read neighbouring samples.
//
//     Areas memory(scratch);                                   // Staging<T, Sample>::bytes(c) of it
//     const Staging<T, Sample> staging(c, memory);
//     staging.each_region([&](int y0, int x0) {
//         staging.stage(y0, x0);                               // output (y0 + y, x0 + x) now finds sample k of its
//     });                                                      // window taps[k] bytes from copy + y · region.row + x
//
// Bytes are staged widened to 16 bits, or four channels to a word.
#pragma once
#include "ops/convolution/convolve.h"
#include "ops/frame/view.h"

namespace ops {
// Hands out scratch, each area from the start of a cache line.
class Areas {
public:
    explicit Areas(void* memory) : next(reinterpret_cast<uintptr_t>(memory)) {}

    template <class T> static size_t bytes(ptrdiff_t count) { return size_t(times(count, sizeof(T))) + line; }
    template <class T> T* take(ptrdiff_t count) {
        const uintptr_t start = (next + line - 1) / line * line;
        next = start + size_t(count) * sizeof(T);
        return reinterpret_cast<T*>(start);
    }

private:
    static constexpr size_t line = 64;
    uintptr_t next;
};

// Visits the starts of the pieces that cover a row. The last piece is moved back to end with the row: what it works out
// twice is the same both times, and nothing is written beyond the row's end.
template <class Visit> [[gnu::always_inline]] inline void each_piece(int width, int piece, Visit&& visit) {
    for (int x = 0; x < width; x += piece) visit(std::max(0, std::min(x, width - piece)));
}

// Sample s of phase p is input sample `first output's lowest + s · stride + p`. The copy begins a whole number of
// strides from the input's own beginning, so that rows split into phases without a rest there.
//
// Where taps or outputs lie far apart, nearly all of that copy would be for nothing. Then each tap has a phase of its
// own, with one sample for each output: whatever the strides, dilations and pads, the work goes by outputs and taps.
struct StagedAxis {
    explicit StagedAxis(const Axis& axis);

    int phase(int tap) const { return by_taps ? tap : (tap * axis.spacing - lowest) % axis.stride; }
    int shift(int tap) const { return by_taps ? 0 : (tap * axis.spacing - lowest) / axis.stride; }
    int start(int output, int phase = 0) const {
        return axis.origin + output * axis.stride + lowest + phase * (by_taps ? axis.spacing : 1);
    }
    int64_t samples(int outputs) const { return int64_t{outputs} + reach; }       // of each phase
    bool leaves_input() const;

    static constexpr int most_for_tap = 16;           // samples that are staged for one output
    bool is_wasteful(int outputs) const;
    void sort_by_taps();

    Axis axis;
    int lowest, phases = 1, reach = 0;
    bool by_taps = false;
};

// The outputs that are worked out from one copy. It should stay in the second-level cache.
struct Region {
    int rows, columns;
    ptrdiff_t row, phase, plane;      // of the copy: samples from row to row, to the next phase, to the next channel

    // From the first output's place to the last one's end.
    ptrdiff_t span() const { return (rows - 1) * row + columns; }
};

constexpr int most_lanes = 8;         // outputs in a vector; the last one may read past the last row

template <class T, class Sample> class Staging {
public:
    static constexpr int channels_in_sample = std::is_same_v<Sample, uint32_t> ? 4 : 1;

    // A depthwise convolution stages one channel at a time.
    static int planes(const Convolution<T>& c) {
        return int(aligned(c.planes_seen(), channels_in_sample) / channels_in_sample);
    }
    static ptrdiff_t tap_count(const Convolution<T>& c) { return times(planes(c), times(c.rows.taps, c.columns.taps)); }
    // Both hold also for fewer outputs and other pads.
    static ptrdiff_t largest_plane(const Convolution<T>& c);
    static size_t bytes(const Convolution<T>& c);

    Staging(const Convolution<T>& c, Areas& memory);

    template <class Visit> void each_region(Visit&& visit) const {
        each_piece(c.columns.out, region.columns, [&](int x0) {
            fill_side_borders();
            each_piece(c.rows.out, region.rows, [&](int y0) { visit(y0, x0); });
        });
    }
    // What the outputs of slice z from (y0, x0) on read, from a channel on.
    void stage(int y0, int x0, int z = 0, int first_channel = 0) const;

private:
    void fill_taps();
    void fill_side_borders() const;

    const Convolution<T>& c;
    StagedAxis down, across;

public:
    const Region region;
    const int count;                  // of taps
    int32_t* const taps;
    Sample* const copy;

private:
    T* const sorted;                  // the copy itself, or the bytes that are to become one plane of it
};

// Walks a region in vectors of outputs. Rows follow one another in the copy, so a vector may cover the end of one and
// the beginning of the next; what lies between them is worked out and dropped.
//
//     for (JoinedRows batch(region, lanes, vectors); batch.next();) ...
class JoinedRows {
public:
    static constexpr int most_vectors = 5;
    // Outputs of one row, and the first of their lanes, counted through the batch.
    struct Segment {
        int y, x, count, lane;
    };

    JoinedRows(const Region& region, int lanes, int vectors) : region(region), lanes(lanes), vectors(vectors) {}
    bool next();
    std::span<const Segment> segments() const { return {all_segments, segment_count}; }

    int count = 0;                            // of vectors, and
    ptrdiff_t places[most_vectors];           // where in the copy they begin

private:
    void add(const Segment& segment);

    const Region& region;
    const int lanes, vectors;
    int y = 0, x = 0;
    Segment all_segments[most_vectors * most_lanes];
    size_t segment_count = 0;
};
}
