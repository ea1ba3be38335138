// What the id of a segmentation model means.
//
//     if (const ModelTraits* traits = model_traits(id)) traits->builder(&description);
#pragma once
#include "ai/portrait/model_description.h"

enum class MaskRule {
    all_but_channel_0,         // the probabilities of the other channels
    all_but_channel_1,
    sigmoid,
    winners,                   // of each output by itself, in an order of their own
};

// How a result becomes guide_a.
enum class GuideRule {
    none,
    full_where_second_wins,    // 255 where channel 1 isn't below channel 0, else 0
    half_where_second_wins,    // 127
    stretched_channel_0,       // its probability, stretched to 0 … 255
    stretched_channel_1,
    sigmoid,
};

struct TrimapNumbers {
    int strong = 235, weak = 40;       // above the first: a person; up to the second: background
    int erosions = 3, dilations = 3;   // px by which the band between them grows, inwards and outwards
};

struct ModelTraits {
    QSegModelDesc* (*builder)(QSegModelDesc*) = QSEG_BuildNone;
    MaskRule mask = MaskRule::all_but_channel_0;
    struct { ModelKind of_kind = ModelKind::none; GuideRule rule = GuideRule::none; } guide = {};
    bool resizes_by_area = false;

    // Of models with two networks.
    TrimapNumbers trimap = {};
    bool keeps_its_trimap = false;     // even in a kind that sizes the band by the person
    int person_channel = 1;            // of the coarse network
    bool picture_before_trimap = false;   // as inputs of the fine one

    MaskRule mask_rule(ModelKind kind) const {
        return kind == ModelKind::one_score && mask != MaskRule::all_but_channel_1 ? MaskRule::sigmoid : mask;
    }
    GuideRule guide_rule(ModelKind kind) const {
        if (kind == guide.of_kind) return guide.rule;
        return kind == ModelKind::recurrent ? GuideRule::full_where_second_wins : GuideRule::none;
    }
};

// Null for an id that isn't registered.
const ModelTraits* model_traits(int32_t id);
