/*
 * Picks instances out of the grid of an instance network. Each cell offers its best class; weak
 * cells and specks drop out, and the rest get a score that also counts how decided their mask is.
 * The best go through suppression, and those still above the final threshold are kept. Cells,
 * labels, scores and masks are matched by index all the way, so no step may reorder one alone.
 */
#include "ai/portrait/instances.h"

#include <algorithm>
#include <cmath>

#include "ai/portrait/suppression.h"
#include "common/sort.h"

namespace {
struct Candidates {
    std::vector<int32_t> cells, labels;
    std::vector<float> scores;

    void add(int32_t cell, int32_t label, float score) {
        cells.push_back(cell);
        labels.push_back(label);
        scores.push_back(score);
    }
};

std::span<const float> mask_of(const InstanceGrid& grid, int32_t cell) {
    return {grid.masks + size_t(cell) * grid.pixels, grid.pixels};
}

bool is_a_speck(std::span<const float> mask, float threshold) {
    constexpr double least_share = 0.001;
    const auto area = std::ranges::count_if(mask, [&](float value) { return value > threshold; });
    // Of 160 x 160 pixels, 25 above the threshold are still a speck, 26 aren't.
    return double(area) <= double(mask.size()) * least_share;
}

// Each pixel adds 1 when it is 0 or 1, and nothing when it is a half.
float maskness(std::span<const float> mask) {
    float sum = 0;
    for (const float value : mask) sum = float(sum + 4 * (value - 0.5) * (value - 0.5));
    return sum;
}

Candidates candidates_of(const InstanceGrid& grid, const InstanceRules& rules) {
    Candidates found;
    for (int32_t cell = 0; cell < grid.cells; ++cell) {
        float best = 0;
        int32_t label = 0;
        // Class 0 is left out; a cell where no other class scores above 0 keeps label 0.
        for (int32_t k = 1; k < grid.classes; ++k)
            if (const float score = grid.scores[size_t(k) * size_t(grid.cells) + size_t(cell)]; score > best) {
                best = score;
                label = k;
            }
        const std::span<const float> mask = mask_of(grid, cell);
        if (best <= rules.score_threshold || is_a_speck(mask, rules.mask_threshold)) continue;
        // A mean maskness of 0.8, a weight of 0.25 and a best score of 0.6 give 0.2 + 0.45 = 0.65.
        const float combined = maskness(mask) * rules.mask_weight / float(grid.pixels) + (1 - rules.mask_weight) * best;
        // A NaN, from the mask for instance, would leave the sort without a valid order.
        if (!std::isnan(combined)) found.add(cell, label, combined);
    }
    return found;
}

Candidates the_best_of(const Candidates& all, int most) {
    Candidates best;
    for (const size_t i : QSEG_ArgsortScores(all.scores, true))
        if (std::ssize(best.cells) < most) best.add(all.cells[i], all.labels[i], all.scores[i]);
    return best;
}
}

Instances QSEG_SelectInstances(const InstanceGrid& grid, const InstanceRules& rules) {
    Candidates best = the_best_of(candidates_of(grid, rules), rules.most_candidates);
    std::vector<HardMask> masks;
    for (const int32_t cell : best.cells) masks.emplace_back(mask_of(grid, cell), rules.mask_threshold);
    constexpr float sigma = 0.5f;
    if (rules.by_matrix) QSEG_MatrixNms(best.scores, best.labels, masks, Decay::gaussian, sigma);
    else QSEG_MaskSoftNms(best.scores, best.labels, masks, sigma);

    Instances kept;
    // Suppression can leave the scores out of order, so a low one is passed over and doesn't end
    // the search.
    for (size_t i = 0; i < best.cells.size() && std::ssize(kept.cells) < rules.most_instances; ++i)
        if (best.scores[i] > rules.final_threshold) {
            kept.cells.push_back(best.cells[i]);
            kept.labels.push_back(best.labels[i]);
        }
    return kept;
}

std::vector<size_t> QSEG_ArgsortScores(std::span<const float> scores, bool descending) {
    std::vector<size_t> order(scores.size());
    std::iota(order.begin(), order.end(), size_t{0});
    // Descending swaps the comparison instead of reversing the result, so equal scores keep their
    // order both ways: 0.2, 0.9, 0.2 gives 1, 0, 2.
    sort_keeping_order(order, [&](size_t a, size_t b) {
        return descending ? scores[a] > scores[b] : scores[a] < scores[b];
    });
    return order;
}
