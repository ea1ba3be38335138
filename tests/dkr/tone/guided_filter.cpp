/*
 * Holds the guided filter to exact equality with a slow reference that follows the definition
 * pixel by pixel. draw makes a guide and an input, mean_line works out the averaged slope A and
 * offset B for one pixel, and the tests compare either filtered pixels or the coefficients
 * themselves. In the first test the reference reads the original input, because the filter
 * overwrites its own copy in place.
 */
#include <gtest/gtest.h>

#include "common/view.h"
#include "dkr/tone/guided_filter.h"

namespace {
struct Inputs {
    cv::Mat guide, in;
};

// Edges in the guide, and an input that follows them in places only. The right part is bright beyond 8 bits.
Inputs draw(cv::Size size, int brightest) {
    Inputs made = {cv::Mat(size, CV_8UC1), cv::Mat(size, CV_16SC1)};
    cv::RNG random(3);
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x) {
            const bool upper = (x / 5 + y / 7) % 2;
            made.guide.at<uint8_t>(y, x) = uint8_t((upper ? 180 : 40) + random.uniform(0, 20));
            // The zero columns give windows with a sum of 0, and a brightest of 700 gives windows
            // with a mean of 510 or more, so both special cases of mean_line occur.
            made.in.at<int16_t>(y, x) = int16_t(x > size.width * 3 / 4 ? brightest
                                                : x < 4                ? 0
                                                                       : (upper ? 90 : 200) + random.uniform(0, 40));
        }
    return made;
}

// For each pixel the mean of the lines around it, each from its own window; everything in the words of the definition.
template <class Real> void mean_line(const Inputs& in, int r, Real epsilon, bool floating, cv::Rect lines, int y, int x,
                                     int32_t& A, int32_t& B) {
    const int n = (2 * r + 1) * (2 * r + 1);
    A = B = 0;
    for (int wy = y - r; wy <= y + r; ++wy)
        for (int wx = x - r; wx <= x + r; ++wx) {
            // The centre of a window is kept within lines, whereas its samples are clamped to the
            // image: a window at the edge of an area still reads pixels outside the area, and
            // pixels at the image's border count repeatedly.
            const int ly = std::clamp(wy, lines.y, lines.br().y - 1), lx = std::clamp(wx, lines.x, lines.br().x - 1);
            int32_t I = 0, p = 0, Ip = 0, II = 0;
            for (int sy = ly - r; sy <= ly + r; ++sy)
                for (int sx = lx - r; sx <= lx + r; ++sx) {
                    const int cy = std::clamp(sy, 0, in.guide.rows - 1), cx = std::clamp(sx, 0, in.guide.cols - 1);
                    const int i = in.guide.at<uint8_t>(cy, cx),
                              v = in.in.depth() == CV_8U ? in.in.at<uint8_t>(cy, cx) : in.in.at<int16_t>(cy, cx);
                    I += i, p += v, Ip += i * v, II += i * i;
                }
            // Such windows give no slope, just their mean. For r = 2, n is 25 and the upper limit
            // is a sum of 12750.
            const bool averaged = p < 1 || p >= 510 * n;
            if (floating) {
                const Real k = Real(1) / Real(n), mI = k * Real(I), mp = k * Real(p);
                const Real a = (k * Real(Ip) - mI * mp) / (k * Real(II) - mI * mI + epsilon), b = mp - mI * a;
                // Fixed point: the slope is scaled by 1024 and the offset by 16. The limits keep
                // them within 32768 and 65536, so the sums over all windows fit 32 bits.
                A += averaged ? 0 : int32_t(std::clamp<Real>(a, -32, 32) * 1024);
                B += averaged ? 16 * p / n : int32_t(std::clamp<Real>(b, -4096, 4096) * 16);
            } else {
                // Each division truncates, so the order of operations is part of the result. A and
                // B are both scaled by 256 here, and 5 is added to the variance where the other
                // branch adds epsilon.
                const int mI = I / n, mp = p / n, v = II / n - mI * mI + 5,
                          a = averaged || !v ? 0 : (Ip / n - mp * mI) * 256 / v;
                A += a;
                B += averaged ? mp * 256 : mp * 256 - a * mI;
            }
        }
    A /= n;
    B /= n;
}
}

TEST(GuidedFilter, EqualsTheDirectLoop) {
    // Radius 8 on 9 rows has windows taller than the image. Radius 0 makes each window a single
    // pixel, whose variance is 0, so that only epsilon keeps the division defined.
    const struct { cv::Size size; int radius; GuidedMode mode; cv::Rect area; } cases[] = {
        {{70, 50}, 2, GuidedMode::floating, {}},
        {{33, 97}, 5, GuidedMode::floating, {}},
        {{40, 9}, 8, GuidedMode::floating, {}},
        {{5, 3}, 0, GuidedMode::floating, {}},
        {{70, 50}, 2, GuidedMode::integer, {}},
        {{70, 70}, 3, GuidedMode::floating, {10, 20, 31, 45}},
    };
    for (const auto& c : cases) {
        const bool floating = c.mode == GuidedMode::floating;
        const Inputs in = draw(c.size, floating ? 700 : 250);
        cv::Mat out = in.in.clone();
        kvim_guided_filter_mt(in.guide, out, c.radius, out, 4.0, c.mode, c.area);
        const cv::Rect area = c.area.empty() ? cv::Rect({}, c.size) : c.area;
        // Lines reach a radius beyond the area in rows, within the image, but not in columns. Area
        // {10, 20, 31, 45} with radius 3 uses rows 17 to 67 and columns 10 to 40.
        const int top = std::max(area.y - c.radius, 0), bottom = std::min(area.br().y + c.radius, c.size.height);
        for (int y = 0; y < out.rows; ++y)
            for (int x = 0; x < out.cols; ++x) {
                int expected = in.in.at<int16_t>(y, x);
                if (area.contains({x, y})) {
                    int32_t A, B;
                    mean_line(in, c.radius, 4.0, floating, {area.x, top, area.width, bottom - top}, y, x, A, B);
                    const int I = in.guide.at<uint8_t>(y, x);
                    // The factor 64 brings B from a scale of 16 up to the 1024 of A, which the
                    // shift by 10 takes off again.
                    expected = floating ? (64 * B + A * I) >> 10 : (B + A * I) >> 8;
                }
                ASSERT_EQ(out.at<int16_t>(y, x), expected)
                    << c.size << " radius " << c.radius << " at " << x << ", " << y;
            }
    }
}

TEST(GuidedFilter, GivesTheLinesThemselves) {
    Inputs in = draw({60, 70}, 128);
    in.in.convertTo(in.in, CV_8U);
    cv::Mat slope(in.in.size(), CV_16SC1), offset(in.in.size(), CV_32SC1);
    kvim_guided_filter_coef(in.guide, in.in, 8, slope, offset, 1.0f);
    for (int y = 0; y < slope.rows; y += 3)
        for (int x = 0; x < slope.cols; x += 2) {
            int32_t A, B;
            // The type of epsilon picks Real: float here, double in the test above. An exact
            // comparison depends on it.
            mean_line(in, 8, 1.0f, true, {0, 0, 60, 70}, y, x, A, B);
            ASSERT_EQ(slope.at<int16_t>(y, x), A);
            ASSERT_EQ(offset.at<int32_t>(y, x), 64 * B);
        }
}
