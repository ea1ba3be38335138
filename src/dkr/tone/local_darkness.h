// How dark each part of an image is beside its average, as tone mapping wants to know it: the same over a surface,
// whatever its texture, and different on both sides of an edge.
//
//     ltm_base_layer(manager, linear, darkness);       // above 0 where it is dark, below where it is bright
//
// Throws Fault(no_memory).
#pragma once
#include "common/buffer.h"
#include "common/view.h"

// Linear light has 12 bits. Darkness counts in steps of 1/1024 of the natural logarithm. Both are of one size, at least
// 2 x 2.
void ltm_base_layer(MemMgrHandle manager, In16 linear, OutS16 darkness);

// The step under it: an image smoothed over areas of all sizes at once. destination may be the source.
void ltm_pyramid_smooth(MemMgrHandle manager, InS16 source, OutS16 destination);

struct SmallImage {
    Buffer<int16_t> pixels;
    OutS16 image;
    double mean;
};
// Half as wide and high. Where an odd last row or column is left out, the others make up for it in the mean.
SmallImage ltm_downsample2(MemMgrHandle manager, InS16 source);
