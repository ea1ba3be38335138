// From what a caller hands over to what the pipeline takes. What a caller can get wrong comes out as a Fault with its
// status, before any sample is touched.
//
//     check_burst(context, output);
//     const std::vector<_tag_RAWImage> frames = raw_frames(context);
#pragma once
#include <vector>

#include "api/context.h"

// The frames and the output fit the handle and one another, and can be worked with.
void check_burst(const VrlContext& context, const KVIMOFFSCREEN& output);
// One frame alone, of 16 bits too.
void check_single(const KVIMOFFSCREEN& image, const VrlInputInfo& info);

bool share_memory(const KVIMOFFSCREEN& a, const KVIMOFFSCREEN& b);

// Describes the image with rows that follow one another without a gap. Its samples are copied for that when they
// don't lie so, or always.
KVIMOFFSCREEN packed(KVIMOFFSCREEN image, Buffer<uint16_t>& copy, bool always);
// Brings samples from the copy, when there is one, back to the image.
void spread(const Buffer<uint16_t>& copy, const KVIMOFFSCREEN& image, int32_t height);

int make_raw_image(const KVIMOFFSCREEN* image, int32_t ev, uint32_t format, const VrlInputInfo* info,
                   _tag_RAWImage* raw);
// Each over samples of its own: a frame that lies in the memory of an earlier one is copied.
std::vector<_tag_RAWImage> raw_frames(VrlContext& context);

// Levels of 0 become the usual one of the format.
void default_black_levels(VrlInputInfo& info, uint32_t format);
// A table that begins with next to nothing stands for none: all gains are 1 then.
_tag_NOR_LenshadingTable lens_shading(const VrlInputInfo& info);
