#include "ops/convolution/convolve.h"

#include <algorithm>
#include <array>
#include <utility>

#include "ops/frame/border.h"
#include "ops/frame/vector.h"

namespace ops {
namespace {
// Four output channels by 24 columns fill the registers of x86 and of Arm alike. A depthwise convolution has only one
// channel to share a sample with, so it takes more columns.
constexpr int block = 4;
template <class T> constexpr int vectors = 96 / int(sizeof(T)) / lanes<T>;
template <class T> constexpr int row_vectors = 320 / int(sizeof(T)) / lanes<T>;

// How an axis looks after staging. Sample s of phase p is input sample `first output's lowest + s · stride + p`. It begins
// a whole number of strides from the input's own beginning, so that rows split into phases without a rest there.
struct Staged {
    explicit Staged(const Axis& a) : lowest(std::min(0, (a.taps - 1) * a.spacing)), stride(a.stride) {
        lowest -= ((a.origin + lowest) % stride + stride) % stride;
        for (int j = 0; j < a.taps; ++j) {
            phases = std::max(phases, phase(a, j) + 1);
            reach = std::max(reach, shift(a, j));
        }
    }
    int phase(const Axis& a, int tap) const { return (tap * a.spacing - lowest) % stride; }
    int shift(const Axis& a, int tap) const { return (tap * a.spacing - lowest) / stride; }
    int64_t samples(int outputs) const { return int64_t{outputs} + reach; }       // of each phase
    bool leaves_input(const Axis& a) const {
        const int begin = a.origin + lowest;
        return begin < 0 || begin + (samples(a.out) - 1) * stride + phases > a.in;
    }

    int lowest, stride, phases = 1, reach = 0;
};

// The outputs that are worked out from one staged copy. It should stay in the second-level cache.
struct Region {
    int rows, columns, channels;
    ptrdiff_t row, phase_row, plane;       // of the copy: samples from row to row, to the next phase, to the next channel
    size_t samples, taps;
};
constexpr size_t region_budget = 256 << 10;   // bytes
constexpr int narrowest_region = 96;          // outputs; a region of one row and this width isn't halved again

template <class T> Region plan(const Convolution<T>& c, const Staged& down, const Staged& across) {
    Region r = {c.rows.out, c.columns.out, c.depthwise ? 1 : c.in_channels, 0, 0, 0, 0, 0};
    const auto bytes = [&] {
        return sizeof(T) * size_t(r.channels) * size_t(down.phases * down.samples(r.rows)) *
               size_t(across.phases * across.samples(r.columns));
    };
    while (r.rows > 1 && bytes() > region_budget) r.rows = (r.rows + 1) / 2;
    while (r.columns > narrowest_region && bytes() > region_budget) r.columns = (r.columns + 1) / 2;
    r.row = across.phases * across.samples(r.columns);
    r.phase_row = r.row * down.samples(r.rows);
    r.plane = r.phase_row * down.phases;
    const int beyond = row_vectors<T> * lanes<T>;                    // the last tile may read past the last row
    r.samples = size_t(r.plane * r.channels + beyond);
    r.taps = size_t(r.channels) * size_t(c.rows.taps) * size_t(c.columns.taps);
    return r;
}

constexpr size_t align16(size_t n) { return (n + 15) / 16 * 16; }

// Copies what the outputs from (y0, x0) on read, of some channels. A constant border is in the copy already.
template <class T>
void stage(const Convolution<T>& c, const Staged& down, const Staged& across, const Region& r, int y0, int x0, const T* in,
           T* copy) {
    const int top = c.rows.origin + y0 * c.rows.stride + down.lowest,
              left = c.columns.origin + x0 * c.columns.stride + across.lowest;
    const int height = down.samples(r.rows), width = across.samples(r.columns);
    const BorderedRow<T> row(c.columns.in, left, c.columns.stride, across.phases, width, c.border);
    const int stride = c.rows.stride;
    for (int channel = 0; channel < r.channels; ++channel, in += c.in_plane, copy += r.plane)
        for (int p = 0; p < down.phases; ++p)
            for (int i = 0, rows; i < height; i += rows) {       // those inside the input all at once
                const int wanted = top + i * stride + p, y = border_index(c.border, wanted, c.rows.in);
                rows = wanted >= 0 && wanted < c.rows.in ? std::min(height - i, (c.rows.in - 1 - y) / stride + 1) : 1;
                if (y >= 0)
                    row.copy(in + ptrdiff_t{y} * c.columns.in, copy + p * r.phase_row + i * r.row, rows,
                             ptrdiff_t{stride} * c.columns.in, r.row);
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
[[gnu::always_inline]] inline void tile(const T* weights, ptrdiff_t weight_row, const int32_t* taps, int count,
                                        const T* bias, const Place& from, T* const* to, ptrdiff_t out_plane) {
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

template <class T, int count> struct Scattered {
    explicit Scattered(const T* const* places) { UNROLLED for (int v = 0; v < count; ++v) at[v] = places[v]; }
    const T* operator()(int v) const { return at[v]; }
    const T* at[count];
};
template <class T> struct Adjacent {
    const T* operator()(int v) const { return start + v * lanes<T>; }
    const T* start;
};

// Vectors of outputs side by side.
template <class T, int count> struct Places {
    explicit Places(T* to) { UNROLLED for (int v = 0; v < count; ++v) at[v] = to + v * lanes<T>; }
    T* at[count];
};

// One region of outputs, and the samples for them.
template <class T> struct Job {
    const Convolution<T>& c;
    const Region& region;
    const int32_t* taps;
    int count;                         // of taps
    const T* copy;
    T* out;                            // the region's first output

    const T* weights(int channel) const { return c.weights + ptrdiff_t{channel} * count; }
    const T* bias(int channel) const { return c.bias ? c.bias + channel : nullptr; }
};

// Visits the starts of the pieces that cover a row. The last piece is moved back to end with the row: what it works out
// twice is the same both times, and nothing is written beyond the row's end.
template <class Visit> void each_piece(int width, int piece, Visit&& visit) {
    for (int x = 0; x < width; x += piece) visit(std::max(0, std::min(x, width - piece)));
}

// Row by row: vectors of outputs, from any rows, gathered until they fill a tile.
template <class T> struct Batch {
    const T* from[vectors<T>];
    T* to[vectors<T>];
    int count = 0;
};

template <class T> struct RunBatch {
    template <int channels, int count> static void run(const Job<T>& job, int channel, const Batch<T>& batch) {
        tile<T, channels, count>(job.weights(channel), job.count, job.taps, job.count, job.bias(channel),
                                 Scattered<T, count>(batch.from), batch.to, job.c.out_plane);
    }
};

// Joined: short rows follow one another in the copy, so a vector may cover the end of one and the beginning of the next.
// What lies between them is worked out and dropped. Outputs that aren't side by side go this way too.
template <class T> struct RunJoined {
    template <int channels, int count> static void run(const Job<T>& job, int channel, int place) {
        constexpr int size = count * lanes<T>;
        T result[channels][size];
        tile<T, channels, count>(job.weights(channel), job.count, job.taps, job.count, job.bias(channel),
                                 Adjacent<T>{job.copy + place}, Places<T, count>(result[0]).at, size);

        const int row = int(job.region.row);
        for (int i = 0, y = place / row, x = place % row; i < size && y < job.region.rows; i += row - x, x = 0, ++y) {
            const int used = std::min(size - i, job.region.columns - x);
            for (int c = 0; c < channels; ++c) {
                T* const out = job.out + (channel + c) * job.c.out_plane + y * job.c.out_row +
                               ptrdiff_t{x} * job.c.out_step;
                for (int j = 0; j < used; ++j) out[ptrdiff_t{j} * job.c.out_step] = result[c][i + j];
            }
        }
    }
};

// Calls Run::run<channels, count>, both known only now.
template <class Run, class T, class... Arguments>
void with_tile(int channels, int count, const Job<T>& job, int channel, const Arguments&... arguments) {
    using Function = void (*)(const Job<T>&, int, const Arguments&...);
    static constexpr auto functions = []<int... i>(std::integer_sequence<int, i...>) {
        return std::array<Function, sizeof...(i)>{[](const Job<T>& j, int c, const Arguments&... a) {
            Run::template run<i / vectors<T> + 1, i % vectors<T> + 1>(j, c, a...);
        }...};
    }(std::make_integer_sequence<int, block * vectors<T>>());
    functions[size_t((channels - 1) * vectors<T> + count - 1)](job, channel, arguments...);
}

template <class Run, class T, class Place> void each_channel(const Job<T>& job, int count, Place&& place) {
    for (int channel = 0; channel < job.c.out_channels; channel += block)
        with_tile<Run>(std::min(block, job.c.out_channels - channel), count, job, channel, place(channel));
}

int joined_samples(const Region& r) { return int((r.rows - 1) * r.row) + r.columns; }

// Dropping samples and moving the others costs about as much as 20 taps.
template <class T> bool joins_rows(const Convolution<T>& c, const Region& r) {
    if (c.out_step != 1 || c.columns.out < lanes<T>) return true;
    if (c.depthwise) return r.columns < 4 * lanes<T>;
    const int64_t row_by_row = int64_t{r.rows} * ((r.columns + lanes<T> - 1) / lanes<T>),
                  joined = (joined_samples(r) + lanes<T> - 1) / lanes<T>;
    return row_by_row * int64_t(r.taps) > joined * int64_t(r.taps + 20);
}

template <class T> void run_region(const Job<T>& job, bool joined) {
    const Region& r = job.region;
    if (joined) {
        const int samples = joined_samples(r);
        for (int place = 0; place < samples; place += vectors<T> * lanes<T>)
            each_channel<RunJoined<T>>(job, std::min(vectors<T>, (samples - place + lanes<T> - 1) / lanes<T>),
                                       [&](int) { return place; });
        return;
    }
    Batch<T> batch;
    const auto flush = [&] {
        each_channel<RunBatch<T>>(job, batch.count, [&](int channel) {
            Batch<T> at = batch;
            for (int v = 0; v < at.count; ++v) at.to[v] += channel * job.c.out_plane;
            return at;
        });
        batch.count = 0;
    };
    for (int y = 0; y < r.rows; ++y)
        each_piece(r.columns, lanes<T>, [&](int x) {
            batch.from[batch.count] = job.copy + y * r.row + x;
            batch.to[batch.count] = job.out + y * job.c.out_row + x;
            if (++batch.count == vectors<T>) flush();
        });
    if (batch.count) flush();
}

// Depthwise, one channel, whose samples have just been staged: row by row, or two rows at once.
//
// The lower of two rows sees what the upper one sees from a later row of its window on: `lag` taps later.
template <class T, int count> struct RunRows {
    static void run(const Job<T>& job, int channel, int) {
        const T *const weights = job.weights(channel), *const bias = job.bias(channel);
        each_piece(job.region.columns, count * lanes<T>, [&](int x) {
            const T* from = job.copy + x;
            T* to = job.out + channel * job.c.out_plane + x;
            for (int y = 0; y < job.region.rows; ++y, from += job.region.row, to += job.c.out_row)
                tile<T, 1, count>(weights, 0, job.taps, job.count, bias, Adjacent<T>{from}, Places<T, count>(to).at, 0);
        });
    }
};

template <class T, int count> struct RunPairs {
    static void run(const Job<T>& job, int channel, int lag) {
        const T* const weights = job.weights(channel);
        const int32_t* const taps = job.taps;
        const int all = job.count;
        const Vector<T> start = splat(job.c.bias ? job.c.bias[channel] : T(0));
        const auto add = [&](Vector<T>(&sum)[count], const T* from, int first, int end) {
            for (int k = first; k < end; ++k) {
                const Vector<T> weight = splat(weights[k]);
                UNROLLED
                for (int v = 0; v < count; ++v) sum[v] = fused_add(weight, load(from + taps[k] + v * lanes<T>), sum[v]);
            }
        };
        each_piece(job.region.columns, count * lanes<T>, [&](int x) {
            each_piece(job.region.rows, 2, [&](int y) {
                const T* const from = job.copy + y * job.region.row + x;
                Vector<T> upper[count], lower[count];
                UNROLLED for (int v = 0; v < count; ++v) upper[v] = lower[v] = start;
                add(upper, from, 0, lag);
                for (int k = lag; k < all; ++k) {
                    const Vector<T> weight = splat(weights[k]), earlier = splat(weights[k - lag]);
                    UNROLLED for (int v = 0; v < count; ++v) {
                        Vector<T> sample = load(from + taps[k] + v * lanes<T>);
                        keep(sample);
                        upper[v] = fused_add(weight, sample, upper[v]);
                        lower[v] = fused_add(earlier, sample, lower[v]);
                    }
                }
                add(lower, from + job.region.row, all - lag, all);
                T* const to = job.out + channel * job.c.out_plane + y * job.c.out_row + x;
                UNROLLED for (int v = 0; v < count; ++v) {
                    store(upper[v], to + v * lanes<T>);
                    store(lower[v], to + job.c.out_row + v * lanes<T>);
                }
            });
        });
    }
};

// As few pieces as cover a row, without much in common between them.
template <template <class, int> class Run, class T, int most> void run_rows(const Job<T>& job, int channel, int lag) {
    static constexpr auto functions = []<int... i>(std::integer_sequence<int, i...>) {
        return std::array{Run<T, i + 1>::run...};
    }(std::make_integer_sequence<int, most>());
    int count, pieces = 0;
    do {
        ++pieces;
        count = (job.region.columns + pieces * lanes<T> - 1) / (pieces * lanes<T>);
    } while (count > most || count * lanes<T> > job.region.columns);
    functions[size_t(count - 1)](job, channel, lag);
}

template <class T> void run_depthwise(const Job<T>& job, int channel, bool joined) {
    if (joined) {
        for (int place = 0; place < joined_samples(job.region); place += row_vectors<T> * lanes<T>)
            RunJoined<T>::template run<1, row_vectors<T>>(job, channel, place);
        return;
    }
    const Axis& rows = job.c.rows;
    const int later = rows.stride % rows.spacing == 0 ? rows.stride / rows.spacing : rows.taps;   // in rows of the window
    if (later < rows.taps && job.region.rows > 1)
        run_rows<RunPairs, T, row_vectors<T> / 2>(job, channel, later * job.c.columns.taps);
    else run_rows<RunRows, T, row_vectors<T>>(job, channel, 0);
}
}

// Regions are halved until they fit, so a smaller input may get a larger one; and pads decide on the phases. This is
// the most that either can come to.
template <class T> size_t staging_bytes(const Convolution<T>& c) {
    const auto samples = [](const Axis& a, int outputs) {
        const size_t stride = size_t(a.stride), reach = size_t(std::max(a.taps - 1, 0)) * size_t(std::abs(a.spacing));
        return stride * (size_t(outputs) + (reach + stride - 1) / stride);
    };
    const size_t channels = c.depthwise ? 1 : size_t(c.in_channels);
    const auto bytes = [&](int rows, int columns) {
        return sizeof(T) * channels * samples(c.rows, rows) * samples(c.columns, columns);
    };
    const size_t smallest = bytes(1, std::min(c.columns.out, narrowest_region));
    const size_t copy = std::min(bytes(c.rows.out, c.columns.out), std::max(region_budget, smallest));
    return align16(channels * size_t(c.rows.taps) * size_t(c.columns.taps) * sizeof(int32_t)) +
           align16(copy + row_vectors<T> * sizeof(Vector<T>));
}

template <class T> void convolve(const Convolution<T>& c, void* staging) {
    if (c.rows.out < 1 || c.columns.out < 1) return;
    const Staged down(c.rows), across(c.columns);
    const Region r = plan(c, down, across);
    int32_t* const taps = static_cast<int32_t*>(staging);
    T* const copy = reinterpret_cast<T*>(static_cast<std::byte*>(staging) + align16(r.taps * sizeof(int32_t)));
    fill_taps(c, down, across, r, taps);
    const bool joined = joins_rows(c, r);
    const bool has_border =
        c.border == BorderMode::constant && (down.leaves_input(c.rows) || across.leaves_input(c.columns));
    each_piece(c.rows.out, r.rows, [&](int y0) {
        each_piece(c.columns.out, r.columns, [&](int x0) {
            const Job<T> job = {c, r, taps, int(r.taps), copy, c.out + y0 * c.out_row + ptrdiff_t{x0} * c.out_step};
            if (has_border) std::fill_n(copy, r.samples, c.border_value);
            if (!c.depthwise) {
                stage(c, down, across, r, y0, x0, c.in, copy);
                run_region(job, joined);
                return;
            }
            for (int channel = 0; channel < c.out_channels; ++channel) {
                stage(c, down, across, r, y0, x0, c.in + channel * c.in_plane, copy);
                run_depthwise(job, channel, joined);
            }
        });
    });
}

template size_t staging_bytes(const Convolution<float>&);
template void convolve(const Convolution<float>&, void*);
}
