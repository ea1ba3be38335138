#include "burst/bin_yuv.h"

#include "burst/byte_channels.h"
#include "common/parallel.h"

namespace {
struct Offsets {               // px from the block's corner
    int count;
    int at[3];
};

// Taps lie on a grid, and are added up row by row.
struct Taps {
    Offsets across, down;
    int first_group = 0;       // not 0: so many taps are averaged and cut off first, and then the others
    Offsets odd_across = across;   // for blocks that begin on an odd pixel
};

constexpr Offsets one = {1, {0}}, pair = {2, {0, 1}}, two_apart = {2, {0, 2}};
constexpr Offsets three = {3, {0, 1, 2}}, three_apart = {3, {0, 2, 4}}, three_wide = {3, {0, 3, 6}};

struct FactorTaps { Taps planar, packed; };
constexpr FactorTaps taps_by_factor[] = {
    /* 1 */ {{one, one}, {one, one}},
    /* 2 */ {{pair, pair}, {pair, pair}},
    /* 3 */ {{two_apart, two_apart}, {two_apart, three, 4}},
    /* 4 */ {{two_apart, two_apart}, {two_apart, two_apart}},
    /* 5 */ {{three_apart, three_apart}, {three_apart, three_apart, 8}},
    /* 6 */ {{three_apart, three_apart}, {three_apart, three_apart, 8}},
    /* 7 */ {{three_wide, three_wide}, {{3, {0, 2, 6}}, three_wide, 8, {3, {0, 4, 6}}}},
    /* 8 */ {{three_wide, three_wide}, {{3, {0, 2, 6}}, three_wide, 8}},
};

Taps taps_of(uint32_t format, int factor, bool chroma) {
    const bool both_rows = format == layout_planar_422 || format == layout_yuyv;
    if (chroma && factor == 2) return {one, both_rows ? pair : one};
    const FactorTaps& taps = taps_by_factor[factor - 1];
    return format == layout_yuyv ? taps.packed : taps.planar;
}

// Q20. That of 9 lies just below a ninth: nine taps of 255 give 254.
int reciprocal_of(int taps) { return ((1 << 20) + taps / 2) / taps; }

void bin_channel(const ByteChannel& in, cv::Point origin, int factor, const Taps& taps, Out8 out) {
    const int count = taps.across.count * taps.down.count, reciprocal = reciprocal_of(count);
    const int first_group = taps.first_group, rest = count - first_group;
    parallel_rows(out.rows, [&](int y) {
        for (int x = 0; x < out.cols; ++x) {
            const cv::Point corner = origin + factor * cv::Point(x, y);
            const Offsets& across = corner.x % 2 ? taps.odd_across : taps.across;
            int first = 0, others = 0;
            for (int row = 0, tap = 0; row < taps.down.count; ++row)
                for (int col = 0; col < across.count; ++col, ++tap) {
                    const int level = in.of_pixel(corner.y + taps.down.at[row], corner.x + across.at[col]);
                    (tap < first_group ? first : others) += level;
                }
            const int sum = first_group ? (first & -first_group) + (others & -rest) : others;   // powers of two
            out(y, x) = uint8_t((sum * reciprocal) >> 20);
        }
    });
}

// One pixel of each two takes their chroma sample. The other one, `between`, takes the mean with a neighbour.
void widen_chroma(const ByteChannel& in, cv::Point origin, int between, int neighbour, Out8 out) {
    parallel_rows(out.rows, [&](int y) {
        const int row = in.row_at(origin.y + y);
        for (int x = 0; x < out.cols; ++x) {
            const int own = in.col_at(origin.x + x);
            const int other = (origin.x + x) % 2 == between ? std::clamp(own + neighbour, 0, in.cols - 1) : own;
            out(y, x) = uint8_t((in(row, own) + in(row, other)) >> 1);
        }
    });
}
}

void bin_yuv(const KVIMOFFSCREEN& frame, cv::Point origin, int factor, const WorkingPlanes& planes) {
    const uint32_t format = frame.u32PixelArrayFormat;
    for (int channel = 0; channel < 3; ++channel) {
        const ByteChannel in = channel_of(frame, channel);
        const Out8 out = planes[size_t(channel)];
        if (factor > 1 || channel == 0) bin_channel(in, origin, factor, taps_of(format, factor, channel > 0), out);
        else if (channel == 1) widen_chroma(in, origin, 1, format == layout_yuyv ? 1 : -1, out);
        else widen_chroma(in, origin, 0, -1, out);
    }
}
