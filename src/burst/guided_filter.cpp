/*
 * Fits a line from guide to input in the window around each pixel, averages the lines of the
 * windows around a pixel, and applies that average to the guide's value there. The template filter
 * does this row by row for both public functions; a model supplies the terms to add up, the fit
 * and the range of the output. Each output row asks lines for its next sums, which calls fit_lines
 * for new rows, and that in turn moves statistics on.
 */
#include "burst/guided_filter.h"

#include <cmath>

#include "burst/byte_channels.h"
#include "burst/frames.h"
#include "burst/window_sums.h"
#include "common/guided_line.h"

namespace {
constexpr int flat_level = 255;
// Radius 90 makes 32761 pixels, and 255 · 255 · 32761 = 2130284025 still fits a signed 32-bit sum.
// Radius 91 would pass 2147483647.
constexpr int largest_radius_in_32_bits = 90;
constexpr int largest_radius = 23169;      // the pixels of a window fit an int

// A model says what the windows add up and which line follows from that. A pixel holds the guide's channels and then
// the input; a line holds a slope for each channel, Q10, and then the offset, Q4.
template <class Unsigned> struct GrayModel {
    using Sum = Unsigned;
    using Sums = Terms<Sum, 4>;
    static constexpr size_t channels = 1;
    static constexpr int least = -128, most = 127;

    static Sums terms(const std::array<uint8_t, 2>& pixel) {
        const Sum guide = pixel[0], input = pixel[1];
        return {guide, input, guide * input, guide * guide};
    }
    static std::array<int32_t, 2> fit(const Sums& sums, int area, double epsilon) {
        using Signed = std::make_signed_t<Sum>;
        const GuidedSums<Signed> named = {Signed(sums[0]), Signed(sums[1]), Signed(sums[2]), Signed(sums[3])};
        const GuidedLine line = fit_line(named, area, epsilon, flat_level);
        return {line.a, line.b};
    }
};

struct ColourModel {
    // terms() has to list its products in this order, as fit() finds them by these names.
    enum Term { I1, I2, I3, P, I1I1, I1I2, I1I3, I2I2, I2I3, I3I3, I1P, I2P, I3P, term_count };
    using Sum = uint64_t;                  // nothing limits its slopes, and its radius is as wide as a face
    using Sums = Terms<Sum, term_count>;
    static constexpr size_t channels = 3;
    static constexpr int least = 0, most = 255;

    static Sums terms(const std::array<uint8_t, 4>& pixel) {
        const Sum i1 = pixel[0], i2 = pixel[1], i3 = pixel[2], p = pixel[3];
        return {i1, i2, i3, p, i1 * i1, i1 * i2, i1 * i3, i2 * i2, i2 * i3, i3 * i3, i1 * p, i2 * p, i3 * p};
    }
    static std::array<int32_t, 4> fit(const Sums& sums, int area, double epsilon) {
        // An input that is all 0 or all 255 needs no fit, and skipping it keeps the line exact:
        // 255 gives slopes of 0 and the offset 4080, which is 255 in Q4.
        if (sums[P] == 0 || sums[P] >= Sum(area) * flat_level) return {0, 0, 0, int32_t(16 * sums[P] / Sum(area))};
        const double share = 1.0 / area;
        const auto mean = [&](Term term) { return share * double(sums[term]); };
        const auto covariance = [&](Term product, Term a, Term b) { return mean(product) - mean(a) * mean(b); };
        // Epsilon is added to the variances alone. It outweighs small ones, which pulls the slopes
        // towards 0 and the result towards the mean.
        const double s11 = covariance(I1I1, I1, I1) + epsilon, c12 = covariance(I1I2, I1, I2);
        const double s22 = covariance(I2I2, I2, I2) + epsilon, c13 = covariance(I1I3, I1, I3);
        const double s33 = covariance(I3I3, I3, I3) + epsilon, c23 = covariance(I2I3, I2, I3);
        const double cp1 = covariance(I1P, I1, P), cp2 = covariance(I2P, I2, P), cp3 = covariance(I3P, I3, P);

        // The guide's covariances are inverted by their cofactors. A determinant within the rounding is none.
        const double m11 = s22 * s33 - c23 * c23, m12 = c23 * c13 - c12 * s33, m13 = c12 * c23 - s22 * c13;
        const double m22 = s11 * s33 - c13 * c13, m23 = c12 * c13 - s11 * c23, m33 = s11 * s22 - c12 * c12;
        const double t1 = s11 * m11, t2 = c12 * m12, t3 = c13 * m13, determinant = t3 + (t1 + t2);
        const double rounding = (std::abs(t1) + std::abs(t2) + std::abs(t3)) * 1e-15;
        // With k = 0 the slopes are 0 and the offset is the input's mean, so a window whose
        // covariances can't be inverted is averaged.
        const double k = std::abs(determinant) > rounding ? 1 / determinant : 0;
        const auto slope = [&](double a, double b, double c) {
            return cp3 * (c * k) + (cp1 * (a * k) + cp2 * (b * k));
        };
        const double a1 = slope(m11, m12, m13), a2 = slope(m12, m22, m23), a3 = slope(m13, m23, m33);
        const double offset = mean(P) - (mean(I3) * a3 + (mean(I1) * a1 + mean(I2) * a2));
        return {to_int(a1 * 1024), to_int(a2 * 1024), to_int(a3 * 1024), to_int(offset * 16)};
    }
};

cv::Rect area_to_filter(const __tag_rect* roi, cv::Size size) {
    if (!roi) return {{0, 0}, size};
    // Tested before the bounds, so an empty or inverted ROI yields an empty area wherever it lies,
    // and filter returns with nothing written.
    if (roi->right <= roi->left || roi->bottom <= roi->top) return {};
    require(roi->left >= 0 && roi->top >= 0 && roi->right <= size.width && roi->bottom <= size.height, bad_argument);
    return as_rect(*roi);
}

// Two passes, one drawing on the other: the lines of a row are fitted when the windows over the lines reach it. By
// then every row that is overwritten has been read.
template <class Model>
void filter(MemMgrHandle memory, const KVIMOFFSCREEN& guide, const KVIMOFFSCREEN& input, int radius,
            const __tag_rect* roi, const KVIMOFFSCREEN& output, double epsilon) {
    constexpr size_t channels = Model::channels;
    using Sum = typename Model::Sum;
    using Signed = std::make_signed_t<Sum>;
    using Pixel = std::array<uint8_t, channels + 1>;
    using Line = std::array<int32_t, channels + 1>;
    using LineSums = Terms<Sum, channels + 1>;

    const cv::Size size = frame_size(guide);
    require(frame_size(input) == size && frame_size(output) == size, bad_argument);
    // Has to come before the window's area is computed, which would overflow an int from radius
    // 23170 on.
    require(radius >= 0 && radius <= largest_radius, bad_argument);
    std::array<ByteChannel, channels + 1> in;
    for (size_t i = 0; i < channels; ++i) in[i] = channel_of(guide, int(i));
    in[channels] = channel_of(input, 0);
    const ByteChannel out = channel_of(output, 0);
    const cv::Rect area = area_to_filter(roi, size);
    if (area.empty()) return;

    const int window = (2 * radius + 1) * (2 * radius + 1);
    // The first pass may draw on pixels outside the ROI, up to the image's edge; the second has
    // lines for the ROI alone.
    WindowSums<typename Model::Sums, Pixel> statistics(memory, radius, area, {{0, 0}, size});
    WindowSums<LineSums, Line> lines(memory, radius, area, area);
    const auto read_pixels = [&](int y, int left, std::span<Pixel> pixels) {
        for (size_t i = 0; i <= channels; ++i) {
            const ByteChannel channel = in[i];
            for (size_t x = 0; x < pixels.size(); ++x) pixels[x][i] = channel.of_pixel(y, left + int(x));
        }
    };
    // Ignores the place it is given: each call moves statistics on by one row, so it counts on
    // being called once for each row, from the top down.
    const auto fit_lines = [&](int, int, std::span<Line> row) {
        statistics.next_row(read_pixels, [](const Pixel& pixel) { return Model::terms(pixel); });
        for (int x = 0; x < area.width; ++x) row[size_t(x)] = Model::fit(statistics[x], window, epsilon);
    };
    const auto terms_of_line = [](const Line& line) {
        LineSums terms;
        // A negative slope wraps in the unsigned sum and comes back when the total is read as
        // Signed: −3 and 5 add up to 2.
        for (size_t i = 0; i <= channels; ++i) terms[i] = Sum(line[i]);
        return terms;
    };

    for (int y = area.y; y < area.br().y; ++y) {
        lines.next_row(fit_lines, terms_of_line);
        for (int x = area.x; x < area.br().x; ++x) {
            const LineSums sums = lines[x - area.x];
            // Offsets go from Q4 to Q10 to join the slopes. Mean slope 512 and mean offset 80 with
            // guide value 100 give 5120 + 51200 = 56320, and >> 10 makes 55, that is 0.5 · 100 +
            // 5.
            Signed level_q10 = Signed(sums[channels]) / window * 64;
            for (size_t i = 0; i < channels; ++i) level_q10 += Signed(sums[i]) / window * in[i].of_pixel(y, x);
            // For the gray model a negative result is stored as its two's complement byte, −3 as
            // 253.
            out(y, x) = uint8_t(std::clamp<Signed>(level_q10 >> 10, Model::least, Model::most));
        }
    }
}
}

void QHDRP_GuidedFilter(MemMgrHandle memory, const KVIMOFFSCREEN& guide, const KVIMOFFSCREEN& input, int radius,
                        const __tag_rect* roi, const KVIMOFFSCREEN& output, double epsilon) {
    const auto run = radius <= largest_radius_in_32_bits ? filter<GrayModel<uint32_t>> : filter<GrayModel<uint64_t>>;
    run(memory, guide, input, radius, roi, output, epsilon);
}

void QHDRP_GuidedFilterColor(MemMgrHandle memory, const KVIMOFFSCREEN& guide, const KVIMOFFSCREEN& input, int radius,
                             const __tag_rect* roi, const KVIMOFFSCREEN& output, double epsilon) {
    // An epsilon of 0.9 becomes 0, which leaves a window of uniform guide to the determinant test
    // in fit().
    filter<ColourModel>(memory, guide, input, radius, roi, output, std::trunc(epsilon));
}
