// Lens shading and digital gain: a coarse grid of gains becomes a plane of gains for each Bayer site, and frames are
// corrected by them in place.
//
//     Buffer<uint16_t> block(memory, size_t(raw.width) * raw.height);
//     const GainPlanes planes = gain_planes(block.data(), {raw.width, raw.height});
//     lsc_rescale(lsc, planes, raw.bayer, raw.awbGain, 1);
//     apply_lsc_digitalgain(raw, planes);                // black is 0 now, and the ISP gain is in the samples
#pragma once
#include <array>

#include "common/bayer.h"
#include "common/records.h"
#include "common/view.h"

// One for each site of a cell, half as wide and high as the frame. Q10.
using GainPlanes = std::array<Out16, 4>;

// The four planes one after the other in a block with as many entries as the frame has samples.
GainPlanes gain_planes(uint16_t* block, cv::Size frame);

// Fills the planes from the grid and from the white-balance gains of R, G and B; without a grid, from the latter alone.
// The strength, 0 … 1, tells how much of the shading is corrected: the grid is left with its gains for that.
void lsc_rescale(_tag_NOR_LenshadingTable& lsc, const GainPlanes& planes, int pattern, const float* gains,
                 float strength);

// The gains as one image that is laid out like the frame, with even sides. Q10: 64 and more saturate. Here each green
// has a grid of its own, and all of the shading is corrected. An unknown pattern counts as RGGB without white balance.
void lsc_resize(const _tag_NOR_LenshadingTable& lsc, Out16 mosaic, int pattern, const float* gains);

void apply_lsc_digitalgain(const _tag_RAWImage& raw, const GainPlanes& planes);

// A constant factor, limited to the bit depth. dst may be src.
void scaleRaw(const cv::Mat& src, const cv::Mat& dst, int depth, float factor);
