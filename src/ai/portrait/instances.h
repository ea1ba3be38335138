// Picks distinct people out of what an instance network gives: for each cell of a grid a mask with its class scores.
//
//     const Instances found = QSEG_SelectInstances({masks, 320 * 320, scores, 40 * 40, 2});
//     const float* best = masks + found.cells[0] * 320 * 320;
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

constexpr size_t scores_output = 0, masks_output = 1;      // of such a network

struct InstanceGrid {
    const float* masks;        // a plane for each cell
    size_t pixels;             // of a plane
    const float* scores;       // of all cells, class by class; class 0 is the background
    int32_t cells, classes;
};

struct InstanceRules {
    int most_candidates = 500, most_instances = 10;
    bool by_matrix = false;            // which suppression
    float score_threshold = 0.55f;     // of a cell
    float mask_weight = 0.8f;          // how much the sureness of its mask counts beside that score
    float final_threshold = 0.7f;      // of both together, after the suppression
    float mask_threshold = 0.5f;
};

// Best first, by their scores before the suppression.
struct Instances {
    std::vector<int32_t> cells, labels;
};

Instances QSEG_SelectInstances(const InstanceGrid& grid, const InstanceRules& rules = {});

// Places of the scores in their order; equal ones keep theirs.
std::vector<size_t> QSEG_ArgsortScores(std::span<const float> scores, bool descending);
