// Lifts the dark regions of a Bayer frame, and never darkens anything: the frame's luminance, a quarter as wide and
// high, is tone-mapped (local_tone_mapping.h), and every sample takes the gain that this comes to around it.
//
//     raw_dro(frame, QBP_RGGB, 14, {.length = 20, .contrast = 20});
//
// Samples are lifted up to 32767, whatever the bit depth. Their gains need an image like the frame, for which a caller
// may have room.
#pragma once
#include <vector>

#include <opencv2/core.hpp>

#include "common/bayer.h"
#include "common/view.h"
#include "dkr/tone/local_tone_mapping.h"

void raw_dro(cv::Mat& image, _tag_NOR_BAYER_PATITEMN bayer, int bits, ToneMapping parameters, cv::Mat room = {});

// Also brings faces up to their brightness in a reference frame, whose thumbnail is that of raw_downsample_fix_for_dro
// (thumbnails.h). The mask has the size of the thumbnail, and is smoothed; an empty one leaves raw_dro.
void raw_dro_withref(cv::Mat& image, _tag_NOR_BAYER_PATITEMN bayer, int bits, ToneMapping parameters,
                     cv::Mat& face_mask, const cv::Mat& reference, cv::Mat room = {});

// The steps. Thumbnails are CV_16SC1: displayed levels have 10 bits, linear ones 12.

// A shift of bits − 7 gives levels as they are, one of bits − 8 twice as bright.
void raw_dro_downsample(const cv::Mat& image, cv::Mat& displayed, cv::Mat& linear, _tag_NOR_BAYER_PATITEMN bayer,
                        int shift);
int raw_dro_ltm(MemMgrHandle manager, cv::Mat& displayed, ToneMapping parameters);   // the status of ltm_process
// Puts levels through a curve, three quarters of the way on a face and a quarter elsewhere. Strong: through the curve
// first, and then all of the way and half of it through once more.
void apply_face_curve(OutS16 displayed, In8 face_mask, const std::vector<uint16_t>& curve, bool strong = false);
