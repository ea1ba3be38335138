/*
 * Feeds prepared scores to models of one or two networks and checks what the networks are given
 * and how a coarse mask and a refined edge are joined; the trimap and rectangle helpers are tested
 * alone at the end. The coarse plane is half the mask in both directions, so coarse column 12 is
 * mask column 24. person_in draws the coarse scores, two_networks builds the model, and run sets
 * the results of both networks before it asks for the mask. The networks record their inputs
 * during that call, so tests look at them afterwards.
 */
#include "ai/portrait/prepared_net.h"
#include "ai/portrait/trimap.h"

namespace {
const cv::Size size(80, 64), small(40, 32), fine_size(16, 12);
const Levels colour = {10, 20, 30};
constexpr int middle_row = 32;
constexpr float sure = 20;

// Of the coarse network: one channel is sure of a person inside the box, the other of none.
Scores person_in(cv::Rect box, int channel, cv::Size plane = small) {
    // The other channel keeps its zeros, so the chosen one decides alone: 20 against 0 inside the
    // box, -20 against 0 outside.
    Scores scores(2 * size_t(plane.area()));
    for (int i = 0; i < plane.area(); ++i)
        scores[size_t(channel * plane.area() + i)] = box.contains({i % plane.width, i / plane.width}) ? sure : -sure;
    return scores;
}

// The output is marked as activated, so its values are taken as shares of 255: 0.25 becomes 63.
const Edges fine_net = {{layer(fine_size, 4)}, {layer(fine_size, 1, true)}};

PreparedModel two_networks(int kind, int id, const QSegLayers& inputs, const Edges& fine = fine_net) {
    return PreparedModel({kind, id, size, 2, {{inputs, {layer(small, 2)}}, fine}});
}

Levels run(PreparedModel& model, cv::Rect person, float edge = 0.5f) {
    // The channel that stands for the person depends on the model's id, so it is read from the
    // traits.
    model.net(0).results = {person_in(person, model.traits().person_channel)};
    model.net(1).results = {planes<float>(fine_size, {edge})};
    const Levels mask = model.mask(pixels(size, colour));
    EXPECT_EQ(model.status, ok);
    return mask;
}

// Gives 80, the length of the row, when no column is above the level.
int first_column_above(const Levels& mask, int level) {
    const auto row = packed_rows(mask.data(), size).row(middle_row);
    return int(std::ranges::find_if(row, [&](int v) { return v > level; }) - row.begin());
}
}

TEST(TwoStage, EachKindFeedsItsNetworksAndPastesTheEdge) {
    constexpr uint8_t in_a = 1, in_b = 2;
    const QSegLayerDesc picture = layer(small, 3), guided = layer(small, 4), guide = layer(size, 1);
    // The guide is either a fourth channel at the coarse size or an input of its own at mask size.
    // Kind 10 is fed guide_b, kind 13 guide_a, and kind 9 neither.
    const struct { int kind, id; QSegLayers inputs; std::vector<Levels> fed; } rows[] = {
        {9, 5, {picture}, {pixels(small, colour)}},
        {10, 5, {guided}, {pixels(small, {10, 20, 30, in_b})}},
        {10, 5, {picture, guide}, {pixels(small, colour), pixels(size, {in_b})}},
        {13, 5, {guided}, {pixels(small, {10, 20, 30, in_a})}},
        {13, 5, {picture, guide}, {pixels(small, colour), pixels(size, {in_a})}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        PreparedModel model = two_networks(row.kind, row.id, row.inputs);
        std::ranges::fill(model.guide_a, in_a);
        std::ranges::fill(model.guide_b, in_b);
        const Levels levels = run(model, {12, 6, 20, 20}, 0.25f);
        EXPECT_EQ(model.net(0).fed, row.fed);
        const In8 mask = packed_rows(levels.data(), size), seen = packed_rows(model.net(1).fed[0].data(), fine_size, 4);
        // The pixel in the middle of the fine input: the colour, and 255 from the trimap, as it
        // lies well inside the person.
        EXPECT_EQ(Levels(&seen(6, 4 * 8), &seen(6, 4 * 9)), Levels({10, 20, 30, 255}));
        // On this row the person covers mask columns 24 to 63. Column 44 is sure, column 22 lies
        // in the band and takes the fine value, and column 10 is beyond the band.
        EXPECT_EQ(mask(middle_row, 44), 255);
        EXPECT_EQ(mask(middle_row, 22), 63);
        EXPECT_EQ(mask(middle_row, 10), 0);
        EXPECT_TRUE(std::ranges::all_of(model.guide_a, [](uint8_t level) { return level == in_a; }));

        // Nobody is found this time, so neither the edge value of 0.5 nor the mask of the run
        // before may show.
        EXPECT_EQ(run(model, {}), pixels(size, {0}));
        // The fine network fails first and keeps its status of 8. When the coarse one then fails
        // too, the result must be 7: the earlier failure wins.
        for (const size_t failing : {1u, 0u}) {
            model.net(0).results = {person_in({12, 6, 20, 20}, 1)};
            model.net(failing).status = 7 + int(failing);
            model.mask(pixels(size, colour));
            EXPECT_EQ(model.status, 7 + int(failing));
        }
    }
}

TEST(TwoStage, TheBandIsAsWideAsTheModelSays) {
    // tall touches three borders of the coarse plane, which leaves the left edge at column 12 as
    // its only one.
    const cv::Rect tall(12, 0, 28, 32), quarter(12, 8, 10, 16);
    const struct { int kind, id; cv::Rect person; int erosions, dilations; } rows[] = {
        {9, 5, tall, 3, 3}, {9, 8005, tall, 5, 8}, {9, 102, tall, 4, 4}, {9, 7994, tall, 5, 4}, {9, 105, tall, 5, 5},
        {10, 105, tall, 3, 4}, {10, 5, quarter, 2, 2}, {10, 1054, quarter, 4, 4}};
    // Four times as wide as the mask, so that stretching the fine result hardly blurs the ends of
    // the band.
    const cv::Size close(4 * size.width, size.height);
    for (const auto& row : rows) {
        PreparedModel model = two_networks(row.kind, row.id, {layer(small, row.kind == 9 ? 3 : 4)},
                                           {{layer(close, 4)}, {layer(close, 1, true)}});
        model.net(0).results = {person_in(row.person, model.traits().person_channel)};
        model.net(1).results = {planes<float>(close, {0.5f})};
        const Levels mask = model.mask(pixels(size, colour));
        // The band is 127 and starts at coarse column 12 less the dilations; the sure part starts
        // at 12 plus the erosions. With 3 and 3 that is mask column 18 or 19 here, and 29 or 30
        // below.
        EXPECT_NEAR(first_column_above(mask, 0), 2 * (12 - row.dilations) + 0.5, 0.5) << &row - rows;
        EXPECT_NEAR(first_column_above(mask, 127), 2 * (12 + row.erosions) - 0.5, 0.5) << &row - rows;
    }
}

TEST(TwoStage, SomeModelsTakeThePictureFirstAndKeepTheirCoarseResult) {
    for (const int id : {5, 8005}) {
        QSegLayers inputs = {layer(fine_size, 1), layer(fine_size, 3)};
        if (id == 8005) std::swap(inputs[0], inputs[1]);
        PreparedModel model = two_networks(13, id, {layer(small, 4)}, {inputs, {layer(fine_size, 1, true)}});
        run(model, {12, 6, 20, 20});
        EXPECT_EQ(model.net(1).fed[id == 8005 ? 0 : 1][2], colour[2]);
        // Row 10, column 20 lies inside the person's box, so a kept coarse result reads 255 there;
        // the other model leaves guide_a at 0.
        EXPECT_EQ(model.guide_a[size_t(10 * small.width + 20)], id == 8005 ? 255 : 0);
    }
}

TEST(TwoStage, ScoresOfTheFineNetworkAreStretched) {
    PreparedModel model = two_networks(9, 5, {layer(small, 3)}, {{layer(fine_size, 4)}, {layer(fine_size, 1)}});
    // This output is not activated, so its range is stretched to 0..1. From -5 to 35, a score of 5
    // lies at 10/40 = 0.25, which gives 63.
    Scores edge = planes<float>(fine_size, {5});
    edge.front() = -5;
    edge.back() = 35;
    // Equal scores leave each pixel undecided, so the fine result shows over the whole mask.
    model.net(0).results = {planes<float>(small, {0, 0})};
    model.net(1).results = {edge};
    EXPECT_EQ(model.mask(pixels(size, colour))[size_t(middle_row * size.width)], 63);
}

TEST(TwoStage, RegionsFadeInAndStayInsideTheBox) {
    PreparedModel model = two_networks(11, 5, {layer(small, 4)});
    Scores unsure = planes<float>(small, {0, 0});          // 127, but for the left quarter
    for (int i = 0; i < small.area(); ++i) unsure[size_t(i)] = i % small.width < 10 ? sure : 0;
    model.net(0).results = {unsure};
    model.net(1).results = {planes<float>(fine_size, {1})};
    const auto row = [&](int from, int to) {
        const Levels mask = model.mask(pixels(size, colour));
        return Levels(&mask[size_t(middle_row * size.width + from)], &mask[size_t(middle_row * size.width + to)]);
    };
    // Without regions the coarse 127 stays, although the fine network answers 1 throughout.
    EXPECT_EQ(row(28, 80), Levels(52, 127));
    // Neither region changes the row: one sits in the top left corner, the other starts beyond the
    // 80 columns.
    model.region_list = {{0, 0, 3, 3}, {200, 10, 220, 40}};
    EXPECT_EQ(row(28, 80), Levels(52, 127));
    model.region_list = {{49, 20, 79, 63}};                // grows to column 30, and to the box elsewhere
    // The fade takes two columns: 30 still has the coarse 127, 31 is halfway to 255 at 191, and 32
    // is all fine.
    EXPECT_EQ(row(29, 34), Levels({127, 127, 191, 255, 255}));
    // No fade at the right border, where the region ends with the picture.
    EXPECT_EQ(row(78, 80), Levels(2, 255));
}

TEST(TwoStage, OneNetworkRefinesItsOwnEdge) {
    PreparedModel model({14, 5, size, 2, {{{layer(small, 3)}, {layer(small, 2), layer(small, 1)}}}});
    model.net().results = {person_in({12, 0, 28, 32}, 0), planes<float>(small, {2})};
    // The person starts at column 12 and the band reaches 3 to each side, columns 9 to 14. There
    // the second output counts through a sigmoid: a score of 2 gives 0.88, or 224.
    Levels expected = drawn(small, 1, 0, [](int, int x) { return x < 9 ? 0 : x < 15 ? 224 : 255; }).memory;
    // The mask has the coarse size here and takes up the first 1280 bytes; the other 3840 are
    // expected to be 0.
    expected.resize(size_t(size.area()));
    EXPECT_EQ(model.mask(pixels(size, colour)), expected);
    EXPECT_EQ(model.net().fed[0], pixels(small, colour));
}

TEST(TwoStage, OneNetworkSeesTwoSizes) {
    PreparedModel model({15, 5, size, 1, {{{layer(size, 4), layer(small, 4)}, {layer(size, 1)}}}});
    std::ranges::fill(model.guide_a, 9);
    // Used as it is, without a sigmoid: 0.25 gives 63.
    model.net().results = {planes<float>(size, {0.25f})};
    EXPECT_EQ(model.mask(pixels(size, colour)), pixels(size, {63}));
    EXPECT_EQ(model.net().fed, std::vector({pixels(size, {10, 20, 30, 9}), pixels(small, {10, 20, 30, 9})}));
}

TEST(Trimap, ItsThresholdsBelongToTheLowerVerdict) {
    const Bytes source = with_levels({3, 2}, 1, {30, 40, 41, 31, 235, 236}), trimap({3, 2});
    // Without erosion or dilation the thresholds show alone: up to 40 is background, up to 235
    // undecided, and 236 is the person.
    QSEG_Trimap(nullptr, source, trimap, {.erosions = 0, .dilations = 0});
    EXPECT_EQ(trimap.memory, Levels({0, 0, 127, 0, 127, 255}));
    QSegRect box;
    // The part holds 30 above 31, and the box contains only the lower pixel. The box therefore
    // counts levels from 31 up, which the trimap still calls background.
    EXPECT_TRUE(QSEG_MaskBoundingBox(source.part({0, 0, 1, 2}), box));
    EXPECT_EQ(box, QSegRect({0, 1, 0, 1}));
}

TEST(Rects, AreNormalizedMergedAndGrown) {
    // Corners are inclusive. They are put in order and clipped, and each side then runs from an
    // even coordinate to an odd one: 3 to 8 becomes 2 to 7, and a lone 10 becomes 10 to 11. The
    // last row would overflow if a length were computed before clipping.
    const struct { int side; QSegRect given, normal; } rows[] = {
        {100, {5, 7, 2, 2}, {2, 2, 5, 7}},          {100, {10, 0, 10, 0}, {10, 0, 11, 1}},
        {100, {-9, 3, 500, 8}, {0, 2, 99, 7}},      {5, {4, 1, 4, 9}, {2, 0, 3, 3}},
        {2, {INT32_MAX, INT32_MIN, INT32_MAX, INT32_MIN}, {0, 0, 1, 1}}};
    for (auto [side, rect, normal] : rows) {
        EXPECT_EQ(QSEG_NormalizeRect(1, side, rect), bad_argument);
        EXPECT_EQ(QSEG_NormalizeRect(side, side, rect), ok);
        EXPECT_EQ(rect, normal);
    }
    using Rects = std::vector<QSegRect>;
    // The three boxes that touch at their corners join in a chain, though given out of order; the
    // one that starts a column further on, at 31, stays apart.
    EXPECT_EQ(QSEG_MergeRects({{0, 0, 10, 10}, {31, 0, 40, 9}, {20, 20, 30, 30}, {10, 10, 20, 20}}),
              Rects({{31, 0, 40, 9}, {0, 0, 30, 30}}));
    // The shares are of the inclusive size, 199 - 100 + 1 = 100: 55 to the left, 65 up, 55 to the
    // right and 30 down.
    EXPECT_EQ(QSEG_ExpandRects({{100, 100, 199, 199}}, {0, 0, 400, 400}, {0.55f, 0.65f, 0.55f, 0.3f}),
              Rects({{45, 35, 254, 229}}));
}
