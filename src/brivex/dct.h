// The cosine transform of a block's 16 columns, and its inverse. Both keep lengths: coefficient 0 is the sum × 0.25.
#pragma once

// 16 x 16, row by row. Source and destination may be the same block.
void brivex_dct16_columns(const float* source, float* destination);
void brivex_idct16_columns(const float* source, float* destination);
