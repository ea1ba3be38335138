#include "ops/convolution/convolve.h"

#include <algorithm>
#include <array>
#include <utility>

#include "ops/frame/border.h"
#include "ops/frame/vector.h"

namespace {
// How an axis looks after staging. Sample s of phase p is input sample `first output's lowest + s · stride + p`.
struct Staged {
    explicit Staged(const Axis& a) : lowest(std::min(0, (a.taps - 1) * a.spacing)), stride(a.stride) {
        for (int j = 0; j < a.taps; ++j) {
            phases = std::max(phases, phase(a, j) + 1);
            reach = std::max(reach, shift(a, j));
        }
    }
    int phase(const Axis& a, int tap) const { return (tap * a.spacing - lowest) % stride; }
    int shift(const Axis& a, int tap) const { return (tap * a.spacing - lowest) / stride; }
    int samples(int outputs) const { return outputs + reach; }       // of each phase

    int lowest, stride, phases = 1, reach = 0;
};

// The outputs that are worked out from one staged copy. It should stay in the second-level cache.
struct Region {
    int rows, columns, channels;
    ptrdiff_t row, phase_row, plane;       // of the copy: samples from row to row, to the next phase, to the next channel
    size_t samples, taps;
};
constexpr size_t region_budget = 256 << 10;   // bytes

template <class T> Region plan(const Convolution<T>& c, const Staged& down, const Staged& across) {
    Region r = {c.rows.out, c.columns.out, c.depthwise ? 1 : c.in_channels, 0, 0, 0, 0, 0};
    const auto bytes = [&] {
        return sizeof(T) * size_t(r.channels) * size_t(down.phases * down.samples(r.rows)) * size_t(across.phases * across.samples(r.columns));
    };
    while (r.rows > 1 && bytes() > region_budget) r.rows = (r.rows + 1) / 2;
    while (r.columns > 96 && bytes() > region_budget) r.columns = (r.columns + 1) / 2;
    r.row = across.phases * across.samples(r.columns);
    r.phase_row = r.row * down.samples(r.rows);
    r.plane = r.phase_row * down.phases;
    r.samples = size_t(r.plane * r.channels) + size_t(lanes<T>);      // the last vector may read past the last row
    r.taps = size_t(r.channels) * size_t(c.rows.taps) * size_t(c.columns.taps);
    return r;
}

constexpr size_t align16(size_t n) { return (n + 15) / 16 * 16; }

// Copies what the outputs from (y0, x0) on read, of some channels.
template <class T>
void stage(const Convolution<T>& c, const Staged& down, const Staged& across, const Region& r, int y0, int x0, const T* in, T* copy) {
    const int top = c.rows.origin + y0 * c.rows.stride + down.lowest, left = c.columns.origin + x0 * c.columns.stride + across.lowest;
    const int height = down.samples(r.rows), width = across.samples(r.columns);
    for (int q = 0; q < across.phases; ++q) {
        const BorderedRow<T> row(c.columns.in, left + q, c.columns.stride, width, c.border, c.border_value);
        T* to = copy + q * width;
        for (int channel = 0; channel < r.channels; ++channel)
            for (int p = 0; p < down.phases; ++p)
                for (int i = 0; i < height; ++i, to += r.row) {
                    const int y = border_index(c.border, top + i * c.rows.stride + p, c.rows.in);
                    if (y < 0) std::fill_n(to, width, c.border_value);
                    else row.copy(in + channel * c.in_plane + ptrdiff_t{y} * c.columns.in, to);
                }
    }
}

// Where each sample of the window lies, from the place of the output on.
template <class T>
void fill_taps(const Convolution<T>& c, const Staged& down, const Staged& across, const Region& r, int32_t* taps) {
    const int width = across.samples(r.columns);
    for (int channel = 0; channel < r.channels; ++channel)
        for (int j = 0; j < c.rows.taps; ++j)
            for (int i = 0; i < c.columns.taps; ++i)
                *taps++ = int32_t(channel * r.plane + down.phase(c.rows, j) * r.phase_row + down.shift(c.rows, j) * r.row +
                                  across.phase(c.columns, i) * width + across.shift(c.columns, i));
}

// Sums `channels` rows of weights over `vectors` vectors of outputs: the one loop that counts. All sums stay in
// registers; the unrolled loops are what keeps them there.
#define UNROLLED _Pragma("GCC unroll 32")
template <class T, int channels, int vectors, class Place>
[[gnu::always_inline]] inline void tile(const T* weights, ptrdiff_t weight_row, const int32_t* taps, int count, const T* bias, const Place& from, T* const* to,
          ptrdiff_t out_plane) {
    Vector<T> sum[channels][vectors];
    UNROLLED for (int c = 0; c < channels; ++c) {
        const Vector<T> start = splat(bias ? bias[c] : T(0));
        UNROLLED for (int v = 0; v < vectors; ++v) sum[c][v] = start;
    }
    for (int k = 0; k < count; ++k) {
        const ptrdiff_t tap = taps[k];
        Vector<T> sample[vectors];
        UNROLLED for (int v = 0; v < vectors; ++v) sample[v] = load(from(v) + tap);
        UNROLLED for (int c = 0; c < channels; ++c) {
            const Vector<T> weight = splat(weights[c * weight_row + k]);
            UNROLLED for (int v = 0; v < vectors; ++v) sum[c][v] = fused_add(weight, sample[v], sum[c][v]);
        }
    }
    UNROLLED for (int c = 0; c < channels; ++c)
        UNROLLED for (int v = 0; v < vectors; ++v) store(sum[c][v], to[v] + c * out_plane);
}

// Four output channels by 24 columns fill the registers of x86 and of Arm alike. A depthwise convolution has only one
// channel to share a sample with, so it takes more columns, from a single row.
constexpr int block = 4;
template <class T> constexpr int vectors = 96 / int(sizeof(T)) / lanes<T>;
template <class T> constexpr int row_vectors = 320 / int(sizeof(T)) / lanes<T>;

template <class T, int count> struct Scattered {
    explicit Scattered(const T* const* places) { UNROLLED for (int v = 0; v < count; ++v) at[v] = places[v]; }
    const T* operator()(int v) const { return at[v]; }
    const T* at[count];
};
template <class T> struct Adjacent {
    const T* operator()(int v) const { return start + v * lanes<T>; }
    const T* start;
};

// Places of outputs, gathered until they fill a tile.
template <class T> struct Batch {
    const T* from[vectors<T>];
    T* to[vectors<T>];
    int count = 0;
};

template <class T> struct Job {
    const Convolution<T>& c;
    const int32_t* taps;
    int count;
    // Outputs that don't lie side by side, or are fewer than a vector has lanes, take a way around.
    bool direct;
};

// Runs `body` on whole vectors, and brings their lanes to where the outputs lie.
template <class T, int channels, int count, class Body> void by_way_of_a_copy(const Convolution<T>& c, T* const* to, Body&& body) {
    T copy[channels][count][lanes<T>];
    T* places[count];
    for (int v = 0; v < count; ++v) places[v] = copy[0][v];
    body(places, ptrdiff_t{count * lanes<T>});
    const int used = std::min(lanes<T>, c.columns.out);
    for (int i = 0; i < channels; ++i)
        for (int v = 0; v < count; ++v)
            for (int x = 0; x < used; ++x) to[v][i * c.out_plane + ptrdiff_t{x} * c.out_step] = copy[i][v][x];
}

template <class T, int channels, int count> void run_tile(const Job<T>& job, const Batch<T>& batch, int channel) {
    const auto run = [&](T* const* to, ptrdiff_t out_plane) {
        tile<T, channels, count>(job.c.weights + ptrdiff_t{channel} * job.count, job.count, job.taps, job.count,
                                 job.c.bias ? job.c.bias + channel : nullptr, Scattered<T, count>(batch.from), to, out_plane);
    };
    if (job.direct) run(batch.to, job.c.out_plane);
    else by_way_of_a_copy<T, channels, count>(job.c, batch.to, run);
}

template <class T> using TileFunction = void (*)(const Job<T>&, const Batch<T>&, int channel);
template <class T, int channels, int... v> constexpr auto tiles_of(std::integer_sequence<int, v...>) {
    return std::array<TileFunction<T>, sizeof...(v)>{run_tile<T, channels, v + 1>...};
}
template <class T, int... c> constexpr auto all_tiles(std::integer_sequence<int, c...>) {
    return std::array{tiles_of<T, c + 1>(std::make_integer_sequence<int, vectors<T>>())...};
}

template <class T> void flush(const Job<T>& job, const Batch<T>& batch) {
    static constexpr auto tiles = all_tiles<T>(std::make_integer_sequence<int, block>());
    Batch<T> at = batch;
    for (int channel = 0; channel < job.c.out_channels; channel += block) {
        const int channels = std::min(block, job.c.out_channels - channel);
        tiles[size_t(channels - 1)][size_t(batch.count - 1)](job, at, channel);
        for (int v = 0; v < batch.count; ++v) at.to[v] += block * job.c.out_plane;
    }
}

template <class T, int count> void run_rows(const Job<T>& job, int channel, const T* from, ptrdiff_t row, T* to, int rows) {
    const T* const weights = job.c.weights + ptrdiff_t{channel} * job.count;
    const T* const bias = job.c.bias ? job.c.bias + channel : nullptr;
    for (; rows > 0; --rows, from += row, to += job.c.out_row) {
        T* places[count];
        for (int v = 0; v < count; ++v) places[v] = to + v * lanes<T> * job.c.out_step;
        const auto run = [&](T* const* at, ptrdiff_t) { tile<T, 1, count>(weights, 0, job.taps, job.count, bias, Adjacent<T>{from}, at, 0); };
        if (job.direct) run(places, 0);
        else by_way_of_a_copy<T, 1, count>(job.c, places, run);
    }
}
template <class T, int... v> constexpr auto row_tiles(std::integer_sequence<int, v...>) {
    return std::array<void (*)(const Job<T>&, int, const T*, ptrdiff_t, T*, int), sizeof...(v)>{run_rows<T, v + 1>...};
}

// Visits the starts of the pieces that cover a row. The last piece is moved back to end with the row: what it works out
// twice is the same both times, and nothing is written beyond the row's end.
template <class Visit> void each_piece(int width, int piece, Visit&& visit) {
    for (int x = 0; x < width; x += piece) visit(std::max(0, std::min(x, width - piece)));
}
}

template <class T> size_t staging_bytes(const Convolution<T>& c) {
    const Region r = plan(c, Staged(c.rows), Staged(c.columns));
    return align16(r.taps * sizeof(int32_t)) + align16(r.samples * sizeof(T));
}

template <class T> void convolve(const Convolution<T>& c, void* staging) {
    if (c.rows.out < 1 || c.columns.out < 1) return;
    const Staged down(c.rows), across(c.columns);
    const Region r = plan(c, down, across);
    int32_t* const taps = static_cast<int32_t*>(staging);
    T* const copy = reinterpret_cast<T*>(static_cast<std::byte*>(staging) + align16(r.taps * sizeof(int32_t)));
    fill_taps(c, down, across, r, taps);
    const Job<T> job = {c, taps, int(r.taps), c.out_step == 1 && c.columns.out >= lanes<T>};

    const auto place = [&](int channel, int y, int x) { return c.out + channel * c.out_plane + y * c.out_row + ptrdiff_t{x} * c.out_step; };
    each_piece(c.rows.out, r.rows, [&](int y0) {
        each_piece(c.columns.out, r.columns, [&](int x0) {
            if (!c.depthwise) {
                stage(c, down, across, r, y0, x0, c.in, copy);
                Batch<T> batch;
                for (int y = 0; y < r.rows; ++y)
                    each_piece(r.columns, lanes<T>, [&](int x) {
                        batch.from[batch.count] = copy + y * r.row + x;
                        batch.to[batch.count] = place(0, y0 + y, x0 + x);
                        if (++batch.count < vectors<T>) return;
                        flush(job, batch);
                        batch.count = 0;
                    });
                if (batch.count) flush(job, batch);
                return;
            }
            static constexpr auto tiles = row_tiles<T>(std::make_integer_sequence<int, row_vectors<T>>());
            const int count = std::clamp(r.columns / lanes<T>, 1, row_vectors<T>);
            for (int channel = 0; channel < c.out_channels; ++channel) {
                stage(c, down, across, r, y0, x0, c.in + channel * c.in_plane, copy);
                each_piece(r.columns, count * lanes<T>, [&](int x) {
                    tiles[size_t(count - 1)](job, channel, copy + x, r.row, place(channel, y0, x0 + x), r.rows);
                });
            }
        });
    });
}

template size_t staging_bytes(const Convolution<float>&);
template void convolve(const Convolution<float>&, void*);
