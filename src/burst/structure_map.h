// How much detail a tile shows around each place, so that a sharper frame can count more than a blurred one.
//
//     QHDRP_StructureMap(reference, pattern, tone, planes, scratch, reference_structure);
//     QHDRP_StructureMap(frame, pattern, tone, planes, scratch, structure);
//     structure_ratio(structure, reference_structure);
//
// A map has one byte for each 2 x 2 quads.
#pragma once
#include "burst/guide.h"

constexpr int neutral_structure = 128;   // as a ratio: 1.0

// The tile is taken apart into colour planes, of at least 3 x 3 quads. It works in `planes`, which is as large as two
// of them, and in the scratch of box_sums.
void QHDRP_StructureMap(In16 tile, int pattern, const GuideTone& tone, Out8 planes, uint32_t* scratch, Out8 map);

// Turns a frame's map into its ratio to the reference's, Q7 within 0.8 … 1.2; neutral where the reference is flat.
void structure_ratio(Out8 map, In8 reference);
