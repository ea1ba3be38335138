/*
 * Computes conversions, resizes and warps one pixel at a time, with the rounding of each step
 * spelled out, to give reference values. Resizes and warps turn each output pixel into a Span per
 * axis, blend the four source levels it names, and convert to colours only afterwards. Full-size
 * planes stand in for the packed formats, so a format matters mainly for which places its chroma
 * is read from. The order of the steps and the width of the types decide the last bit, so neither
 * can be changed freely.
 */
#include "plain_camera.h"

#include "common/fixed_point.h"

using enum TarnLayout;

namespace {
int rgb_index(int plane, ChannelOrder order) { return order == ChannelOrder::bgr ? 2 - plane : plane; }
// Cuts off the fraction; callers that want rounding add 32768, one half, to the sum first.
float byte_of_q16(double sum) { return float(std::clamp(std::floor(sum / 65536), 0.0, 255.0)); }

// Of a place that may lie anywhere.
double sample(const Plain& planes, int n, int c, int64_t y, int64_t x) {
    // Clamps in 64 bits before narrowing, so that a far-off place can't wrap round into the
    // picture.
    return planes(n, c, int(std::clamp<int64_t>(y, 0, planes.shape.h - 1)),
                  int(std::clamp<int64_t>(x, 0, planes.shape.w - 1)));
}

// Two places along an axis, and how near the second.
struct Span {
    int64_t first, second;
    double weight;
};

// Doubles hold all of these products exactly.
double interpolated(const Plain& planes, int n, int c, Span y, Span x, bool cuts_off) {
    const auto between = [&](double from, double to, double weight) {
        // The floor applies to the step, not to the sum's size: from 10 to 7 at weight 0.5 the
        // step is floor(-1.5) = -2, which gives 8.
        return from + (cuts_off ? std::floor((to - from) * weight) : (to - from) * weight);
    };
    const auto along = [&](int64_t row) {
        return between(sample(planes, n, c, row, x.first), sample(planes, n, c, row, x.second), x.weight);
    };
    // Rounds halves up. Where each step was cut off, the levels are whole already and this changes
    // nothing.
    return std::floor(between(along(y.first), along(y.second), y.weight) + 0.5);
}

Span resize_span(int i, int64_t origin, int window, int out, Sampling sampling, bool halves_apart) {
    const float scale = float(window) / float(out);
    if (sampling == Sampling::nearest) {
        // The scale keeps 16 fractional bits, cut off. For a window of 57 and an output of 33 it
        // is 113198, so pixel 32 reads place 32 * 113198 / 65536 = 55.
        const int64_t place = origin + i * int64_t(scale * 65536) / 65536;
        return {place, place, 0};
    }
    // Aligns pixel centres. With window 31 and output 45, pixel 0 lies at about -0.16, so low is
    // -1; both ends then clamp to 0 and the weight has no effect.
    const float place = std::fma(float(i) + 0.5f, scale, -0.5f), low = std::floor(place);
    // With halves_apart, origin and step are each brought down to even, which keeps to the start
    // of a chroma block: origin 5 and step 3 give 4 + 2 = 6, not 8.
    const auto from_origin = [&](int64_t i) { return halves_apart ? (origin & ~1) + (i & ~1) : origin + i; };
    return {from_origin(std::max<int64_t>(int64_t(low), 0)),
            from_origin(std::min<int64_t>(int64_t(low) + 1, window - 1)),
            std::floor(double(place - low) * 0x1p22) / 0x1p22};
}

// Where a pixel of the output lies in the source: row and column.
std::pair<Span, Span> warp_spans(const TurnedWindow& w, Extent size, int y, int x) {
    // Kept in floats, with fma, because doubles would shift the fixed-point places below.
    const float angle = float(w.degrees * (3.141592653 / 180)), s = std::sin(angle), c = std::cos(angle);
    const float sy = w.zoom * float(w.size.h) / float(size.h), sx = w.zoom * float(w.size.w) / float(size.w);
    const auto fix = [](float value) { return int64_t{to_int(value * 65536)}; };
    const int64_t x0 = fix(float(w.source_x) - std::fma(s * sy, float(w.centre_y), c * sx * float(w.centre_x))),
                  y0 = fix(float(w.source_y) - std::fma(c * sy, float(w.centre_y), s * sx * -float(w.centre_x)));
    // The shift rounds down for negative places too: -1 becomes first -1 with weight 65535 /
    // 65536.
    const auto span = [](int32_t place) { return Span{place >> 16, (place >> 16) + 1, (place & 0xffff) / 65536.0}; };
    return {span(int32_t(y0 + y * fix(c * sy) - x * fix(s * sx))),
            span(int32_t(x0 + y * fix(s * sy) + x * fix(c * sx)))};
}
}

Plain plain_colours(const Plain& yuv, ChannelOrder order, DataType type) {
    return Plain(yuv.shape).fill([&](int n, int plane, int row, int x) {
        const float y = yuv(n, 0, row, x), u = yuv(n, 1, row, x) - 128, v = yuv(n, 2, row, x) - 128;
        const float real[] = {1.402f * v + y, std::fma(v, -0.71414f, u * -0.34414f) + y, 1.772f * u + y};
        // The factors of real[] times 65536. With y = 100 and v = 100, red is (6553600 + 32768 +
        // 9188100) / 65536, cut off to 240. Only bytes take this path; other types get the
        // unclamped floats.
        const double added[] = {91881.0 * v, -22544.0 * u - 46793.0 * v, 116130.0 * u};
        const int c = rgb_index(plane, order);
        return type == DataType::u8 ? byte_of_q16(65536.0 * y + 32768 + added[c]) : real[c];
    });
}

Plain plain_yuv(const Plain& colours, ChannelOrder order, DataType type) {
    // 8421376 is 128.5 * 65536: the chroma offset and the rounding half. The luma factors add up
    // to 65536 and each chroma row to 0, so greys keep their level and get chroma 128. Pure blue
    // reaches 256 in U, which the clamp brings to 255.
    constexpr double whole[3][4] = {
        {32768, 19595, 38470, 7471}, {8421376, -11056, -21712, 32768}, {8421376, 32768, -27440, -5328}};
    constexpr float real[3][4] = {
        {0, 0.299f, 0.587f, 0.114f}, {128, -0.1687f, -0.3313f, 0.5f}, {128, 0.5f, -0.4187f, -0.0813f}};
    return Plain(colours.shape).fill([&](int n, int c, int y, int x) {
        double whole_sum = whole[c][0];
        float real_sum = real[c][0];
        for (int i = 0; i < 3; ++i) {
            const float value = colours(n, rgb_index(i, order), y, x);
            whole_sum += whole[c][i + 1] * value;
            real_sum = std::fma(value, real[c][i + 1], real_sum);
        }
        return type == DataType::u8 ? byte_of_q16(whole_sum) : float(to_int<uint8_t>(real_sum));
    });
}

Plain plain_resize(const Frame& frame, ImageWindow window, Extent size, const CropOptions& o) {
    const Plain source = frame.seen();
    const Plain planes = Plain({source.shape.n, 3, size.h, size.w}).fill([&](int n, int c, int y, int x) {
        // Chroma is read by blocks, except from nchw and yuyv. For i422 that holds for columns
        // only, as its chroma has all rows.
        const bool apart = c > 0 && frame.format != nchw && frame.format != yuyv;
        const Span row = resize_span(y, window.top, window.height, size.h, o.sampling, apart && frame.format != i422),
                   column = resize_span(x, window.left, window.width, size.w, o.sampling, apart);
        return interpolated(source, n, c, row, column, true);
    });
    return o.wanted == Wanted::colours ? plain_colours(planes, o.order) : planes;
}

Plain plain_warp(const Frame& frame, const TurnedWindow& window, Extent size, Wanted wanted, ChannelOrder order) {
    const bool luma = wanted == Wanted::grey && frame.format != nchw;
    const Plain source = luma ? frame.planes : frame.seen();
    const Shape& s = source.shape;
    Plain planes = Plain({s.n, luma ? 1 : s.c, size.h, size.w}).fill([&](int n, int c, int y, int x) {
        const auto [row, column] = warp_spans(window, size, y, x);
        // Planes from a source of several channels are cut off at each step; a single channel is
        // rounded once, at the end.
        return interpolated(source, n, c, row, column, s.c > 1);
    });
    if (wanted == Wanted::colours) planes = plain_colours(planes, order);
    else if (wanted == Wanted::grey && !luma)
        planes = Plain({s.n, 1, size.h, size.w}).fill([&](int n, int, int y, int x) {
            const auto colour = [&](int i) { return double(planes(n, rgb_index(i, order), y, x)); };
            return byte_of_q16(19595 * colour(0) + 38470 * colour(1) + 7471 * colour(2));
        });
    // Pixels whose samples don't all lie inside become 0, and only after the conversion: Y, U and
    // V of 0 would turn into a green of 135. A place exactly on the last row counts as outside
    // too, since its second row is s.h.
    return planes.fill([&](int n, int c, int y, int x) {
        const auto [row, column] = warp_spans(window, size, y, x);
        return row.first >= 0 && column.first >= 0 && row.second < s.h && column.second < s.w ? planes(n, c, y, x) : 0;
    });
}
