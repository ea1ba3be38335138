/*
 * Finds a homography by trial: four random pairs are drawn, checked for shape, fitted exactly, and
 * judged by how many of all pairs they explain. The best model so far also shortens the search, as
 * more agreement means fewer draws are needed. At the end the same kernel that fitted four pairs
 * fits all that agreed.
 */
#include "brivex/ransac.h"

#include <algorithm>
#include <array>
#include <cfloat>
#include <cmath>
#include <random>

namespace {
// Twice the area of the triangle, signed by its direction.
double turn(cv::Point2d a, cv::Point2d b, cv::Point2d c) { return (b - a).cross(c - a); }

// Whether the last point lies on a line with two others.
bool on_a_line(Points points) {
    const cv::Point2d last = points.back();
    for (size_t j = 1; j + 1 < points.size(); ++j)
        for (size_t l = 0; l < j; ++l) {
            const cv::Point2d a = cv::Point2d(points[j]) - last, b = cv::Point2d(points[l]) - last;
            // The tolerance grows with the distances, so the test doesn't depend on scale alone. A
            // point equal to the last has a cross product of 0 and counts as on a line.
            if (std::abs(a.cross(b)) <= FLT_EPSILON * (std::abs(a.x) + std::abs(a.y) + std::abs(b.x) + std::abs(b.y)))
                return true;
        }
    return false;
}

// Expects h(2, 2) to be 1, as the kernel leaves it, and a mask as long as the pairs. Where w is 0
// the error is infinite or NaN, and the pair doesn't agree.
int mark_inliers(const RansacParams& params, Points from, Points to, const cv::Matx33d& model,
                 std::vector<uint8_t>& mask) {
    const cv::Matx33f h = model;
    int count = 0;
    for (size_t i = 0; i < from.size(); ++i) {
        const float x = from[i].x, y = from[i].y, w = h(2, 0) * x + h(2, 1) * y + 1;
        const float dx = (h(0, 0) * x + h(0, 1) * y + h(0, 2)) / w - to[i].x;
        const float dy = (h(1, 0) * x + h(1, 1) * y + h(1, 2)) / w - to[i].y;
        mask[i] = dx * dx + dy * dy <= params.threshold * params.threshold;
        count += mask[i];
    }
    return count;
}

// How many samples it takes to have drawn, with the wanted confidence, one without a wrong pair.
int iterations_needed(const RansacParams& params, size_t pairs, int inliers, int most) {
    // With 80 of 100 pairs right, four are right together with 0.8^4 = 0.41, so a draw fails with
    // 0.59. At a confidence of 0.995 that takes log(0.005) / log(0.59), about 10 draws.
    const float right = 1 - float(pairs - size_t(inliers)) / float(pairs), some_wrong = 1 - std::pow(right, 4.0f);
    // No wrong pairs are left, and 0 ends the search.
    if (some_wrong <= FLT_MIN) return 0;
    const double all = std::log(std::max(1 - double(params.confidence), double(FLT_MIN)));
    const double each = std::log(double(some_wrong));
    // The result never exceeds the former limit, so the search can only get shorter.
    return each < 0 && all > each * most ? int(std::lrint(all / each)) : most;
}
}

bool brivex_check_subset(Points from, Points to) {
    if (on_a_line(from) || on_a_line(to)) return false;
    if (from.size() != 4) return true;
    constexpr size_t triples[4][3] = {{0, 1, 2}, {1, 2, 3}, {0, 2, 3}, {0, 1, 3}};
    const auto mirrored = [&](const size_t (&t)[3]) {
        return turn(from[t[0]], from[t[1]], from[t[2]]) * turn(to[t[0]], to[t[1]], to[t[2]]) < 0;
    };
    const auto count = std::ranges::count_if(triples, mirrored);
    // A triangle is mirrored when its turn changes sign. Four triangles that all keep their
    // direction, or all change it, are consistent; a mixture is not.
    return count == 0 || count == 4;
}

bool brivex_homography_kernel(Points from, Points to, cv::Matx33d& model) {
    struct Frame { cv::Point2d centre, scale; };   // in which the points lie around 0, at a distance of 1
    const auto frame_of = [](Points points, Frame& frame) {
        const double count = double(points.size());
        cv::Point2d sum, spread;
        for (const cv::Point2f& p : points) sum += cv::Point2d(p);
        frame.centre = sum / count;
        for (const cv::Point2f& p : points)
            spread += cv::Point2d(std::abs(p.x - frame.centre.x), std::abs(p.y - frame.centre.y));
        frame.scale = {count / spread.x, count / spread.y};
        // Points that share one x or one y have no spread on that axis. The scale is then useless,
        // and the kernel stops before using it.
        return std::min(spread.x, spread.y) >= DBL_EPSILON;
    };
    Frame a, b;
    if (!frame_of(from, a) || !frame_of(to, b)) return false;

    // Each pair adds two equations that are linear in the nine entries. Summing their products
    // keeps the system at 9 x 9 for any number of pairs.
    cv::Matx<double, 9, 9> squares;
    for (size_t i = 0; i < from.size(); ++i) {
        const double X = (from[i].x - a.centre.x) * a.scale.x, Y = (from[i].y - a.centre.y) * a.scale.y;
        const double x = (to[i].x - b.centre.x) * b.scale.x, y = (to[i].y - b.centre.y) * b.scale.y;
        const cv::Vec<double, 9> across = {X, Y, 1, 0, 0, 0, -x * X, -x * Y, -x};
        const cv::Vec<double, 9> down = {0, 0, 0, X, Y, 1, -y * X, -y * Y, -y};
        squares += across * across.t() + down * down.t();
    }
    cv::Mat values, vectors;
    cv::eigen(squares, values, vectors);
    // OpenCV sorts eigenvalues downwards, so row 8 is the unit vector that comes closest to
    // solving all equations.
    const cv::Matx33d found(vectors.ptr<double>(8));   // of the smallest eigenvalue
    const cv::Matx33d to_frame(a.scale.x, 0, -a.centre.x * a.scale.x, 0, a.scale.y, -a.centre.y * a.scale.y, 0, 0, 1);
    const cv::Matx33d from_frame(1 / b.scale.x, 0, b.centre.x, 0, 1 / b.scale.y, b.centre.y, 0, 0, 1);
    // Read from the right: into the frame of the first points, across, and out of the frame of the
    // second.
    const cv::Matx33d h = from_frame * found * to_frame;
    model = h * (1 / h(2, 2));
    return true;
}

bool brivex_ransac_homography(const RansacParams& params, Points from, Points to, cv::Matx33d& model,
                              std::vector<uint8_t>& mask) {
    const size_t n = from.size();
    if (n < 4) return false;
    // Four pairs leave nothing to vote on: all are marked, and the kernel alone decides.
    if (n == 4) {
        mask.assign(4, 1);
        return brivex_homography_kernel(from, to, model);
    }

    // Made anew with its default seed in each call, which is what makes results repeatable.
    std::minstd_rand random;
    std::array<cv::Point2f, 4> some_from, some_to;
    const auto draw = [&] {
        std::array<size_t, 4> drawn;
        for (size_t i = 0; i < 4; ++i) {
            // Draws again until the index is new; with n above 4 there is one to find.
            do drawn[i] = random() % n;
            while (std::find(drawn.begin(), drawn.begin() + i, drawn[i]) != drawn.begin() + i);
            some_from[i] = from[drawn[i]];
            some_to[i] = to[drawn[i]];
        }
        return brivex_check_subset(some_from, some_to);
    };

    int best_count = 0, limit = params.iterations;
    cv::Matx33d tried;
    std::vector<uint8_t> agrees(n);
    for (int i = 0; i < limit; ++i) {
        int rejected = 0;
        while (rejected < 10 && !draw()) ++rejected;
        // Ten unusable draws in a row end the search, but a model found earlier still counts.
        if (rejected == 10) break;
        if (!brivex_homography_kernel(some_from, some_to, tried)) continue;
        const int count = mark_inliers(params, from, to, tried, agrees);
        // Needs at least 4 pairs and more than the best so far; among equals the first stays.
        if (count <= std::max(best_count, 3)) continue;
        best_count = count;
        mask = agrees;
        model = tried;
        limit = iterations_needed(params, n, count, limit);
    }
    if (best_count < 4) return false;

    std::vector<cv::Point2f> all_from, all_to;
    for (size_t i = 0; i < n; ++i)
        if (mask[i]) {
            all_from.push_back(from[i]);
            all_to.push_back(to[i]);
        }
    // Should this fit fail, the model from the best four pairs stands.
    brivex_homography_kernel(all_from, all_to, model);
    return true;
}
