// The last layers of a detector on the CPU: what they find together, and what they refuse.
#include "ops/detection/detection.h"

#include "lone_run.h"
#include "open_net.h"

namespace {
using enum TarnDataType;
}

TEST(Detection, FindsTwoPlantedObjectsOnce) {
    constexpr int side = 6, shapes = 3, priors = side * side * shapes, classes = 3, keep = 5;
    const float objects[2][box_edges] = {{0.1f, 0.15f, 0.4f, 0.5f}, {0.55f, 0.6f, 0.95f, 0.85f}};
    // The sizes that prior_boxes gives below: 90 of 300 pixels is 0.3, and a ratio of 4 makes that
    // 0.3 * 2 by 0.3 / 2, so 0.6 by 0.15.
    const float sizes[shapes][2] = {{0.3f, 0.3f}, {0.6f, 0.15f}, {0.15f, 0.6f}};
    // Every prior near an object points at it, the nearer the more confidently.
    std::vector<float> offsets(priors * box_edges), confidences(priors * classes);
    int voting = 0;
    for (size_t p = 0; p < priors; ++p)
        for (size_t k = 0; k < 2; ++k) {
            const float* const box = objects[k];
            // Shapes change fastest, then columns, then rows: prior 50 is shape 2 in column 4 of
            // row 2. The objects' centres lie about 0.64 apart, so no prior is within 0.2 of both.
            const float dx = (box[0] + box[2]) / 2 - (float(p / shapes % side) + 0.5f) / side;
            const float dy = (box[1] + box[3]) / 2 - (float(p / shapes / side) + 0.5f) / side;
            if (std::hypot(dx, dy) > 0.2f) continue;
            const auto [width, height] = sizes[p % shapes];
            // The inverse of how the layer decodes a box. The divisors 0.1 and 0.2 have to match
            // the variances that prior_boxes supplies, or the boxes found would be off.
            std::ranges::copy(std::array{dx / width / 0.1f, dy / height / 0.1f,
                                         std::log((box[2] - box[0]) / width) / 0.2f,
                                         std::log((box[3] - box[1]) / height) / 0.2f},
                              &offsets[p * box_edges]);
            // Class 0 is the background, hence 1 + k. The 0.2 taken from the second object makes
            // it come second in the result.
            confidences[p * classes + 1 + k] = 1 - 0.2f * float(k) - std::hypot(dx, dy);
            ++voting;
        }
    // With far more votes than rows to keep, rows stay empty only if overlapping boxes are
    // removed.
    ASSERT_GT(voting, 4 * keep);

    NetBuilder b;
    const Tensor first = b.input({1, priors * box_edges}), second = b.input({1, priors * classes});
    const Tensor map = b.input({1, 1, side, side});
    const Tensor boxes = prior_boxes(b, map, map, {.min_sizes = {90}, .aspect_ratios = {4, 0.25f}, .image = 300});
    b.output(detection_output(b, first, second, boxes, {.classes = classes, .keep = keep}));
    const std::vector<float> rows =
        OpenNet(b.finish(Backend::cpu)).run({offsets, confidences, std::vector<float>(side * side)});
    // Each row has 7 numbers, with the class at 1, the confidence at 2 and the edges from 3 on.
    ASSERT_EQ(rows.size(), keep * 7u);
    for (size_t k = 0; k < 2; ++k) {
        EXPECT_EQ(rows[k * 7 + 1], float(k + 1));
        for (size_t edge = 0; edge < box_edges; ++edge) EXPECT_NEAR(rows[k * 7 + 3 + edge], objects[k][edge], 1e-5);
    }
    EXPECT_EQ(std::count(rows.begin() + 2 * 7, rows.end(), 0), 3 * 7);
}

// Two classes beside the background, and two priors that overlap by a half.
TEST(Detection, ChoosesAmongOverlappingBoxes) {
    // The case's own fields come last and override: "48: 0.5 1" turns the 2 at 52 into 1.
    const auto found = [](const char* what, std::vector<double> confidences, std::string fields,
                          std::vector<double> rows) {
        // The areas are 1 and 0.5 and the common part is 0.5, so the overlap is exactly 0.5 / 1.
        const LoneTensor priors = {"1x2x8x1", f32, {0, 0, 1, 1, 0, 0, 1, 0.5}};
        return LoneRun{what, op_detection_output, {{"1x8x1x1", f32}, {"1x6x1x1", f32, confidences}, priors},
                       "32: 3 52: 2 68: 2 0.25 " + fields, {"", f32, rows}};
    };
    // Three confidences for each prior, background first: class 1 has 0.5 on the first prior and
    // 0.75 on the second.
    const std::vector<double> of_one_class = {1, 0.5, 0, 1, 0.75, 0};
    const std::vector<double> the_better = {0, 1, 0.75, 0, 0, 1, 0.5, 0, 0, 0, 0, 0, 0, 0};
    // Thresholds have to be exceeded: an overlap of 0.5 against 0.5 hides nothing, and a
    // confidence of 0.5 against 0.5 doesn't count. In the last case all six confidences are 0.5,
    // and class 1 takes both rows.
    expect_results({
        found("the better hides the other", of_one_class, "", the_better),
        found("not at the threshold", of_one_class, "48: 0.5", {0, 1, 0.75, 0, 0, 1, 0.5, 0, 1, 0.5, 0, 0, 1, 1}),
        found("one candidate", of_one_class, "48: 0.5 1", the_better),
        found("a confidence at its threshold", of_one_class, "48: 0.5 72: 0.5", the_better),
        found("equals by class, then by prior", {0.5}, "48: 0.5", {0, 1, 0.5, 0, 0, 1, 1, 0, 1, 0.5, 0, 0, 1, 0.5}),
    });
}

TEST(Detection, FewerBoxesThanPromisedLeaveZeros) {
    // A size of 2 on an image 4 wide and 8 high covers 0.5 by 0.25 around the centre: 0.25 to 0.75
    // and 0.375 to 0.625. The second box stays 0, but its variances are written all the same.
    expect_results({{"one of two", op_prior_box, {{"1x1x1x1", u8}, {"1x1x8x4", u8}}, "48: 0.5 64: 1 2.0 188: 1 444: 2",
                     {"", f16, {0.25, 0.375, 0.75, 0.625, 0, 0, 0, 0, 0.5, 0.5, 0.5, 0.5, 0.5, 0.5, 0.5, 0.5}}}});
}

TEST(Detection, RefusesWhatDoesNotFit) {
    const LoneTensor map = {"1x1x2x2", f32}, to_floats = {"", f32};
    const LoneTensor offsets = {"1x8x1x1", f32}, confidences = {"1x6x1x1", f32}, priors = {"1x2x8x1", f32};
    // Three classes for two priors match the 6 confidences; the case with 4 classes would need 8.
    const std::string sound = "32: 3 68: 4 0.5 ";
    expect_refusals(tarn_bad_argument, {
        {"31 sizes", op_prior_box, {map, map}, "188: 31 444: 31", to_floats},
        {"31 ratios", op_prior_box, {map, map}, "436: 31 444: 99", to_floats},
        {"more boxes than promised", op_prior_box, {map, map}, "188: 2 312: 2 444: 3", to_floats},
        {"a confidence threshold of 0", op_detection_output, {offsets, confidences, priors}, sound + "72: 0",
         to_floats},
        {"an overlap of 1", op_detection_output, {offsets, confidences, priors}, sound + "48: 1.0", to_floats},
        {"halves", op_detection_output, {offsets, confidences, priors}, sound, {"", f16}},
        {"too few offsets", op_detection_output, {{"1x7x1x1", f32}, confidences, priors}, sound, to_floats},
        {"too few confidences", op_detection_output, {offsets, confidences, priors}, sound + "32: 4", to_floats},
        {"no variances", op_detection_output, {offsets, confidences, {"1x1x8x1", f32}}, sound, to_floats},
    });
    // The fields and shapes here agree with each other but ask for something these layers don't
    // do, so the status differs.
    expect_refusals(tarn_unsupported, {
        {"boxes as words", op_prior_box, {map, map}, "444: 1", {"", i32}},
        in_place({"boxes in the map's block", op_prior_box, {map, map}, "444: 1", to_floats}),
        {"two items", op_detection_output, {{"2x8x1x1", f32}, {"2x6x1x1", f32}, priors}, sound, to_floats},
    });
}
