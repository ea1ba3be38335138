/*
 * Smooths an image along the edges of a guide: in the window around a pixel a line from guide to
 * image is fitted, the lines of neighbouring windows are averaged, and the mean line is either
 * evaluated at the guide's level or handed out as coefficients. Both entry points share each_line
 * and differ in the fit and the receiver they pass to it.
 */
#include "dkr/tone/guided_filter.h"

#include <algorithm>

#include <opencv2/imgproc.hpp>

#include "common/fixed_point.h"
#include "common/guided_line.h"
#include "common/parallel.h"
#include "common/view.h"

namespace {
using Sums = GuidedSums<int32_t>;
using Line = GuidedLine;
constexpr int flat_level = 2 * 255;

// The type of epsilon goes through to fit_line: the filter passes a double, the coefficients a
// float.
template <class Real> Line fit(const Sums& sum, int n, Real epsilon) { return fit_line(sum, n, epsilon, flat_level); }

Line fit_integer(const Sums& sum, int n) {   // Q8 both
    if (sum.p < 1 || sum.p >= flat_level * n) return {0, sum.p / n * 256};
    const int32_t I = sum.I / n, p = sum.p / n;
    // The 5 keeps the divisor above zero where the guide is even. With both means at 100, a
    // covariance of 64 and a variance of 123, the slope is 64 * 256 / 128 = 128 and the offset
    // 12800, so a guide level of 120 yields 110.
    const int32_t a = quotient((sum.Ip / n - p * I) * 256, sum.II / n - I * I + 5);
    return {a, p * 256 - a * I};
}

cv::Mat1i window_sums(const cv::Mat& image, int radius) {
    cv::Mat1i sums;
    // Gives sums, not means. Replicated borders keep the number of samples at n up to the edges.
    cv::boxFilter(image, sums, CV_32S, {2 * radius + 1, 2 * radius + 1}, {-1, -1}, false, cv::BORDER_REPLICATE);
    return sums;
}

// Calls each(y, x, line) with the mean of the lines around each pixel of the area. Lines are fitted in its columns,
// and in the rows given.
template <class Fit, class Each>
void each_line(const cv::Mat& guide, const cv::Mat& in, int radius, cv::Rect area, cv::Range fitted, Fit&& line_for,
               Each&& each) {
    const int n = (2 * radius + 1) * (2 * radius + 1);
    parallel_strips(area.height, [&](int from, int to) {
        from += area.y;
        to += area.y;
        // A strip needs lines radius rows beyond it, and those need pixels another radius further:
        // rows 100 to 119 with radius 2 take lines from 98 and pixels from 96. Without these
        // margins the borders between strips would show in the result.
        const cv::Range lines(std::max(from - radius, fitted.start), std::min(to + radius, fitted.end));
        const cv::Range read(std::max(lines.start - radius, 0), std::min(lines.end + radius, guide.rows));
        cv::Mat I, p;
        guide.rowRange(read).convertTo(I, CV_32S);
        in.rowRange(read).convertTo(p, CV_32S);
        const cv::Mat1i sum_I = window_sums(I, radius), sum_p = window_sums(p, radius);
        const cv::Mat1i sum_Ip = window_sums(I.mul(p), radius), sum_II = window_sums(I.mul(I), radius);

        cv::Mat1i a(lines.size(), area.width), b(a.size());
        for (int y = 0; y < a.rows; ++y)
            for (int x = 0; x < a.cols; ++x) {
                const int row = y + lines.start - read.start, column = x + area.x;
                const Sums sums = {sum_I(row, column), sum_p(row, column), sum_Ip(row, column), sum_II(row, column)};
                const Line line = line_for(sums, n);
                a(y, x) = line.a;
                b(y, x) = line.b;
            }
        const cv::Mat1i sum_a = window_sums(a, radius), sum_b = window_sums(b, radius);
        for (int y = from; y < to; ++y)
            for (int x = 0; x < area.width; ++x)
                each(y, x + area.x, Line{sum_a(y - lines.start, x) / n, sum_b(y - lines.start, x) / n});
    });
}

cv::Rect or_whole(cv::Rect area, const cv::Mat& image) { return area.empty() ? cv::Rect({}, image.size()) : area; }
}

void kvim_guided_filter_mt(const cv::Mat& guide, const cv::Mat& in, int radius, cv::Mat& out, double epsilon,
                           GuidedMode mode, cv::Rect area) {
    // Strips run in parallel and read rows beyond their own, so filtering in place would mix in
    // samples already filtered.
    const cv::Mat unfiltered = in.data == out.data ? in.clone() : in;
    const In8 I = guide;
    const OutS16 filtered = out;
    area = or_whole(area, guide);
    const cv::Range fitted(std::max(area.y - radius, 0), std::min(area.br().y + radius, guide.rows));
    // The floating fit has its slope in Q10 and its offset in Q4, hence the shift by 6; the
    // integer one has Q8 for both.
    if (mode == GuidedMode::floating)
        each_line(guide, unfiltered, radius, area, fitted, [&](const Sums& sum, int n) { return fit(sum, n, epsilon); },
                  [&](int y, int x, Line line) { filtered(y, x) = int16_t(((line.b << 6) + line.a * I(y, x)) >> 10); });
    else
        each_line(guide, unfiltered, radius, area, fitted, fit_integer,
                  [&](int y, int x, Line line) { filtered(y, x) = int16_t((line.b + line.a * I(y, x)) >> 8); });
}

void kvim_guided_filter_coef(const cv::Mat& guide, const cv::Mat& in, int radius, cv::Mat& slope, cv::Mat& offset,
                             float epsilon, cv::Rect area) {
    const OutS16 a = slope;
    const View<int32_t> b = offset;
    area = or_whole(area, guide);
    const auto line_for = [&](const Sums& sum, int n) { return fit(sum, n, epsilon); };
    // Lines are fitted in the area's own rows alone, while the filter above also takes up to
    // radius rows around it. The factor 64 brings the offset from Q4 to the slope's Q10, and the
    // slope is cut off just below 32.
    each_line(guide, in, radius, area, {area.y, area.br().y}, line_for, [&](int y, int x, Line line) {
        a(y, x) = int16_t(std::min(line.a, 32767));
        b(y, x) = line.b * 64;
    });
}
