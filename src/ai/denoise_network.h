// The denoise network, which tools/denoise has trained, as a model for the engine.
//
// It sees the samples of a cell as four planes R, G, G, B in the gamma domain, 0 … 1, with lens shading and white
// balance in them, and isn't told the noise. What it adds to them it finds at full, half and a quarter of their size.
// So sides are multiples of 4, and a cell's result depends on its place modulo 4 and on cells up to 16 away.
//
//     const ops::Blobs model = denoise_model(ops::DataType::f16, ops::Backend::opencl, 544, 544);
#pragma once
#include "ai/runtime/network.h"
#include "ops/net_builder.h"

// Sides count cells. The result comes out multiplied by the scale. Throws the builder's Faults.
ops::Blobs denoise_model(ops::DataType type, ops::Backend backend, int rows, int columns, float scale = 1);

// The same as a network for our neural runtime, or for the stand-in of a phone's.
std::vector<std::byte> denoise_network(int rows, int columns, float scale = 1, uint32_t mark = own_mark);
