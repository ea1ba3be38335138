// The last bit of every kernel whose order of summing is fixed: fractions, against one output at a time in scalars.
#include <gtest/gtest.h>

#include <cmath>
#include <string_view>

#include "conv_call.h"

namespace {
// Thirteen outputs split into 8 + 4 + 1 for halves, and into three blocks of 4 and a single one
// for floats, so the leftover kernels run too.
constexpr int inputs = 3, outputs = 13;

// To the nearest half, ties to even. The doubles that come here are exact.
float half(double v) {
    // Zero has no exponent to work with, and returning it here keeps its sign.
    if (v == 0) return float(v);
    // A half has 11 significant bits, and its smallest step is 2^-24. For 2051 the exponent is 11
    // and the last bit 2^1; 1025.5 goes to the even 1026, so the result is 2052. Nothing here
    // turns a large value into infinity, so values must stay within a half's range.
    const int last_bit = std::max(std::ilogb(v) - 10, -24);
    return float(std::ldexp(std::nearbyint(std::ldexp(v, -last_bit)), last_bit));
}
using Step = float(float sum, float x, float w);
// Rounds once, as a fused step in halves does. mixed_step below rounds to single precision first
// and then to a half, which can end one step away.
float half_step(float sum, float x, float w) { return half(double(x) * w + sum); }
float single_step(float sum, float x, float w) { return std::fma(x, w, sum); }
float mixed_step(float sum, float x, float w) { return half(single_step(sum, x, w)); }
float half_sum(float a, float b) { return half(double(a) + b); }

// The terms that one input channel gives to one output.
template <class T> struct Terms {
    static constexpr Step* own = std::is_same_v<T, Half> ? half_step : single_step;

    // A depthwise output reads its own channel and has weights for one channel only. No bounds are
    // checked: the callers use no pads, so each tap lies inside the input.
    float add(float sum, int row, int column, Step* step) const {
        const ConvWindow& w = call.window;
        const int k = ((call.depthwise ? 0 : i) * w.kernel_h + row) * w.kernel_w + column;
        const float sample = call.in(call.depthwise ? o : i, y * w.stride_h + row * w.dilation_h,
                                     x * w.stride_w + column * w.dilation_w);
        return step(sum, sample, float(call.weights[size_t(o * call.depth + k)]));
    }
    // Each tap is a row digit, a column digit and a space, hence the step of 3; "00 02" adds row
    // 0, column 0 and then row 0, column 2.
    float chain(float sum, std::string_view taps, Step* step = own) const {
        for (size_t j = 0; j < taps.size(); j += 3) sum = add(sum, taps[j] - '0', taps[j + 1] - '0', step);
        return sum;
    }
    // Starting from -0 returns the first product unchanged, even a product of -0, which a start
    // from +0 would turn into +0.
    float opened(std::string_view taps) const { return chain(-0.0f, taps); }
    // The whole window from one row on, or every `step`-th of its columns from one on.
    float rows(float sum, Step* step = own, int first_row = 0, int first_column = 0, int column_step = 1) const {
        // Rows wrap around: from row 3 of 5 the order is 3, 4, 0, 1, 2.
        for (int j = 0; j < call.window.kernel_h; ++j)
            for (int column = first_column; column < call.window.kernel_w; column += column_step)
                sum = add(sum, (first_row + j) % call.window.kernel_h, column, step);
        return sum;
    }
    // A step of 99 is wider than these windows, so the inner loop takes just one column.
    float column(int number, float sum = -0.0f, Step* step = own) const { return rows(sum, step, 0, number, 99); }

    // True for columns in whole groups: of 13 outputs, x from 0 to 7 are in steps of 8 and x = 12
    // isn't even in steps of 4.
    bool in_steps_of(int columns) const { return x < call.a.out_w / columns * columns; }
    bool paired() const { return y < call.a.out_h / 2 * 2; }

    const ConvCall<T>& call;
    int o, y, x, i = 0;
};

float direct_depthwise_halves(float s, const Terms<Half>& t) {
    const ConvWindow& w = t.call.window;
    if (w.kernel_h == 7) return half_sum(t.rows(s, half_step, 0, 0, 2), t.rows(-0.0f, half_step, 0, 1, 2));
    // The vectors add column 2 last, while the remaining outputs, in the next line, add column 1
    // last. The value is the same but the rounding isn't.
    if (w.dilation_h == 2 && t.in_steps_of(8)) return half_sum(half_sum(t.column(0, s), t.column(1)), t.column(2));
    if (w.dilation_h == 2) return half_sum(half_sum(t.column(2), t.column(0, s)), t.column(1));
    // With stride 3 and width 13, x from 0 to 7 take this order, 8 to 11 fall through to the plain
    // one at the end, and 12 takes the next line, which adds in single precision and rounds once.
    if (w.stride_h == 3 && t.in_steps_of(8)) return half_sum(t.chain(s, "00 02 10 12 21"), t.opened("01 11 20 22"));
    if (w.stride_h == 3 && !t.in_steps_of(4)) return half((t.column(1) + s) + (t.column(0) + t.column(2)));
    return t.rows(s);
}

// The terms aren't const because dilation 2 takes two input channels in one go and moves i past
// the second, which the caller's loop then skips. Of three inputs, 0 and 1 form a pair and 2 is
// summed alone.
float direct_3x3_halves(float s, Terms<Half>& t) {
    const int dilation = t.call.window.dilation_h, width = t.call.a.out_w;
    if (dilation == 2 && t.i + 1 == inputs) return half_sum(t.chain(s, "00 10 01 20 22"), t.opened("02 12 11 21"));
    if (dilation == 2) {
        const float a = t.chain(s, "00 01 02 20 22"), b = t.opened("10 11 12 21");
        ++t.i;
        return half_sum(t.chain(a, "00 01 02 20 22"), t.chain(b, "10 11 12 21"));
    }
    // A rest of at most 4 columns is summed tap by tap: at width 12 that is x from 8 to 11. At
    // widths 13 and 23 the rest is 5 and 7, and uses the two chains at the end.
    if (dilation == 1 && t.call.window.stride_h == 1 && !t.in_steps_of(8) && width % 8 <= 4) return t.rows(s);
    if (dilation == 8 && !t.in_steps_of(8)) return t.rows(s, mixed_step);
    // The leftover columns sum a whole input channel apart from s and add it at the end, so s is
    // rounded once per channel and not once per tap.
    if (dilation > 1 && !t.in_steps_of(dilation == 4 ? 4 : 8))
        return half_sum(s, t.chain(t.opened("00"), "01 02 10 11 12 20 21 22", mixed_step));
    return half_sum(t.chain(s, "00 02 11 20 22"), t.opened("01 10 12 21"));
}

float direct_halves(float s, Terms<Half>& t) {
    const ConvWindow& w = t.call.window;
    if (w == ConvWindow{5, 5, 2, 2, 1, 1}) return t.rows(s, half_step, t.y % 2 ? 3 : 0);
    // Two output rows are computed together. Rows 1 to 4 of the upper window are rows 0 to 3 of
    // the lower one, so both take these shared input rows first, and the row that each has to
    // itself comes last: row 0 above, row 4 below.
    if (w == ConvWindow{5, 5, 1, 1, 1, 1} && t.paired() && t.in_steps_of(8)) {
        if (t.y % 2 == 0)
            return half_sum(t.chain(s, "11 13 20 22 24 31 33 40 42 44 02 00"),
                            t.opened("10 12 14 21 23 30 32 34 41 43 01 03 04"));
        return half_sum(t.chain(s, "00 02 04 11 13 20 22 24 31 33 40 42"),
                        t.opened("01 03 10 12 14 21 23 30 32 34 41 43 44"));
    }
    if (t.call.depthwise) return direct_depthwise_halves(s, t);
    if (w.kernel_h == 3) return direct_3x3_halves(s, t);
    if (w.kernel_h == 5 && w.kernel_w == 1 && !t.in_steps_of(8)) return half(t.column(0, -0.0f, single_step) + s);
    if (w.stride_h != 4) return t.rows(s);
    // Each column has a chain of its own. They join the sum in the order 3, 0, 1, 2 in vectors and
    // 2, 3, 0, 1 in the rest.
    for (int j = 0; j < 4; ++j) s = half_sum(s, t.column(((t.in_steps_of(8) ? 3 : 2) + j) % 4));
    return s;
}

float packed_floats(float s, Terms<float>& t) {
    const bool strided = t.call.window.stride_h == 2;
    if (t.call.depthwise && !t.in_steps_of(4))
        return strided ? (t.column(1) + s) + (t.column(0) + t.column(2))
                       : (t.column(0) + t.column(1)) + (t.column(2) + s);
    if (t.call.depthwise && strided) return t.column(0, s) + t.opened("01 02 11 12 21 22");
    // Concerns the last output alone, in rows after the last whole four, at columns 20 and 21 of a
    // run of 22. Only the size 5 x 23 reaches it, at row 4.
    const bool ends_run = t.o == outputs - 1 && t.y >= t.call.a.out_h / 4 * 4 && t.in_steps_of(22) && t.x % 22 >= 20;
    if (!t.call.depthwise && t.call.window.kernel_h == 3 && !strided && ends_run)
        return t.chain(s, "00 02 01 10 12 11 20 22 21");
    return t.rows(s);
}

// `channel` adds an input channel to the running sum.
template <class T, class Run, class Channel>
void expect_order(const ConvWindow& w, bool depthwise, Run&& run, Channel&& channel) {
    // The widths leave different rests: 3 is less than a group of 4, 12 is 8 + 4, 13 leaves one
    // more, and 23 holds a run of 22. Five rows go with the last to have one after a group of
    // four.
    for (const int width : {3, 12, 13, 23}) {
        const int height = width == 23 ? 5 : 3;
        // Inverts the output formula, so that unpadded windows fit exactly: 13 outputs at stride 2
        // with 3 taps need 12 * 2 + 2 + 1 = 27 columns.
        const Shape in = {1, depthwise ? outputs : inputs,
                          (height - 1) * w.stride_h + (w.kernel_h - 1) * w.dilation_h + 1,
                          (width - 1) * w.stride_w + (w.kernel_w - 1) * w.dilation_w + 1};
        ConvCall<T> call(w, depthwise, in, outputs, 0, fractions);
        const std::vector<float> result = run(call);
        for (int n = 0; n < outputs * height * width; ++n) {
            Terms<T> t = {call, n / width / height, n / width % height, n % width};
            float sum = float(call.bias[size_t(t.o)]);
            // The callback may itself advance i when it has taken two channels.
            for (; t.i < (depthwise ? 1 : inputs); ++t.i) sum = channel(sum, t);
            ASSERT_EQ(result[size_t(n)], sum)
                << "width " << width << ", channel " << t.o << " at " << t.y << ", " << t.x;
        }
    }
}

template <class T, class Channel> void expect_packed_orders(Channel&& channel) {
    for (const PackedPath& path : packed_paths) {
        SCOPED_TRACE(&path - packed_paths);
        if (path.layout == TarnLayout::winograd_3x3) continue;
        const auto run = [&](ConvCall<T>& call) { return call.run_packed(path); };
        expect_order<T>(path.window(), path.depthwise, run, channel);
    }
}

// A float, or a half that is rounded after every operation.
template <class T> struct Scalar {
    float v = 0;
    friend Scalar operator+(Scalar a, Scalar b) { return {std::is_same_v<T, Half> ? half_sum(a.v, b.v) : a.v + b.v}; }
    friend Scalar operator-(Scalar a, Scalar b) { return a + Scalar{-b.v}; }
};

// Computes one tile of 2x2 outputs from 4x4 samples in the order the kernels use: transform the
// samples, multiply and sum over the inputs for each of 16 positions, transform back, add the
// bias. The order is the point here, as regrouping changes the last bit.
template <class T> struct WinogradTile {
    using S = Scalar<T>;
    static constexpr bool halves = std::is_same_v<T, Half>;

    std::array<S, 16> samples(int channel) const {
        S d[4][4], h[4][4];
        for (int r = 0; r < 4; ++r) {
            // Samples beyond the input's edge stay 0. With 9 output rows the last tile begins at
            // row 8 and reaches row 11, but the input ends at row 10.
            for (int k = 0; k < 4; ++k)
                if (y + r < call.a.in_h && x + k < call.a.in_w) d[r][k] = {call.in(channel, y + r, x + k)};
            h[r][0] = d[r][0] - d[r][2], h[r][1] = d[r][1] + d[r][2];
            h[r][2] = d[r][2] - d[r][1], h[r][3] = d[r][1] - d[r][3];
        }
        std::array<S, 16> v;
        for (size_t j = 0; j < 4; ++j) {
            v[j] = h[0][j] - h[2][j], v[4 + j] = h[1][j] + h[2][j];
            v[8 + j] = h[2][j] - h[1][j], v[12 + j] = h[1][j] - h[3][j];
        }
        // In halves, tiles after the last whole eight group the corner terms otherwise. Of 15
        // tiles, 0 to 7 return here and 8 to 14 go on; v[0] is then d00 - (d02 + h20) and no
        // longer (d00 - d02) - h20.
        if (!halves || number < all / 8 * 8) return v;
        v[0] = d[0][0] - (d[0][2] + h[2][0]), v[12] = (h[1][0] - d[3][0]) + d[3][2];
        v[2] = d[0][2] - (d[0][1] + h[2][2]), v[14] = (h[1][2] - d[3][2]) + d[3][1];
        v[3] = d[0][1] - (d[0][3] + h[2][3]), v[15] = (h[1][3] - d[3][1]) + d[3][3];
        return v;
    }

    float output(const std::vector<T>& weights, int o, int row, int column) const {
        S m[16], s[4];
        for (int i = 0; i < inputs; ++i) {
            const std::array<S, 16> v = samples(i);
            for (size_t p = 0; p < 16; ++p)
                m[p].v = Terms<T>::own(m[p].v, v[p].v, float(weights[size_t(o * inputs + i) * 16 + p]));
        }
        for (int j = 0; j < 4; ++j)
            if (row) s[j] = m[4 + j] - (m[8 + j] + m[12 + j]);
            else s[j] = halves ? (m[j] + m[4 + j]) + m[8 + j] : m[4 + j] + (m[j] + m[8 + j]);
        const S b = {float(call.bias[size_t(o)])};
        const int set = number / 4 * 4;
        const bool single = set + 4 > all;
        // The bias comes last only for the first 8 outputs, in a full set of four tiles that lie
        // in one row of tiles and have both output rows. With 6 tiles across, tiles 0 to 3 qualify
        // but 4 to 7 span two rows.
        if (halves && !single && o < 8 && set / across == (set + 3) / across && y + 1 < call.a.out_h)
            return (column ? (s[1] - (s[2] + s[3])) + b : ((s[0] + s[1]) + s[2]) + b).v;
        if (column) return ((s[1] + b) - (s[2] + s[3])).v;
        if (!halves) return ((s[0] + b) + (s[1] + s[2])).v;
        return (single ? ((s[1] + b) + s[2]) + s[0] : ((s[0] + b) + s[1]) + s[2]).v;
    }

    const ConvCall<T>& call;
    int y, x;
    // The initialisers build on each other, so their order of declaration matters. Sizes round up
    // to whole tiles: 5 columns make 3 across, and the tile at y = 2, x = 4 is number 1 * 3 + 2 =
    // 5.
    int across = (call.a.out_w + 1) / 2, all = across * ((call.a.out_h + 1) / 2), number = y / 2 * across + x / 2;
};

template <class T> void expect_winograd_orders() {
    constexpr ConvWindow three = {3, 3, 1, 1, 1, 1};
    // These make 15, 15, 30, 30, 15 and 57 tiles, so the groups of 8 and of 4 end with different
    // rests; 57 leaves a single tile. Odd sizes also cut tiles at the edge.
    for (const Extent size : {Extent{9, 5}, {10, 6}, {9, 11}, {10, 12}, {6, 10}, {5, 37}}) {
        ConvCall<T> call(three, false, {1, inputs, size.h + 2, size.w + 2}, outputs, 0, fractions);
        const std::vector<float> result = call.run_packed(*find_packed_path(false, three, TarnLayout::winograd_3x3));
        const std::vector<T> weights = call.transformed();
        for (int n = 0; n < std::ssize(result); ++n) {
            const int o = n / size.w / size.h, y = n / size.w % size.h, x = n % size.w;
            ASSERT_EQ(result[size_t(n)], (WinogradTile<T>{call, y - y % 2, x - x % 2}.output(weights, o, y % 2, x % 2)))
                << size.h << " x " << size.w << ", channel " << o << " at " << y << ", " << x;
        }
    }
}

std::vector<float> run_direct(ConvCall<Half>& call) { return call.run_direct(); }
}

TEST(ConvOrders, OfDirectHalves) {
    for (const ConvKernel<Half>& kernel : conv_kernels<Half>()) {
        SCOPED_TRACE(kernel.name);
        expect_order<Half>(kernel.window, kernel.depthwise, run_direct, direct_halves);
    }
}

TEST(ConvOrders, OfGenericHalves) {
    // Reaches the generic kernel only as long as the table has none for this window.
    for (const bool depthwise : {false, true})
        expect_order<Half>({3, 4, 2, 1, 1, 2}, depthwise, run_direct,
                           [](float sum, Terms<Half>& t) { return t.rows(sum, mixed_step); });
}

// The product lies so little beside a tie that a sum in single precision lands on it.
TEST(ConvOrders, HalvesAreRoundedOnceInAFusedStep) {
    const auto one_step = [](ConvWindow window) {
        ConvCall<Half> call(window, false, {1, 1, 1, 1}, 2, 0, fractions);
        // The product is 1 - 2^-20, so the sum lies just below 2051, halfway between the halves
        // 2050 and 2052. Rounded once it gives 2050; single precision drops the 2^-20 and lands on
        // 2051, and the tie goes to the even 2052.
        call.src[0] = Half(1 + 0x1p-10f), call.weights[0] = Half(1 - 0x1p-10f), call.bias[0] = Half(2050);
        return call.run_direct()[0];
    };
    EXPECT_EQ(one_step({1, 1, 1, 1, 1, 1}), 2050);
    EXPECT_EQ(one_step({1, 1, 3, 3, 1, 1}), 2052);            // the generic kernel's mixed step
}

TEST(ConvOrders, OfPackedHalves) {
    expect_packed_orders<Half>([](float sum, Terms<Half>& t) { return t.rows(sum); });
}
TEST(ConvOrders, OfPackedFloats) { expect_packed_orders<float>(packed_floats); }
TEST(ConvOrders, OfWinogradHalves) { expect_winograd_orders<Half>(); }
TEST(ConvOrders, OfWinogradFloats) { expect_winograd_orders<float>(); }
