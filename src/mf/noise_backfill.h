// Gives a denoised frame part of its grain back, taken from a noisier version of the same frame.
//
// An intensity is how much of the denoising stays: 100 gives nothing back, 0 all of it. Samples are signed 16-bit
// words; both frames have one size and pattern. A frame of an unknown pattern is reported, and stays as it is.
//
//     backfill_raw_nosie(noisy, denoised, 80);
#pragma once
#include <opencv2/core.hpp>

#include "common/records.h"

// Each colour by itself, weaker by its white balance. Returns 0.
int backfill_raw_nosie(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised, int denoise_intensity);

// Only what the four samples of a cell have in common, with an intensity of its own where the portrait mask is set.
// The mask is 8-bit and of any size, or empty. Returns 0.
int backfill_Lumnoise_with_mask(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised, int depth,
                                int denoise_intensity, int portrait_intensity, const cv::Mat& portrait_mask);
