// The trained network that finds people, as a model of the engine. Its tensors are fp32.
//
//     const ops::Blobs model = portrait_model({.side = 320}, TarnBackendId::cpu);
//
// It sees a square picture in B, G, R, 0 … 1, and gives two channels of the same size: zeros, and a score that is
// positive for a person.
#pragma once
#include "ops/net_builder.h"

struct PortraitForm {
    int side;                          // px, a multiple of 16
    bool takes_bytes = false;          // the picture is 0 … 255
    bool gives_probabilities = false;  // a softmax follows
};
ops::Blobs portrait_model(const PortraitForm& form, TarnBackendId backend);

// Its layers, which tools/convert_portrait.py writes during the build. The picture is multiplied by the scale.
ops::Tensor portrait_scores(ops::NetBuilder& b, ops::Tensor picture, float input_scale);
