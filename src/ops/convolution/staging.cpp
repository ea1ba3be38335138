/*
 * Builds the copy that tiles read. The constructor works out how each axis splits into phases,
 * lets plan choose the region and, where phases would waste too much, give an axis one phase for
 * each tap; then it lays out scratch and fills the table of tap offsets. After that, stage fills
 * the copy for one region at a time, at the very places fill_taps counted on, so the two must
 * change together. JoinedRows walks a region in vectors.
 */
#include "ops/convolution/staging.h"

#include "ops/frame/border.h"

namespace ops {
namespace {
constexpr ptrdiff_t region_budget = 256 << 10;    // bytes
constexpr int narrowest_region = 96;              // outputs; a region of one row and this width isn't halved again

// Halves rows first, then columns, until all planes fit the budget; 200 columns may go to 100 and
// then 50, as halving stops only at 96 or below. Sorting by taps changes the number of samples, so
// the region is sought again afterwards and may come out larger.
Region plan(StagedAxis& down, StagedAxis& across, ptrdiff_t bytes_in_all_planes) {
    const auto region = [&](int rows, int columns) {
        const ptrdiff_t row = across.samples(columns), phase = times(row, down.samples(rows));
        return Region{rows, columns, row, phase, times(phase, times(down.phases, across.phases))};
    };
    const auto fits = [&](const Region& r) { return times(r.plane, bytes_in_all_planes) <= region_budget; };
    const auto largest = [&] {
        Region r = region(down.axis.out, across.axis.out);
        while (r.rows > 1 && !fits(r)) r = region((r.rows + 1) / 2, r.columns);
        while (r.columns > narrowest_region && !fits(r)) r = region(r.rows, (r.columns + 1) / 2);
        return r;
    };
    const Region r = largest();
    const bool rows = down.is_wasteful(r.rows), columns = across.is_wasteful(r.columns);
    if (rows) down.sort_by_taps();
    if (columns) across.sort_by_taps();
    return rows || columns ? largest() : r;
}

// The most samples along an axis, whatever phases the pads make.
ptrdiff_t most_samples(const Axis& a, int outputs) {
    // The first bound is phases times samples with the worst pads: 3 adjacent taps at stride 2 and
    // 10 outputs make 20 + 2 = 22. The second is the limit of is_wasteful, which an axis sorted by
    // taps keeps as well.
    return std::min(times(a.stride, outputs) + aligned(times(a.taps - 1, std::abs(a.spacing)), uint32_t(a.stride)),
                    times(times(StagedAxis::most_for_tap, std::max(a.taps, 1)), outputs));
}

void interleave(const uint8_t* __restrict planes, ptrdiff_t count, uint32_t* __restrict words) {
    for (ptrdiff_t i = 0; i < count; ++i)
        words[i] = uint32_t{planes[i]} | uint32_t{planes[count + i]} << 8 | uint32_t{planes[2 * count + i]} << 16 |
                   uint32_t{planes[3 * count + i]} << 24;
}
}

StagedAxis::StagedAxis(const Axis& a) : axis(a), lowest(std::min(0, (a.taps - 1) * a.spacing)) {
    // Makes origin + lowest a multiple of the stride; the second remainder is there because the
    // first may be negative. Origin −1, stride 2 and 3 adjacent taps give lowest −1, so the taps
    // get phases 1, 0, 1 and shifts 0, 1, 1.
    lowest -= ((a.origin + lowest) % a.stride + a.stride) % a.stride;
    for (int tap = 0; tap < a.taps; ++tap) {
        phases = std::max(phases, phase(tap) + 1);
        reach = std::max(reach, shift(tap));
    }
}

bool StagedAxis::is_wasteful(int outputs) const {
    // Three taps 100 apart at stride 1 need 204 samples for 4 outputs, above 16 · 3 · 4 = 192, but
    // the 205 for 5 outputs are within 240.
    return times(phases, samples(outputs)) > times(times(most_for_tap, std::max(axis.taps, 1)), outputs);
}

void StagedAxis::sort_by_taps() {
    by_taps = true;
    lowest = reach = 0;
    phases = std::max(axis.taps, 1);
}

bool StagedAxis::leaves_input() const {
    return by_taps || start(0) < 0 || start(0) + (samples(axis.out) - 1) * axis.stride + phases > axis.in;
}

// Regions are halved until they fit, so a smaller input may get a larger one.
template <class T, class Sample> ptrdiff_t Staging<T, Sample>::largest_plane(const Convolution<T>& c) {
    const auto plane = [&](int rows, int columns) {
        return times(most_samples(c.rows, rows), most_samples(c.columns, columns));
    };
    // A region that fits stays within the budget, and one that doesn't has shrunk to a single row
    // of at most 96 outputs; the larger of the two sizes covers both.
    const ptrdiff_t in_budget = region_budget / ptrdiff_t{sizeof(Sample)} / std::max(planes(c), 1);
    const ptrdiff_t smallest = plane(1, std::min(c.columns.out, narrowest_region));
    return std::min(plane(c.rows.out, c.columns.out), std::max(in_budget, smallest));
}

template <class T, class Sample> size_t Staging<T, Sample>::bytes(const Convolution<T>& c) {
    const ptrdiff_t plane = largest_plane(c);
    return Areas::bytes<int32_t>(tap_count(c)) + Areas::bytes<Sample>(times(plane, planes(c)) + most_lanes) +
           (is_byte<T> ? Areas::bytes<T>(times(plane, channels_in_sample)) : 0);
}

// plan may sort down and across by taps, so region has to be set up after them, and before the
// areas that it sizes. The order of the members in the class sees to that.
template <class T, class Sample>
Staging<T, Sample>::Staging(const Convolution<T>& c, Areas& memory)
    : c(c), down(c.rows), across(c.columns), region(plan(down, across, times(planes(c), sizeof(Sample)))),
      count(int(tap_count(c))), taps(memory.take<int32_t>(count)),
      copy(memory.take<Sample>(region.plane * planes(c) + most_lanes)),
      sorted(is_byte<T> ? memory.take<T>(region.plane * channels_in_sample) : reinterpret_cast<T*>(copy)) {
    fill_taps();
}

template <class T, class Sample> void Staging<T, Sample>::fill_taps() {
    const int window = c.rows.taps * c.columns.taps, all = planes(c);
    // With 9 taps and 4 planes, tap 2 of plane 1 is entry 2 + 9 = 11, or 2 · 4 + 1 = 9 with
    // channels innermost.
    const int tap_step = c.channels_innermost ? all : 1, plane_step = c.channels_innermost ? 1 : window;
    for (int k = 0; k < window; ++k) {
        const int j = k / c.columns.taps, i = k % c.columns.taps;
        const ptrdiff_t place = (down.phase(j) * across.phases + across.phase(i)) * region.phase +
                                down.shift(j) * region.row + across.shift(i);
        for (int plane = 0; plane < all; ++plane)
            taps[k * tap_step + plane * plane_step] = int32_t(size_t(place + plane * region.plane) * sizeof(Sample));
    }
}

// Rows are copied between them, so they stay for all regions that lie below one another.
template <class T, class Sample> void Staging<T, Sample>::fill_side_borders() const {
    if (c.border == BorderMode::constant && across.leaves_input())
        std::fill_n(sorted, region.plane * (is_byte<T> ? channels_in_sample : planes(c)), c.border_value);
}

template <class T, class Sample> void Staging<T, Sample>::stage(int y0, int x0, int z, int first_channel) const {
    const Region& r = region;
    const int height = int(down.samples(r.rows)), stride = c.rows.stride, at_once = across.by_taps ? 1 : across.phases;
    const auto row_from = [&](int phase) {
        return BorderedRow<T>(c.columns.in, across.start(x0, phase), c.columns.stride, at_once, int(r.row), c.border);
    };
    const BorderedRow<T> row = row_from(0);
    const auto copy_rows = [&](const T* in, T* to, int rows) {
        row.copy(in, to, rows, stride * c.in_pitch(), r.row, r.phase);
        for (int q = at_once; q < across.phases; ++q)            // of taps that lie far apart
            row_from(q).copy(in, to + q * r.phase, rows, stride * c.in_pitch(), r.row);
    };
    const Axis& deep = c.slices;
    const int front = deep.origin + z * deep.stride;
    const auto sort = [&](int seen, T* plane) {
        // The slices of one channel's window come before the next channel: with 3 slice taps,
        // plane 7 is tap 1 of channel 2, counted from first_channel.
        const int slice = border_index(c.border, front + seen % deep.taps * deep.spacing, deep.in);
        if (slice < 0) return void(std::fill_n(plane, r.plane, c.border_value));
        const T* const in = c.in + (first_channel + seen / deep.taps) * c.in_plane + slice * c.in_slice;
        for (int p = 0; p < down.phases; ++p)
            for (int i = 0, rows; i < height; i += rows) {       // those inside the input all at once
                const int wanted = down.start(y0 + i, p), y = border_index(c.border, wanted, c.rows.in);
                // Rows outside go one by one, as each needs its own border_index. From y = 3 of 10
                // rows at stride 2, (10 − 1 − 3) / 2 + 1 = 4 rows are left: 3, 5, 7 and 9.
                rows = wanted >= 0 && wanted < c.rows.in ? std::min(height - i, (c.rows.in - 1 - y) / stride + 1) : 1;
                T* const to = plane + p * across.phases * r.phase + i * r.row;
                if (y >= 0) copy_rows(in + y * c.in_pitch(), to, rows);
                else
                    for (int q = 0; q < across.phases; ++q) std::fill_n(to + q * r.phase, r.row, c.border_value);
            }
    };
    for (int plane = 0, all = planes(c); plane < all; ++plane) {
        Sample* const to = copy + plane * r.plane;
        if constexpr (!is_byte<T>) {
            sort(plane, to);
        } else if constexpr (channels_in_sample == 1) {
            sort(plane, sorted);
            std::copy_n(sorted, r.plane, to);
        } else {                                                 // channels beyond the last one meet weights of 0
            const int first = plane * channels_in_sample;
            const int present = std::min(channels_in_sample, c.planes_seen() - first);
            for (int i = 0; i < present; ++i) sort(first + i, sorted + i * r.plane);
            interleave(sorted, r.plane, to);
        }
    }
}

template class Staging<float, float>;
template class Staging<Half, Half>;
template class Staging<uint8_t, int16_t>;
template class Staging<uint8_t, uint32_t>;

void JoinedRows::add(const Segment& segment) {
    if (segment_count && all_segments[segment_count - 1].y == segment.y)
        all_segments[segment_count - 1].count += segment.count;
    else all_segments[segment_count++] = segment;
}

// With 2 rows of 5 outputs, 7 samples apart, and 4 lanes, vectors begin at 0, 4 and 8. The second
// has output 4 of row 0 in lane 4 and output 0 of row 1 in lane 7; lanes 5 and 6 fall between the
// rows and get no segment.
bool JoinedRows::next() {
    segment_count = 0;
    for (count = 0; count < vectors && y < region.rows; ++count) {
        places[count] = y * region.row + x;
        for (int lane = 0; lane < lanes && y < region.rows;) {
            if (x < region.columns) add({y, x, std::min(lanes - lane, region.columns - x), count * lanes + lane});
            const int passed = std::min(lanes - lane, int(region.row) - x);
            lane += passed, x += passed;
            if (x == region.row) x = 0, ++y;
        }
        if (x >= region.columns) x = 0, ++y;                     // no vector begins between two rows
    }
    return count > 0;
}
}
