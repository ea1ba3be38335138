// How much a frame counts where it differs from the reference: 255 where it agrees, 0 at a score of 511. How much a
// place borrows from its neighbours goes by the same curve.
#pragma once
#include <cstdint>

constexpr int weight_lut_size = 512;

// The score is a sum over n x n samples. A higher sigma merges more: burst.cpp takes 1.2 × the noise, which comes from
// config_sn_param in dkr/tuning.cpp. Returns 4 without a table, else 0.
int32_t QHDRP_BuildWeightLut(uint8_t* lut, int32_t n, float sigma);
