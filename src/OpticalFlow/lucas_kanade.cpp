#include "OpticalFlow/lucas_kanade.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include <opencv2/core/hal/intrin.hpp>

#include "OpticalFlow/corners.h"
#include "OpticalFlow/descriptor.h"
#include "common/fixed_point.h"

namespace {
constexpr int most_steps = 10;
constexpr int weakest_corner = 20;
constexpr double least_determinant = 256;

// One level of the two pyramids, and the point there.
struct Level {
    In8 reference;
    View<const int8_t> gradient_x, gradient_y;
    In8 frame;
    cv::Point at;
    int radius;
};

// Part of the square around a point, as offsets from it; right and bottom lie just outside.
struct Window {
    int left, top, right, bottom;
    int pixels() const { return (right - left) * (bottom - top); }
};

// What is inside the image both around the point and around `there`, which needs so many pixels more to the right
// and below.
Window shared_window(const Level& level, cv::Point there, int more) {
    const cv::Point at = level.at;
    const Window window = {-std::min({level.radius, at.x, there.x}), -std::min({level.radius, at.y, there.y}),
                           std::min(level.radius + 1, level.frame.cols - std::max(at.x, there.x + more)),
                           std::min(level.radius + 1, level.frame.rows - std::max(at.y, there.y + more))};
    INVARIANT(window.left < window.right && window.top < window.bottom);
    return window;
}

// Means over the window of the gradients' products: [a b; b d].
struct Hessian {
    double a, b, d;
    double determinant() const { return a * d - b * b; }
};

// Eight neighbouring pixels.
using Eight = cv::v_int16x8;
Eight eight(const uint8_t& first) { return cv::v_reinterpret_as_s16(cv::v_load_expand(&first)); }
Eight eight(const int8_t& first) { return cv::v_load_expand(&first); }

// Means over the window of some values times the two gradients. values(y, x) gives eight, from that offset on: those
// beyond the window's right edge are dropped.
template <class Values> cv::Point2d mean_along_gradients(const Level& level, const Window& window, Values&& values) {
    const cv::Point at = level.at;
    cv::v_int32x4 along_x = cv::v_setzero_s32(), along_y = along_x;
    for (int x = window.left; x < window.right; x += 8) {
        const Eight inside = Eight(0, 1, 2, 3, 4, 5, 6, 7) < cv::v_setall_s16(int16_t(window.right - x));
        for (int y = window.top; y < window.bottom; ++y) {
            const Eight value = values(y, x) & inside;
            along_x = cv::v_dotprod_fast(value, eight(level.gradient_x(at.y + y, at.x + x)), along_x);
            along_y = cv::v_dotprod_fast(value, eight(level.gradient_y(at.y + y, at.x + x)), along_y);
        }
    }
    const double pixels = window.pixels();
    return {cv::v_reduce_sum(along_x) / pixels, cv::v_reduce_sum(along_y) / pixels};
}

Hessian calcHessianMatrix(const Level& level) {
    const auto row_of = [&](View<const int8_t> gradient) {
        return mean_along_gradients(level, shared_window(level, level.at, 0),
                                    [&](int y, int x) { return eight(gradient(level.at.y + y, level.at.x + x)); });
    };
    const cv::Point2d upper = row_of(level.gradient_x), lower = row_of(level.gradient_y);
    return {upper.x, upper.y, lower.y};
}

// The difference between the images, along the gradients. `there`: the point's place in the frame, in whole pixels.
cv::Point2d calcMatrixB(const Level& level, cv::Point there) {
    return mean_along_gradients(level, shared_window(level, there, 0), [&](int y, int x) {
        return eight(level.reference(level.at.y + y, level.at.x + x)) - eight(level.frame(there.y + y, there.x + x));
    });
}

// The same in 1/16 px, between four pixels.
cv::Point2d calcMatrixB_Fixed(const Level& level, cv::Point there) {
    const cv::Point whole(there.x >> 4, there.y >> 4);
    const Eight across = cv::v_setall_s16(int16_t(there.x & 15)), down = cv::v_setall_s16(int16_t(there.y & 15));
    const auto between_columns = [&](int y, int x) {   // Q4
        const Eight left = eight(level.frame(y, x)), right = eight(level.frame(y, x + 1));
        return (left << 4) + cv::v_mul_wrap(across, right - left);
    };
    return mean_along_gradients(level, shared_window(level, whole, 1), [&](int y, int x) {
        const Eight top = between_columns(whole.y + y, whole.x + x);
        const Eight bottom = between_columns(whole.y + y + 1, whole.x + x);
        // Q8, up to 65288: it fits only without a sign.
        const Eight fine = cv::v_add_wrap((top << 4) + cv::v_setall_s16(8), cv::v_mul_wrap(down, bottom - top));
        const Eight value = cv::v_reinterpret_as_s16(cv::v_reinterpret_as_u16(fine) >> 4);
        return (eight(level.reference(level.at.y + y, level.at.x + x)) << 4) - value;
    }) / 16;
}

// The step that would bring the images together if their light changed evenly around the point.
cv::Point2d step_towards(const Hessian& h, cv::Point2d mismatch) {
    const double determinant = h.determinant();
    return {h.d / determinant * mismatch.x - h.b / determinant * mismatch.y,
            h.a / determinant * mismatch.y - h.b / determinant * mismatch.x};
}

bool both_below(double limit, cv::Point2d p) { return std::abs(p.x) < limit && std::abs(p.y) < limit; }

// Moves the point by whole pixels. False: lost.
bool follow_coarsely(const Level& level, cv::Point& moved) {
    const Hessian h = calcHessianMatrix(level);
    if (std::abs(h.determinant()) < least_determinant) return false;
    const auto inside = [&] {
        const cv::Point there = level.at + moved;
        return there.x >= 1 && there.x < level.frame.cols - 1 && there.y >= 1 && there.y < level.frame.rows;
    };
    const cv::Point start = moved;
    for (int i = 0; i < most_steps; ++i) {
        const cv::Point2d step = step_towards(h, calcMatrixB(level, level.at + moved));
        moved = {int(std::round(moved.x + step.x)), int(std::round(moved.y + step.y))};
        if (!inside() || both_below(0.4, step)) break;
    }
    return inside() && (both_below(level.radius, moved - start) || both_below(level.radius, moved));
}

// The same by 1/16 px.
bool follow_finely(const Level& level, cv::Point& moved) {
    const Hessian h = calcHessianMatrix(level);
    if (std::abs(h.determinant()) < least_determinant) return false;
    const auto whole = [](cv::Point p) { return cv::Point(p.x >> 4, p.y >> 4); };
    const auto inside = [&] {
        const cv::Point there = whole(level.at * 16 + moved);
        return there.x >= 3 && there.x < level.frame.cols - 3 && there.y >= 3 && there.y <= level.frame.rows - 3;
    };
    const cv::Point start = moved;
    for (int i = 0; i < most_steps; ++i) {
        const cv::Point2d step = step_towards(h, calcMatrixB_Fixed(level, level.at * 16 + moved));
        moved += cv::Point(to_int(16 * step.x + 0.5), to_int(16 * step.y + 0.5));
        if (!inside() || both_below(0.04, step)) break;
    }
    return inside() && (both_below(level.radius, whole(moved - start)) || both_below(level.radius, whole(moved)));
}

bool is_corner(const Level& level) {
    const cv::Point at = level.at;
    if (at.x < 2 || at.y < 2 || at.x >= level.frame.cols - 2 || at.y > level.frame.rows - 2) return false;
    const Hessian h = calcHessianMatrix(level);
    return weaker_direction(int(h.a), int(h.b), int(h.d)) >= weakest_corner;
}
}

TrackedPoint calcOnePointOffsetXY(const TrackerContext& tracker, const Pyramid& frame, int radius, cv::Point2f from,
                                  const Descriptor& descriptor) {
    const TrackedPoint lost = {from, -1, descriptor};
    const cv::Point at(int(std::round(from.x)), int(std::round(from.y)));
    const auto level = [&](int i) {
        return Level{tracker.reference[i], tracker.gradient_x[i], tracker.gradient_y[i], frame[i],
                     {at.x >> i, at.y >> i}, radius};
    };
    if (!is_corner(level(0))) return lost;

    cv::Point moved;
    for (int i = tracker.levels - 1; i > 0; --i) {
        if (!follow_coarsely(level(i), moved)) return lost;
        moved *= 2;
    }
    moved *= 16;
    if (!follow_finely(level(0), moved)) return lost;

    const cv::Point there = at * 16 + moved;
    const Descriptor found = calcBinaryDescriptor(frame[0], {there.x >> 4, there.y >> 4});
    const cv::Point2f to(from.x + float(moved.x) / 16, from.y + float(moved.y) / 16);
    return {to, calcHammingDistance(descriptor, found), found};
}
