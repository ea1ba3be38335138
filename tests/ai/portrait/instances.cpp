#include "ai/portrait/instances.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "ai/portrait/suppression.h"

namespace {
using Cells = std::vector<int32_t>;

// Its mask is 1 from one pixel to before another, and 0 elsewhere.
struct Cell {
    int from, to;
    float score = 1;
    int label = 1;
};

std::vector<float> mask_of(const Cell& cell, size_t pixels) {
    std::vector<float> mask(pixels);
    std::fill(mask.begin() + cell.from, mask.begin() + cell.to, 1.0f);
    return mask;
}

Instances select_of(const std::vector<Cell>& cells, const InstanceRules& rules = {}, size_t pixels = 200) {
    constexpr int classes = 3;
    std::vector<float> masks, scores(classes * cells.size());
    for (size_t i = 0; i < cells.size(); ++i) {
        std::ranges::copy(mask_of(cells[i], pixels), std::back_inserter(masks));
        scores[size_t(cells[i].label) * cells.size() + i] = cells[i].score;
    }
    return QSEG_SelectInstances({masks.data(), pixels, scores.data(), int32_t(cells.size()), classes}, rules);
}
}

TEST(Instances, KeepsTheDistinctAndSureOnes) {
    const struct { std::vector<Cell> cells; Cells kept; } rows[] = {
        {{{0, 50, 0.55f}, {50, 100, 1, 0}}, {}},
        {{{0, 50, 0.6f}, {0, 50, 0.9f}}, {1}},
        {{{0, 50, 0.6f}, {0, 50, 0.9f, 2}}, {1, 0}},
        {{{0, 100, 1}, {43, 143, 0.95f}, {150, 200, 0.6f}}, {0, 1, 2}},      // the second is lowered to 0.72
        {{{0, 100, 1}, {40, 140, 0.95f}, {150, 200, 0.6f}}, {0, 2}},         // and here to 0.69
    };
    for (const auto& [cells, kept] : rows)
        for (const bool by_matrix : {false, true}) EXPECT_EQ(select_of(cells, {.by_matrix = by_matrix}).cells, kept);
    EXPECT_EQ(select_of(rows[2].cells).labels, Cells({2, 1}));
    EXPECT_EQ(select_of({{0, 102}, {200, 303}}, {}, 102'400).cells, Cells{1});

    std::vector<Cell> twelve;
    for (int i = 0; i < 12; ++i) twelve.push_back({10 * i, 10 * i + 10, i == 11 ? 1 : 0.8f});
    EXPECT_EQ(select_of(twelve).cells, Cells({11, 0, 1, 2, 3, 4, 5, 6, 7, 8}));
    EXPECT_EQ(select_of(twelve, {.most_candidates = 2}).cells, Cells({11, 0}));
}

TEST(Instances, AnUnsureMaskCountsAgainstItsCell) {
    const float scores[] = {0, 1};
    for (const auto& [level, found] : {std::pair{0.89f, 0u}, {0.90f, 1u}}) {    // 0.687 and 0.712
        const std::vector<float> mask(100, level);
        EXPECT_EQ(QSEG_SelectInstances({mask.data(), mask.size(), scores, 1, 2}).cells.size(), found);
    }
}

TEST(Suppression, LowersScoresByTheOverlap) {
    // A twin of the first, and one that overlaps both by a third.
    std::vector<HardMask> masks;
    for (const Cell cell : {Cell{0, 100}, {0, 100}, {50, 150}}) masks.emplace_back(mask_of(cell, 150), 0.5f);
    const int32_t labels[] = {1, 1, 1};
    const float third = std::exp(-2.0f / 9), twin = 0.1353f;
    const auto expect_lowered_to = [](std::vector<float> expected, auto suppress) {
        std::vector<float> scores(3, 1);
        suppress(scores);
        for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(scores[i], expected[i], 1e-4) << i;
    };
    expect_lowered_to({1, twin * third, third}, [&](auto& s) { QSEG_MaskSoftNms(s, labels, masks, 0.5f); });
    expect_lowered_to({1, twin, third}, [&](auto& s) { QSEG_MatrixNms(s, labels, masks, Decay::gaussian, 0.5f); });
    expect_lowered_to({1, 0, 2.0f / 3}, [&](auto& s) { QSEG_MatrixNms(s, labels, masks, Decay::linear, 0.5f); });
}

TEST(Suppression, TransposesAMatrixThatIsNotSquare) {
    std::vector<float> matrix = {1, 2, 3, 4, 5, 6, 7, 8};
    QSEG_TransposeInPlace(matrix, 2);
    EXPECT_EQ(matrix, std::vector<float>({1, 5, 2, 6, 3, 7, 4, 8}));
}
