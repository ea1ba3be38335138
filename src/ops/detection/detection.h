// Describes the last layers of an object detector.
//
//     const Tensor priors = prior_boxes(b, map, image, {.min_sizes = {30}, .aspect_ratios = {2, 0.5f}});
//     b.output(detection_output(b, offsets, confidences, priors, {.classes = 21, .keep = 100}));
//
// A box is its left, top, right and bottom edge, as fractions of the image.
#pragma once
#include "ops/frame/options.h"
#include "ops/net_builder.h"

namespace ops {
constexpr int box_edges = 4;

// Each place of the map gets, for each minimum size: a square, one between the minimum and its maximum if there are
// any, and a box for each aspect ratio other than 1.
struct PriorBoxOptions {
    std::vector<float> min_sizes, max_sizes = {};             // px
    std::vector<float> aspect_ratios = {};                    // width over height
    std::vector<float> variances = {0.1f, 0.1f, 0.2f, 0.2f};  // or one for all four
    Extent image = 0;                                         // px; 0: that tensor's
    float step_h = 0, step_w = 0;                             // px from place to place; 0: the image over the map
    float centre_offset = 0.5f;                               // in steps
    bool clip = false;                                        // to the image
};
Tensor prior_boxes(NetBuilder& b, Tensor map, Tensor image, const PriorBoxOptions& options);

// Offsets and confidences lie along the channels, prior after prior. The result has `keep` rows of item, class,
// confidence and box, the best first; those that aren't needed hold zeros.
struct DetectionOptions {
    int classes, keep;
    int background = 0;                       // the class that isn't looked for
    int candidates = 100;                     // of each class
    float confidence_threshold = 0.5f;
    float nms_threshold = 0.3f;               // intersection over union, above which the worse of two boxes goes
};
Tensor detection_output(NetBuilder& b, Tensor offsets, Tensor confidences, Tensor priors,
                        const DetectionOptions& options);
}
