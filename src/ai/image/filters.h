// Small filters for masks: each sample from its neighbours.
//
// Source and destination have one size, 2 x 2 at least (else -2). The scratch holds as many bytes as they have samples;
// a filter that takes one may write over its source. -1: something is null.
//
//     max3x3_u8(mask, mask, scratch);        // grows it by a pixel
#pragma once
#include "ai/image/planes.h"

// 1 4 6 4 1, down and then across, each cut off. What lies within 2 px of an edge isn't filtered in that direction.
int gauss5x5_u8(In8 source, Out8 destination, uint8_t* scratch);

// The window ends at the edges.
int max3x3_u8(In8 source, Out8 destination, uint8_t* scratch);
int min3x3_u8(In8 source, Out8 destination, uint8_t* scratch);

// The outermost rows and columns are copied.
int median3x3_u8(In8 source, Out8 destination);
