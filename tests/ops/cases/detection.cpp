/*
 * Checks the making of prior boxes and the choice of detections from them. For priors the truth is
 * worked out here from the same options. For detections the inputs are fixed by hand and the
 * expected rows are listed in the table, so a change to one of those numbers means working out the
 * rows again.
 */
#include "ops/detection/detection.h"

#include <algorithm>

#include "case.h"

namespace {
// On a map of 3 x 7 places, for an image of 12 x 35 px.
Case priors(std::string name, PriorBoxOptions o) {
    return {name, real_types, [=](Net& n) {
        const Value map = n.input({1, 2, 3, 7}), image = n.input({1, 1, 12, 35});
        // The order of this list is the order of the boxes at each place. Sizes 4 and 9 with
        // ratios 2, 1 and 0.3 give 4, then 6 as the root of 4 * 9, then the two ratios other than
        // 1.
        std::vector<std::array<double, 2>> sizes;     // width, height
        for (size_t k = 0; k < o.min_sizes.size(); ++k) {
            const double size = o.min_sizes[k], between = o.max_sizes.empty() ? 0 : std::sqrt(size * o.max_sizes[k]);
            sizes.push_back({size, size});
            if (between > 0) sizes.push_back({between, between});
            for (const double ratio : o.aspect_ratios)
                if (ratio != 1) sizes.push_back({size * std::sqrt(ratio), size / std::sqrt(ratio)});
        }
        // A size or step of 0 in the options falls back to the inputs: 35 / 7 = 5 px across and 12
        // / 3 = 4 px down.
        const double whole[] = {o.image.w ? o.image.w : 35.0, o.image.h ? o.image.h : 12.0};
        const double step[] = {o.step_w > 0 ? o.step_w : whole[0] / 7, o.step_h > 0 ? o.step_h : whole[1] / 3};
        return n.made(prior_boxes(n.b, map, image, o), [&](int, int c, int i, int) -> double {
            const size_t edge = size_t(i) % 4, axis = edge % 2, box = size_t(i) / 4, place = box / sizes.size();
            // The second channel holds variances, and a single one serves all four edges.
            if (c == 1) return o.variances[edge % o.variances.size()];
            // In the clipped case the first centre lies at 0.25 * 12 = 3 px, so a box 30 px wide
            // starts at -12 and is clipped to 0.
            const double centre = (double(axis ? place / 7 : place % 7) + o.centre_offset) * step[axis];
            const double at = (centre + sizes[box % sizes.size()][axis] * (edge < 2 ? -0.5 : 0.5)) / whole[axis];
            return o.clip ? std::clamp(at, 0.0, 1.0) : at;
        });
    }};
}

// Five priors of 0.4 x 0.2 with three classes. The second lies on the first, and the offsets move the third.
Case detected(std::string name, DetectionOptions o, std::vector<float> rows) {
    return {name, {DataType::f32}, [=](Net& n) {
        Plain offsets({1, 20, 1, 1}), confidences({1, 15, 1, 1}), boxes({1, 2, 20, 1});
        boxes.fill([](int, int c, int i, int) {
            const float tops[] = {0, 0.05f, 0.3f, 0.6f, 0.8f}, edges[] = {0.1f, 0, 0.5f, 0.2f};
            return c ? 0.125 * (1 + i % 4) : edges[i % 4] + (i % 2 ? tops[i / 4] : 0);
        });
        // With variances of 0.125 to 0.5, the third prior's centre moves from 0.3, 0.4 to 0.5,
        // 0.45, and its size goes from 0.4 x 0.2 to 0.6 x 0.1. That is the listed box of 0.2, 0.4,
        // 0.8, 0.5.
        std::ranges::copy(std::array{4.0f, 1.0f, std::log(1.5f) / 0.375f, std::log(0.5f) / 0.5f}, &offsets.data[8]);
        // Three classes for each prior in turn. The first two priors overlap by 0.06 / 0.1 = 0.6,
        // which a threshold of 0.7 lets pass.
        confidences.data = {0.99f, 0.8f, 0.6f, 0, 0.9f, 0, 0, 0, 0.7f, 0, 0.5f, 0, 0, 0.6f, 0.6f};
        const Value a = n.input(offsets), b = n.input(confidences), c = n.input(boxes);
        // A row is a 0 and then the six listed numbers. Rows past the list must be all 0.
        return n.made(detection_output(n.b, a, b, c, o), [&](int, int, int row, int i) {
            return i > 0 && row * 6 < std::ssize(rows) ? rows[size_t(row * 6 + i - 1)] : 0;
        });
    }};
}
}

Cases detection_cases() {
    return {
        priors("priors of two sizes", {.min_sizes = {4, 9}, .max_sizes = {9, 20}, .aspect_ratios = {2, 1, 0.3f}}),
        priors("priors, clipped", {.min_sizes = {30}, .aspect_ratios = {3}, .variances = {0.25f}, .image = {40, 90},
                                   .step_h = 16, .step_w = 12, .centre_offset = 0.25f, .clip = true}),
        priors("priors without ratios", {.min_sizes = {5}}),
        // A confidence at the threshold doesn't count. Equal ones go by class, then by prior.
        detected("detections", {.classes = 3, .keep = 7},
                 {1, 0.9f, 0.1f, 0.05f, 0.5f, 0.25f,
                  2, 0.7f, 0.2f, 0.4f,  0.8f, 0.5f,
                  1, 0.6f, 0.1f, 0.8f,  0.5f, 1,
                  2, 0.6f, 0.1f, 0,     0.5f, 0.2f,
                  2, 0.6f, 0.1f, 0.8f,  0.5f, 1}),
        detected("detections that may overlap", {.classes = 3, .keep = 2, .nms_threshold = 0.7f},
                 {1, 0.9f, 0.1f, 0.05f, 0.5f, 0.25f,
                  1, 0.8f, 0.1f, 0,     0.5f, 0.2f}),
        detected("the best of each class", {.classes = 3, .keep = 3, .background = 1, .candidates = 1},
                 {0, 0.99f, 0.1f, 0,    0.5f, 0.2f,
                  2, 0.7f,  0.2f, 0.4f, 0.8f, 0.5f}),
    };
}
