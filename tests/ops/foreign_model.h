// Models for the CPU as another planner writes them: word by word at the format's places, without our records.
//
// Their layers name their scratch, which is as small as the format allows; no tensor tells its planned size, and what
// isn't alive shares its memory with what is.
//
//     for (const ForeignModel& m : foreign_models()) OpenNet net(m.blobs);
#pragma once
#include <string>

#include "ops/net_builder.h"

struct ForeignModel {
    std::string name;
    ops::DataType type;               // of the caller's buffers too: floats for halves
    ops::Shape in, out;
    std::vector<float> input, output; // whole numbers, of which any type holds the sums
    ops::Blobs blobs;
};

// For each kind of packed weights, in all types that it has: a convolution, a pooling and an inner product, or the
// convolution of a volume. They are for an engine of that build.
std::vector<ForeignModel> foreign_models(uint32_t build = 400);
