/*
 * Repeatedly fits a transform to five randomly drawn pairs, counts the pairs that agree with it
 * within one pixel, and keeps the plausible one with the most. Each improvement sets anew how many
 * rounds are needed. The winner is then fitted again to the pairs that agree with it. The random
 * numbers and the order of the pairs start afresh in each call, which makes results repeatable.
 */
#include "OpticalFlow/ransac.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "common/check.h"

namespace {
constexpr int sample_size = 5;
constexpr int most_rounds = 1000;
constexpr double degree = 3.14 / 180;

// Multiply with carry: the same numbers on every machine, from the start again in every fit.
class Random {
public:
    uint32_t operator()() {
        // The sign is part of the sequence: the first call computes -1 * 4164903690 + 4294967295
        // and returns 130063605. Read unsigned, the carry and so the later numbers would differ.
        const auto low = int64_t(int32_t(uint32_t(state)));   // signed
        state = uint64_t(low) * 4164903690u + (state >> 32);
        return uint32_t(state);
    }

private:
    uint64_t state = ~uint64_t{0};
};

// Whether a third point adds to what two others say about a transform.
bool on_one_line(cv::Point2f a, cv::Point2f b, cv::Point2f c) {
    const cv::Point2d u = c - a, v = b - a;
    // Compares the tangent of the angle at a with that of about one degree; the absolute dot
    // product also catches b and c on opposite sides. For u = (100, 1), v = (50, 0): 50 < 87, on a
    // line.
    return std::abs(u.cross(v)) < degree * std::abs(u.dot(v));
}

// Draws pairs that lie apart and not on a line, in both images. May return fewer than it should.
std::vector<PointPair> selectRansacSample(std::vector<int>& order, std::span<const PointPair> pairs, Random& random,
                                          int least_distance) {
    std::vector<PointPair> sample;
    const auto fits = [&](const PointPair& pair, cv::Point2f PointPair::* side) {
        const cv::Point2f c = pair.*side;
        for (size_t b = 0; b < sample.size(); ++b) {
            const cv::Point2f apart = c - sample[b].*side;
            if (double(std::abs(apart.x)) + double(std::abs(apart.y)) <= least_distance) return false;
            for (size_t a = 0; a < b; ++a)
                if (on_one_line(sample[a].*side, sample[b].*side, c)) return false;
        }
        return true;
    };
    for (size_t k = 0; k < pairs.size() && sample.size() < sample_size; ++k) {
        // A step of a Fisher-Yates shuffle: what lies before k is used up, so no pair is tried
        // twice in a call. It may start from whatever order the last round left.
        std::swap(order[k], order[k + random() % (pairs.size() - k)]);
        const PointPair& pair = pairs[order[k]];
        if (fits(pair, &PointPair::reference) && fits(pair, &PointPair::frame)) sample.push_back(pair);
    }
    return sample;
}

bool agrees(const Homography& transform, const PointPair& pair) {
    const cv::Point2d at = pair.reference;
    // Here the denominator nearly vanishes, so the pair is refused before the transform is
    // applied.
    if (std::abs(1 - transform.p[0] * at.x - transform.p[1] * at.y) < 1e-12) return false;
    const cv::Point2d off = transform(at) - cv::Point2d(pair.frame);
    return off.dot(off) <= 1;   // px²
}

cv::Vec2d vec(cv::Point2f p) { return {p.x, p.y}; }
}

int updateIterNum5(double share) {
    // Shares count in steps of 1/200, and those below a quarter as a quarter. For 0.5, log(0.01) /
    // log(1 - 0.03125) = 145.05 gives 145 rounds; for 1 the divisor is minus infinity and the
    // result 0.
    const int idx = std::max(int(200 * share + 0.5), 50) - 50;
    INVARIANT(0 <= idx && idx <= 150);
    const double w = (idx + 50) / 200.0;
    return int(std::min(std::floor(std::log(0.01) / std::log(1 - std::pow(w, sample_size))), double{most_rounds}));
}

bool checkPerspectivePlausible(cv::Size size, const Homography& transform) {
    const auto& [A, t, p] = transform;
    const double W = size.width, H = size.height;
    const double right = 1 - p[0] * W, bottom = 1 - p[1] * H, corner = right + bottom - 1;   // the denominators there
    // Written as a negation so that NaN fails too. Past this line the denominators at the corners
    // are positive.
    if (!(right > 0.05 && bottom > 0.05 && bottom * corner > 0.05 && right * corner > 0.05)) return false;

    struct Edge { double along, across, length; };   // where it goes, and how long it was, on one scale
    // Top, left, right and bottom edge. The difference of two mapped corners is multiplied by
    // their denominators and divided by the edge's length, which keeps the ratios. For the top:
    // ((A(0, 0) * W + t[0]) / right - t[0]) * right / W = A(0, 0) + p[0] * t[0].
    const Edge edges[] = {
        {A(0, 0) + p[0] * t[0], A(1, 0) + p[0] * t[1], right},
        {A(1, 1) + p[1] * t[1], A(0, 1) + p[1] * t[0], bottom},
        {right * A(1, 1) + p[1] * (A(1, 0) * W + t[1]), right * A(0, 1) + p[1] * (A(0, 0) * W + t[0]), right * corner},
        {bottom * A(0, 0) + p[0] * (A(0, 1) * H + t[0]), bottom * A(1, 0) + p[0] * (A(1, 1) * H + t[1]),
         bottom * corner},
    };
    return std::ranges::all_of(edges, [](const Edge& edge) {
        return edge.along > 0 && std::abs(edge.across) <= 4 * degree * edge.along &&
               edge.along > 0.95 * edge.length && edge.along < edge.length / 0.95;
    });
}

// Least squares of Q = A·P + t + (p·P)·Q. Taking the means away leaves no t; what A can't explain then gives p.
int calcPerspectiveMatrix(std::span<const PointPair> pairs, Homography& found) {
    if (pairs.size() < 4) return fit_too_few;
    const double share = 1.0 / double(pairs.size());
    cv::Vec2d mean_P, mean_Q, mean_PQ[2];        // PQ: P times x of Q, and times y
    for (const PointPair& pair : pairs) {
        const cv::Vec2d P = vec(pair.reference), Q = vec(pair.frame);
        mean_P += P * share;
        mean_Q += Q * share;
        for (int i = 0; i < 2; ++i) mean_PQ[i] += P * Q[i] * share;
    }
    cv::Matx22d P_P, PQ_P[2], PQ_PQ;             // covariances
    cv::Vec2d P_Q[2], PQ_Q;
    for (const PointPair& pair : pairs) {
        const cv::Vec2d P = vec(pair.reference) - mean_P, Q = vec(pair.frame) - mean_Q;
        P_P += P * P.t() * share;
        for (int i = 0; i < 2; ++i) {
            const cv::Vec2d PQ = vec(pair.reference) * double(i ? pair.frame.y : pair.frame.x) - mean_PQ[i];
            PQ_P[i] += PQ * P.t() * share;
            PQ_PQ += PQ * PQ.t() * share;
            P_Q[i] += P * Q[i] * share;
            PQ_Q += PQ * Q[i] * share;
        }
    }
    // Points on a line leave A undetermined; found still gets the shift between the means.
    if (std::abs(cv::determinant(P_P)) <= 1e-12) {
        found = {.t = mean_Q - mean_P};
        return fit_degenerate;
    }
    const cv::Matx22d inverse = P_P.inv();
    for (int i = 0; i < 2; ++i) {
        // Takes out what is linear in P, which leaves two equations for p alone.
        PQ_PQ -= PQ_P[i] * inverse * PQ_P[i].t();
        PQ_Q -= PQ_P[i] * inverse * P_Q[i];
    }
    // When these can't be solved, p = 0 makes the fit affine.
    found.p = std::abs(cv::determinant(PQ_PQ)) < 1e-12 ? cv::Vec2d() : PQ_PQ.inv() * PQ_Q;
    for (int i = 0; i < 2; ++i) {
        const cv::Vec2d row = inverse * (P_Q[i] - PQ_P[i].t() * found.p);
        found.A(i, 0) = row[0];
        found.A(i, 1) = row[1];
        // The means fulfil the equation themselves, which gives t once A and p are known.
        found.t[i] = mean_Q[i] - row.dot(mean_P) - found.p.dot(mean_PQ[i]);
    }
    return fit_done;
}

int calcPerspectiveMatrixRANSAC(cv::Size size, std::span<const PointPair> pairs, Homography& found) {
    found = {};
    if (pairs.size() < sample_size) {
        for (const PointPair& pair : pairs) found.t += vec(pair.frame - pair.reference) / double(pairs.size());
        if (!checkPerspectivePlausible(size, found)) found = {};
        return fit_too_few;
    }
    const int shorter = std::min(size.width, size.height), least_distance = shorter > 79 ? shorter / 16 : 4;
    std::vector<int> order(pairs.size());
    std::iota(order.begin(), order.end(), 0);
    Random random;

    Homography best;
    size_t best_count = sample_size - 1;         // fewer agree with any transform, right or wrong
    for (int round = 0, rounds = most_rounds; round < rounds; ++round) {
        const std::vector<PointPair> sample = selectRansacSample(order, pairs, random, least_distance);
        const int status = sample.size() < sample_size ? int{fit_too_few} : calcPerspectiveMatrix(sample, found);
        // One failed draw or fit ends the whole search: the caller gets the best so far along with
        // the error, not what the last attempt left in found.
        if (status != fit_done) {
            found = best;
            return status;
        }
        const auto follows = [&](const PointPair& pair) { return agrees(found, pair); };
        const size_t count = size_t(std::ranges::count_if(pairs, follows));
        // An implausible transform doesn't shorten the search, however many pairs agree.
        if (count <= best_count || !checkPerspectivePlausible(size, found)) continue;
        best = found;
        best_count = count;
        // Counted from the first round, not from here: 60 of 100 pairs give 56 in all.
        rounds = updateIterNum5(double(count) / double(pairs.size()));   // 0 when all agree
    }
    found = best;
    if (best_count < sample_size) return fit_implausible;

    std::vector<PointPair> right;
    std::ranges::copy_if(pairs, std::back_inserter(right), [&](const PointPair& pair) { return agrees(best, pair); });
    const int status = calcPerspectiveMatrix(right, found);
    // The refit may leave the plausible range, while best has passed the check or is the initial
    // one. The refit's status is returned either way.
    if (!checkPerspectivePlausible(size, found)) found = best;
    return status;
}
