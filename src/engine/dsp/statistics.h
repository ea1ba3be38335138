// Carries the statistics that a net on the DSP has left in its external object over into one for OpenCL.
//
// Both objects list the same entries. Of each, the first tensor goes from 8 or 16 bits to real numbers, and the second,
// floats, becomes 1 / (the entry's factor · value). Rows on both sides are rounded up to 128 elements.
#pragma once
#include <cstddef>
#include <span>

// 101: the objects don't belong together, or no entry has types that can be carried over. 2: one of them is damaged.
int carry_statistics_over(std::span<const std::byte> from_dsp, void* for_opencl);
