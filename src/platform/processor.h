// What the processor can do beyond what every 64-bit Arm can.
#pragma once

// Halves can be computed with. Elsewhere than on Arm they always can: exactly, and slowly.
bool has_half_arithmetic();
// Arm's dot product of four bytes.
bool has_dot_product();
