// The kinds of models with one network and a mask rule.
#include "ai/portrait/prepared_net.h"
#include "ai/portrait/temporal_smooth.h"

namespace {
const cv::Size size(4, 2);
const QSegLayerDesc picture = layer(size, 3), guide = layer(size, 1), two = layer(size, 2);
const Levels colour = {10, 20, 30};
constexpr uint8_t in_a = 1, in_b = 2, in_image = 3;

void mark_guides(QSegHandle& handle) {
    std::ranges::fill(handle.guide_a, in_a);
    std::ranges::fill(handle.guide_b, in_b);
    std::ranges::fill(handle.guide_image_plane, in_image);
}
}

TEST(ModelKinds, EachIsFedItsInputsAndGivesItsMask) {
    const struct {
        int kind, id;
        Edges edges;
        std::vector<Scores> results;       // a value for each plane of each output
        std::vector<Levels> fed;           // the bytes of a pixel in each input
        Levels mask;                       // a level for each plane
    } rows[] = {
        {0, 5070, {{picture}, {two}}, {{0, 0}}, {colour}, {127}},
        {0, 5070, {{picture}, {two}}, {{2, 0}}, {colour}, {30}},
        {0, 8003, {{picture}, {two}}, {{2, 0}}, {colour}, {224}},
        {0, 5, {{picture}, {two}}, {{-200, 300}}, {colour}, {255}},
        {0, 5, {{picture}, {layer(size, 2, true)}}, {{0.75f, 0.25f}}, {colour}, {63}},
        {0, 5, {{picture}, {layer(size, 3)}}, {{1, 1, 1}}, {colour}, {85, 85}},
        {0, 8204, {{picture}, {guide}}, {{2}}, {colour}, {224}},
        {8, 5, {{picture}, {guide}}, {{-2}}, {colour}, {30}},
        {8, 76, {{picture}, {layer(size, 1, true)}}, {{0.5f}}, {colour}, {127}},
        {8, 8003, {{picture}, {two}}, {{2, 2}}, {colour}, {127}},
        {1, 5, {{layer(size, 4)}, {two}}, {{2, 0}}, {{10, 20, 30, in_a}}, {30}},
        {1, 5, {{picture, guide}, {two}}, {{2, 0}}, {colour, {in_a}}, {30}},
        {3, 44, {{layer(size, 4)}, {two}}, {{2, 0}}, {{10, 20, 30, in_b}}, {30}},
        {3, 5, {{picture, guide}, {two}}, {{2, 0}}, {colour, {in_b}}, {30}},
        {4, 5, {{layer(size, 5)}, {two}}, {{2, 0}}, {{10, 20, 30, in_a, in_b}}, {30}},
        {4, 5, {{picture, guide, guide}, {two}}, {{2, 0}}, {colour, {in_a}, {in_b}}, {30}},
        {5, 5, {{picture, guide, guide}, {two}}, {{2, 0}}, {colour, {in_b}, {in_image}}, {30}},
        {16, 5, {{picture}, {layer(size, 2, true), guide}}, {{0, 0.2f}, {1}}, {colour}, {51, 255}},
        {16, 76, {{picture}, {layer(size, 3), layer(size, 4, true)}}, {{1, 1, 0}, {0.2f, 0.1f, 0.4f, 0.8f}}, {colour},
         {102, 204, 107, 0, 0, 51}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        int channels = 0;
        for (const QSegLayerDesc& output : row.edges.outputs) channels += output.d2;
        PreparedModel model({row.kind, row.id, size, channels, {row.edges}});
        ASSERT_EQ(model.status, ok);
        mark_guides(model);
        for (const Scores& values : row.results) model.net().results.push_back(planes(size, values));
        EXPECT_EQ(model.mask(pixels(size, colour), row.mask.size()), planes(size, row.mask));
        ASSERT_EQ(model.status, ok);
        for (size_t i = 0; i < row.fed.size(); ++i) EXPECT_EQ(model.net().fed[i], pixels(size, row.fed[i]));
    }
}

TEST(ModelKinds, AResultBecomesTheNextGuideUnlessTheNetworkFails) {
    const cv::Size line(4, 1);
    const Scores scores = {2, 0, 100, -100, /* channel 1 */ 0, 0, 0, 0}, alike(8, 1);
    const struct { int kind, id; Scores scores; Levels guide; } rows[] = {
        {1, 5, scores, {0, 255, 0, 255}},    {1, 1003, scores, {0, 127, 0, 127}}, {1, 957, scores, {0, 255, 0, 255}},
        {1, 44, scores, {30, 127, 0, 255}},  {1, 5057, scores, {224, 127, 255, 0}}, {1, 5057, alike, {0, 0, 0, 0}},
        {1, 8007, scores, {224, 127, 255, 0}}, {4, 957, scores, {0, 127, 0, 127}},
        {4, 2006, {2, 0, 1, 0, 0, 0, 0, 0}, {255, 0, 154, 0}}, {4, 3, scores, Levels(4, in_a)},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        PreparedModel model({row.kind, row.id, line, 2, {{{layer(line, row.kind == 1 ? 4 : 5)}, {layer(line, 2)}}}});
        mark_guides(model);
        model.net().results = {row.scores};
        model.net().status = 7;
        model.mask(pixels(line, colour));
        EXPECT_EQ(model.status, 7);
        EXPECT_EQ(levels_of(model.guide_a), Levels(4, in_a));
        model.net().status = ok;
        model.mask(pixels(line, colour));
        EXPECT_EQ(levels_of(model.guide_a), row.guide);
    }
}

TEST(ModelKinds, InstancesComeBestFirstWithNothingAfterThem) {
    PreparedModel model({7, 8003, size, 10, {{{picture}, {layer({2, 2}, 2, true), layer(size, 4)}}}});
    const Scores left = {1, 1, 0, 0, 1, 1, 0, 0}, top = {0, 0, 1, 1, 0, 0, 0, 0};
    Scores masks;
    for (const Scores& mask : {left, top, left, top}) std::ranges::copy(mask, std::back_inserter(masks));
    model.net().results = {{0, 0, 0, 0, /* people */ 0.7f, 0.5f, 0.6f, 0.9f}, masks};
    Levels expected = {0, 0, 255, 255, 0, 0, 0, 0};      // this id skips the second plane
    expected.resize(9 * left.size());
    EXPECT_EQ(model.mask(pixels(size, colour), 9), expected);
    EXPECT_EQ(model.inst_count, 2);
}

TEST(ModelKinds, ADescriptionThatDoesNotFitIsRefused) {
    const cv::Size other(2, 2);
    const Edges coarse = {{layer(other, 3)}, {layer(other, 2)}}, fine = {{layer(other, 4)}, {layer(other, 1)}};
    const Description rows[] = {
        {0, 5, size, 2, {{{layer(other, 3)}, {two}}}},
        {0, 5, size, 2, {{{picture, guide}, {two}}}},
        {0, 5, size, 2, {{{picture}, {layer(size, 3)}}}},
        {0, 5, size, 2, {{{picture}, {guide, guide}}}},
        {0, 5, size, 1, {{{picture}, {guide}}}},
        {0, 5, {0, 0}, 2, {{{layer({0, 0}, 3)}, {layer({0, 0}, 2)}}}},
        {0, 76, size, 6, {{{picture}, {layer(size, 6)}}}},
        {1, 5, size, 2, {{{picture, layer(other, 1)}, {two}}}},
        {1, 5, other, 2, {{{layer(other, 4)}, {two}}}, size},
        {1, 8204, size, 1, {{{layer(size, 4)}, {guide}}}},
        {7, 5, size, 9, {{{picture}, {layer(other, 2), layer(size, 4)}}}},
        {7, 5, size, 10, {{{picture}, {layer(other, 2), layer(size, 3)}}}},
        {16, 5, size, 2, {{{picture}, {two, guide}}}},
        {9, 5, size, 2, {coarse}},
        {9, 5, size, 2, {coarse, fine}, other},
        {10, 5, size, 2, {coarse, fine}},
        {14, 5, other, 2, {{{picture}, {two, guide}}}},
        {15, 5, size, 2, {{{layer(size, 4), layer(other, 4)}, {two}}}},
    };
    for (const Description& row : rows) {
        PreparedModel model(row);
        EXPECT_EQ(model.status, bad_argument) << &row - rows;
        uint8_t byte;
        EXPECT_EQ(QSEG_DoSegment_SoftMaskOut(&model, &byte, &byte), bad_argument);
    }
}

TEST(ModelKinds, SomeOpenButCannotRun) {
    for (const int kind : {2, 6, 12, 17}) {
        PreparedModel model({kind, 5, size, 2, {{{picture}, {two}}}});
        EXPECT_EQ(model.status, ok);
        model.mask(pixels(size, colour));
        EXPECT_EQ(model.status, bad_argument) << kind;
    }
}

TEST(TemporalSmooth, DrawsAMaskTowardsTheOneBefore) {
    const struct { uint8_t before, now, result; } rows[] = {
        {100, 200, 100}, {150, 250, 200}, {149, 250, 250}, {75, 70, 70}, {35, 30, 0}, {240, 230, 235}, {48, 100, 74}};
    for (const auto [before, now, result] : rows) {
        PreparedModel model({8, 5, size, 1, {{{picture}, {layer(size, 1, true)}}}});
        Levels mask = planes<uint8_t>(size, {before});
        EXPECT_EQ(QSEG_TemporalSmooth(model, mask.data()), not_set_up);
        model.temporal_enable = true;
        EXPECT_EQ(QSEG_TemporalSmooth(model, mask.data()), ok);
        EXPECT_EQ(mask[0], before);
        model.net().results = {planes<float>(size, {(now + 0.5f) / 255})};
        EXPECT_EQ(model.mask(pixels(size, colour)), planes<uint8_t>(size, {result}));
        EXPECT_EQ(model.prev_mask[0], result);
    }
}

TEST(TemporalSmooth, TakesOutSpecksSoftensEdgesAndWantsEvenSides) {
    for (const cv::Size sides : {cv::Size(12, 8), {11, 8}}) {
        PreparedModel model({0, 5, sides, 2, {{{layer(sides, 3)}, {layer(sides, 2)}}}});
        model.temporal_enable = true;
        const Bytes mask = drawn(sides, 1, 0, [](int y, int x) { return x >= 6 || (x == 2 && y == 4) ? 255 : 0; });
        EXPECT_EQ(QSEG_TemporalSmooth(model, mask.data), ok);
        ASSERT_EQ(QSEG_TemporalSmooth(model, mask.data), sides.width % 2 ? unsupported_format : ok);
        if (sides.width % 2) continue;
        EXPECT_EQ(Levels(&mask(4, 0), &mask(4, 10)), Levels({0, 0, 0, 0, 0, 79, 175, 239, 255, 255}));
    }
}
