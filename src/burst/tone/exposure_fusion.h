// Fuses a dark and a bright exposure scale by scale, so that the change from one to the other leaves no seam.
//
//     fuse_two_exposures(memory, dark, bright, weight, fused);      // all of one size
//
// The exposures have 8 bits, the result 12 and a sign. At a weight of 0 it is the bright exposure, at 128 the dark one,
// and above that it goes on beyond the dark one.
#pragma once
#include "common/view.h"
#include "platform/memory.h"

void fuse_two_exposures(MemMgrHandle memory, In8 dark, In8 bright, In8 weight, OutS16 fused);   // throws 4

// The middle of an 8-bit level, at 12 bits.
constexpr int16_t at_12_bits(uint8_t level) { return int16_t(16 * level + 8); }

// A weight of 2048 takes the first, 0 the second.
constexpr int16_t blend_q11(int first, int second, int weight) {
    return int16_t((first * weight + (2048 - weight) * second + 1024) >> 11);
}
