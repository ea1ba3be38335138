// Pooling on the CPU.
//
// Common windows run over a padded copy of one plane, without a test for borders; a window that has no routine of its
// own, or that is larger than its input, goes to the one that clips.
#include "ops/frame/map.h"
#include "ops/frame/scratch.h"
#include "ops/windows/largest.h"
#include "ops/windows/pooled_extent.h"
#include "ops/windows/pooling_layer.h"
#include "ops/windows/windows.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Pools planes of floats, halves or bytes into their largest samples or their means. tarn_pool_run
// picks the element type and pool_as the route: a routine from pool_windows if the last window
// ends inside the plane or its padded copy, pool_planes for one window over a whole, not too small
// plane, and pool_clipped for the rest. For floats and halves, a second output leads to
// pool_with_places instead. The effective pads are worked out once into a Pooling that the routes
// share. The room that scratch() reserves has to suffice for whichever route a run takes.
struct PoolState {
    Word tag;
    uint32_t scratch, scratch_size;
    uint32_t reserved[6];
};
#pragma pack(pop)
static_assert(sizeof(PoolState) == 36);

// Returned before any view is made, when the input has no data in host memory.
constexpr int no_data_to_pad = 100;           // a status

struct Pooling {
    PoolKind kind;
    PoolPads pads;
    PoolAxes axes;
    uint8_t pad_byte;

    // Negative pads don't count here; pool_as looks for those separately, as cuts.
    bool has_pads() const { return std::max({pads.left, pads.right, pads.top, pads.bottom}) > 0; }
    bool spans_plane() const { return axes.down.window == axes.down.size && axes.across.window == axes.across.size; }
    // Without pads the windows read the input itself, whose rows may go on beyond the last window.
    int padded_h() const { return axes.down.size + (has_pads() ? pads.top + pads.bottom : 0); }
    int padded_w() const { return axes.across.size + (has_pads() ? pads.left + pads.right : 0); }
};

// Both axes get the effective pads for the present shapes, not the stored ones, so the padded copy
// and the cells that a mean counts are based on the same numbers.
Pooling pooling_of(TarnNet* net, uint32_t offset) {
    const PoolingLayer& l = *at<PoolingLayer>(net, offset);
    const PoolPads p = tarn_pooling_effective_pads(net, offset);
    const Shape in = shape_of(input(net, offset));
    return {PoolKind(l.method), p,
            {{in.h, l.window_h, l.stride_h, p.top, p.border_top, p.border_bottom},
             {in.w, l.window_w, l.stride_w, p.left, p.border_left, p.border_right}},
            pad_byte(l)};
}

// Row y of a plane's outputs, of floats or bytes. The window is known to the compiler, so the loops become vector
// code. The pads of a mean hold 0.
template <class T, int height, int width, int stride>
void pool_row(const Pooling& p, int y, const T* __restrict in, ptrdiff_t in_row, T* __restrict out, int count) {
    in += y * stride * in_row;
    // The longest side in the table is 5, so an unroll of 8 covers both loops whole.
    const auto fold = [&](int x, auto result, auto with) {
        _Pragma("GCC unroll 8") for (int i = 0; i < height; ++i)
            _Pragma("GCC unroll 8") for (int j = 0; j < width; ++j)
                result = with(result, in[i * in_row + ptrdiff_t{x} * stride + j]);
        return result;
    };
    if (p.kind == PoolKind::max) {
        for (int x = 0; x < count; ++x)
            out[x] = fold(x, T(lowest_of<T>), [](T most, T v) { return v > most ? v : most; });
        return;
    }
    constexpr bool counts_all = height == 3 && stride == 1;   // pads count like any other cell here
    using Sum = std::conditional_t<is_byte<T>, int, float>;
    const PoolSpan rows = p.axes.down.span(y);
    PoolAxis across = p.axes.across;
    across.window = width, across.stride = stride;            // as they are, but now the compiler knows
    const int pad = p.pad_byte;
    for (int x = 0; x < count; ++x, in += stride, ++out) {    // as an index, x would get lanes of 64 bits from clang
        const PoolSpan columns = across.span(x);
        const int counted = counts_all ? height * width : rows.counted * columns.counted;
        const Sum sum = fold(0, Sum{0}, [](Sum part, T v) { return part + v; });
        // A window that counts no cell divides by 1, so a float mean becomes its sum instead of 0
        // / 0.
        const float divisor = float(std::max(counted, 1));
        if constexpr (is_byte<T>) {
            // The sum covers samples alone, as pads hold 0, so the pad byte is added here for each
            // counted cell that isn't a sample. In the corner of a plane with pads of 1, a 3 × 3
            // window at stride 1 over four samples of 100 and a pad byte of 10 gives 400 + 10 · (9
            // − 4) = 450, and 450 / 9 + 0.5 is cut to 50.
            const int with_pads = sum + pad * (counted - rows.samples() * columns.samples());
            *out = uint8_t(std::min(int(float(with_pads) / divisor + 0.5f), UINT8_MAX));
        } else {
            *out = sum / divisor;
        }
    }
}

// The flags tell which kinds a routine serves. Sides and stride must repeat its template
// arguments, since find_window matches on these fields and never sees the arguments.
template <class T> struct PoolWindow {
    int height, width, stride;
    bool max, average;
    void (*row)(const Pooling&, int y, const T* in, ptrdiff_t in_row, T* out, int count);
};
template <class T> constexpr PoolWindow<T> pool_windows[] = {
    {2, 2, 2, true, true, pool_row<T, 2, 2, 2>},
    {3, 3, 2, true, true, pool_row<T, 3, 3, 2>},
    {3, 3, 1, true, true, pool_row<T, 3, 3, 1>},
    {5, 5, 1, true, false, pool_row<T, 5, 5, 1>},
    {4, 4, 4, false, is_byte<T>, pool_row<T, 4, 4, 4>},
    {5, 4, 4, false, true, pool_row<T, 5, 4, 4>},
};
// Has to stay the longest side in the table: scratch() caps global windows with it and adds it as
// an allowance for pads.
constexpr int largest_window = 5;

// What the table's routines compute in: halves are widened on their way into the copy.
template <class T> using Worked = std::conditional_t<is_byte<T>, uint8_t, float>;

// Takes the entry with the layer's sides, the same stride along both axes and a flag for its kind.
// Whatever isn't a maximum is looked up as a mean, so pool_as rejects unknown kinds before it
// asks.
template <class T> const PoolWindow<T>* find_window(const PoolingLayer& l) {
    for (const PoolWindow<T>& w : pool_windows<T>)
        if (w.height == l.window_h && w.width == l.window_w && w.stride == l.stride_h && w.stride == l.stride_w &&
            (PoolKind(l.method) == PoolKind::max ? w.max : w.average))
            return &w;
    return nullptr;
}

// One padded plane, and a row of results. A smaller input may have pads where this one has none, and the window of a
// global layer shrinks with it.
uint64_t scratch(TarnNet* net, uint32_t offset) {
    const PoolingLayer& l = *at<PoolingLayer>(net, offset);
    const uint64_t rows = PoolKind(l.method) == PoolKind::max
                              ? largest_scratch(shape_of(input(net, offset)), shape_of(output(net, offset)))
                              : 0;
    // The byte table has every window that the float one has, and 4 × 4 means as well, so asking
    // it covers both. Global layers go on regardless, as their window may match an entry once the
    // input is smaller.
    if (!l.global && !find_window<uint8_t>(l)) return rows;
    const bool own_pads = pads_by_type(l) && PadMode(l.pad_type) == PadMode::same;
    const auto padded = [&](int64_t size, int64_t begin, int64_t end) {
        // A global window longer than 5 matches no entry, so a larger plane needs no more room. A
        // 7 × 7 global mean without pads gets 5 + 5 = 10 each way; with the extra row below that
        // is 11 · 10 cells, or 440 bytes.
        if (l.global) size = std::min<int64_t>(size, largest_window);
        return size + (own_pads ? 0 : std::abs(begin) + std::abs(end)) + largest_window;
    };
    const Shape in = shape_of(input(net, offset));
    // The extra row is for the results that pool_by_table narrows to halves. It is long enough,
    // because pool_as takes that route only if an output row is no longer than a padded one.
    const int64_t cells = times(padded(in.h, l.pad_top, l.pad_bottom) + 1, padded(in.w, l.pad_left, l.pad_right));
    // A run takes either the table's route or the clipped one, so the larger need is enough.
    return std::max(rows, sizeof(float) * uint64_t(cells));
}

// Fills the pads of a copy with the nearest samples.
template <class T> void repeat_edges(const Pooling& p, T* plane) {
    const ptrdiff_t width = p.padded_w(), left = p.pads.left, right = left + p.axes.across.size;
    const int top = p.pads.top, bottom = top + p.axes.down.size;
    // The sides come first, since the whole rows copied below carry them into the corners. A pad
    // cell ends up with a sample that any window reaching both that cell and the plane also
    // covers, so a maximum is that of the samples alone, even if they are all negative.
    for (T* row = plane + top * width; row != plane + bottom * width; row += width) {
        std::fill(row, row + left, T{row[left]});
        std::fill(row + right, row + width, T{row[right - 1]});
    }
    // With 4 rows of samples and a pad of 1 above and below, row 0 repeats row 1 and row 5 repeats
    // row 4.
    for (int y = 0; y < p.padded_h(); ++y)
        if (y < top || y >= bottom)
            std::copy_n(plane + std::clamp(y, top, bottom - 1) * width, width, plane + y * width);
}

template <class T>
int pool_by_table(TarnNet* net, const PoolState& state, const Pooling& p, const PoolWindow<Worked<T>>& window,
                  const ViewOf<T>& in, const ViewOf<T>& out) {
    using W = Worked<T>;
    constexpr bool widened = !std::is_same_v<T, W>;
    const bool copied = widened || p.has_pads();
    const ptrdiff_t width = p.padded_w(), cells = copied ? width * p.padded_h() : 0;
    const Scratch memory(net, state.scratch, state.scratch_size,
                         sizeof(W) * size_t(cells + (widened ? out.shape.w : 0)));
    if (!memory.data) return tarn_no_room;
    W* const padded = reinterpret_cast<W*>(memory.data);
    // Clearing once is enough: each plane overwrites just the samples, so a mean's pads stay 0,
    // and for a maximum repeat_edges fills them anew.
    std::fill_n(padded, cells, W{0});
    for (int n = 0; n < out.items(); ++n)
        for (int c = 0; c < out.shape.c; ++c) {
            for (int y = 0; copied && y < in.shape.h; ++y) {
                W* const row = padded + (y + p.pads.top) * width + p.pads.left;
                if constexpr (widened) widen(in.at(n, c, y), row, in.shape.w);
                else std::copy_n(in.at(n, c, y), in.shape.w, row);
            }
            if (p.has_pads() && p.kind == PoolKind::max) repeat_edges(p, padded);
            for (int y = 0; y < out.shape.h; ++y)
                if constexpr (widened) {
                    window.row(p, y, padded, width, padded + cells, out.shape.w);
                    narrow(padded + cells, out.at(n, c, y), out.shape.w);
                } else {
                    // Without a copy the routine walks the input by the input's own step between
                    // rows, which may be longer than a row of samples.
                    window.row(p, y, copied ? padded : in.at(n, c), copied ? width : in.step[dim_h], out.at(n, c, y),
                               out.shape.w);
                }
        }
    return tarn_ok;
}

// Expects a single output for each plane, which pool_as checks. A float mean is divided as a
// double and rounded to float afterwards.
template <class T> void pool_planes(PoolKind kind, const ViewOf<T>& in, const ViewOf<T>& out) {
    for (int n = 0; n < out.items(); ++n)
        for (int c = 0; c < out.shape.c; ++c) {
            const Plane<T> plane = plane_of(in, n, c);
            T& result = *out.at(n, c);
            if (kind == PoolKind::max) result = T(largest_of(plane));
            else if constexpr (is_byte<T>) result = byte_mean_by_reciprocal(int64_t(sum_of(plane)), plane.samples());
            else result = T(float(sum_of(plane) / double(plane.samples())));
        }
}

// The first of equals. Its place counts the gaps between rows too.
template <class T> std::pair<float, ptrdiff_t> largest_in(const Window<T>& window) {
    // If no sample exceeds the lowest value, the place stays 0. A NaN compares false and is passed
    // over.
    std::pair<float, ptrdiff_t> largest = {lowest_of<T>, 0};
    window.each([&](T v, ptrdiff_t place) {
        if (float(v) > largest.first) largest = {float(v), place};
    });
    return largest;
}

template <class T>
int pool_clipped(TarnNet* net, const PoolState& state, const Pooling& p, const ViewOf<T>& in, const ViewOf<T>& out) {
    if (p.kind == PoolKind::max) {
        // pool_largest works in scratch, and its need is worked out again for the present shapes.
        // Means go window by window and take none.
        const Scratch memory(net, state.scratch, state.scratch_size, largest_scratch(in.shape, out.shape));
        if (!memory.data) return tarn_no_room;
        pool_largest(in, out, p.axes, memory.data, [](auto most, auto v) { return v > most ? v : most; });
        return tarn_ok;
    }
    each_window(in, out, p.axes, [&](const Window<T>& window, T& result) {
        // Adding half the divisor rounds to the nearest whole number, halves upwards: a sum of 10
        // over 4 cells gives (4 + 20) / 8 = 3.
        if constexpr (is_byte<T>)
            result = uint8_t(quotient(window.counted() + 2 * sum_in(window, p.pad_byte), 2 * window.counted()));
        else result = T(mean_in(window));
    });
    return tarn_ok;
}

template <class T>
int pool_with_places(const Pooling& p, const ViewOf<T>& in, const ViewOf<T>& out, const ViewOf<T>& places) {
    // A mean has no place to report, and the places need memory to go to; both are checked before
    // anything is written.
    if (p.kind != PoolKind::max || !places.data) return tarn_unsupported;
    if (places.shape != out.shape) return tarn_bad_argument;
    each_window(in, out, p.axes, [](const Window<T>& window, T& most) { most = T(largest_in(window).first); });
    // The second walk repeats the same search, so a value and its place come from the same sample.
    // The place is stored as a number of the tensor's own type.
    each_window(in, places, p.axes, [](const Window<T>& window, T& place) {
        place = T(float(largest_in(window).second));
    });
    return tarn_ok;
}

// Halves and bytes take no pads around a window that is as large as the plane, unless it has a routine of its own.
template <class T> bool refuses_pads(const PoolingLayer& l) {
    constexpr int clipped_window = 13;
    // This window isn't in the table, yet byte maxima with it are let through and end in
    // pool_clipped.
    const bool always_clipped = is_byte<T> && PoolKind(l.method) == PoolKind::max && l.window_h == clipped_window &&
                                l.window_w == clipped_window && l.stride_h == 1 && l.stride_w == 1;
    return !std::is_same_v<T, float> && !always_clipped && !find_window<Worked<T>>(l);
}

template <class T>
int pool_as(TarnNet* net, uint32_t state, uint32_t offset, const ViewOf<T>& in, const ViewOf<T>& out) {
    const PoolingLayer& l = *at<PoolingLayer>(net, offset);
    const Pooling p = pooling_of(net, offset);
    if (in.shape.n != out.shape.n || in.shape.c != out.shape.c) return tarn_bad_argument;
    // Goes ahead of the check of the kind, because pool_with_places has a stricter one of its own.
    if constexpr (!is_byte<T>)
        if (output_count(net, offset) == 2) return pool_with_places<T>(p, in, out, view(output(net, offset, 1)));
    if (p.kind > PoolKind::average) return tarn_bad_argument;
    const bool cuts = std::min({p.pads.left, p.pads.right, p.pads.top, p.pads.bottom}) < 0;
    // Negative pads beside positive ones are refused. Without positive ones they pass, but bar the
    // way to pool_planes.
    if (p.has_pads() && (cuts || (p.spans_plane() && refuses_pads<T>(l)))) return tarn_bad_argument;

    const PoolWindow<Worked<T>>* const w = find_window<Worked<T>>(l);
    // The routines don't test for borders, so the last window has to end inside what they read.
    // With 3 × 3 at stride 2 on 7 columns, 3 outputs need 2 · 2 + 3 = 7 and fit; 8 columns with 4
    // outputs would need 9 and go to pool_clipped.
    if (w && p.pads.top >= 0 && p.pads.left >= 0 && (out.shape.h - 1) * w->stride + w->height <= p.padded_h() &&
        (out.shape.w - 1) * w->stride + w->width <= p.padded_w())
        return pool_by_table(net, *at<PoolState>(net, state), p, *w, in, out);

    // A plane with a side shorter than this is left to pool_clipped: a global mean of 3 × 20 goes
    // there, one of 4 × 20 to pool_planes.
    const int large = p.kind == PoolKind::max ? 5 : 4;
    if (!p.spans_plane() || p.has_pads() || cuts || out.samples() != 1 || std::min(in.shape.h, in.shape.w) < large)
        return pool_clipped(net, *at<PoolState>(net, state), p, in, out);
    pool_planes(p.kind, in, out);
    return tarn_ok;
}
}

int tarn_pool_run(TarnNet* net, uint32_t state, uint32_t layer) {
    if (!input(net, layer).host) return no_data_to_pad;
    return run_as<float, Half, uint8_t>(net, layer, {}, [&]<class T>(const ViewOf<T>& in, const ViewOf<T>& out) {
        return pool_as(net, state, layer, in, out);
    });
}

// The run and its scratch rule are registered as a pair: a route that takes more memory needs more
// reserved by the rule.
constexpr TarnKernelRecord cpu_kernel_pooling = cpu_kernel<PoolState, 0x6e>(tarn_pool_run, scratch);
}
