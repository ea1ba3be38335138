// How a segmentation model is run: what its networks are fed, and what is done with their outputs.
//
// A guide is a plane of bytes that a network sees beside the picture, as an input of its own or as a further channel.
// guide_a is made from the result for the picture before; guide_b and guide_image are the caller's to fill.
#pragma once
#include <cstdint>

enum class ModelKind : uint32_t {
    plain = 0,
    recurrent = 1,             // sees guide_a
    with_image = 2,            // has guide_image; can't be run
    guided = 3,                // sees guide_b
    recurrent_guided = 4,      // sees guide_a and guide_b
    guided_with_image = 5,     // sees guide_b and guide_image
    recurrent_with_image = 6,  // has guide_a and guide_image; can't be run
    instances = 7,             // a score and a mask for each cell of a grid
    one_score = 8,             // a single channel, through a sigmoid
    two_stage = 9,             // a coarse network finds the person, a fine one the edge
    two_stage_guided = 10,     // the coarse one sees guide_b; the edge is narrower for a small person
    two_stage_regions = 11,    // the coarse one sees guide_b; the fine one counts only in the regions of the handle
    two_stage_recurrent = 13,  // the coarse one sees guide_a
    refined_edge = 14,         // one network, with a second output for the edge
    two_sizes = 15,            // one network that sees picture and guide_a at two sizes
    several_outputs = 16,      // which follow one another like channels
    none = 17,
};

inline bool has_two_networks(ModelKind kind) {
    using enum ModelKind;
    return kind == two_stage || kind == two_stage_guided || kind == two_stage_regions || kind == two_stage_recurrent;
}

inline bool writes_its_own_mask(ModelKind kind) {
    return has_two_networks(kind) || kind == ModelKind::refined_edge || kind == ModelKind::two_sizes;
}
