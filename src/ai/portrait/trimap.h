// A trimap tells what is surely a person, what is surely none, and the band between them that needs a closer look.
//
//     QSEG_Trimap(mem, probabilities, trimap, {});
//     if (QSegRect box; QSEG_MaskBoundingBox(trimap, box)) ...
#pragma once
#include "ai/image/planes.h"
#include "ai/portrait/model_traits.h"
#include "ai/portrait/rect.h"
#include "platform/memory.h"

constexpr uint8_t trimap_person = 255, trimap_unsure = 127, trimap_background = 0;

// From probabilities as bytes. Throws its Fault.
void QSEG_Trimap(MemMgrHandle mem, In8 source, Out8 trimap, const TrimapNumbers& numbers);

// Around all values of 31 and more. Without any it returns false, and a box from the last pixel to the first.
bool QSEG_MaskBoundingBox(In8 plane, QSegRect& box);
