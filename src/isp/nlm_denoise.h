// Takes the noise out of one Bayer frame by itself: each small block of samples is averaged with those around it that
// look alike, on four scales.
//
//     int status = NLMRawDenoise(raw, spare, 14);             // both hold the denoised frame afterwards
//
// The frame is worked on in 400 tiles, as samples of 12 bits: the two lowest bits of 14 are lost.
#pragma once
#include "common/view.h"
#include "platform/memory.h"

// Frames of 10, 12 or 14 bits. The strength follows the total gain of the run; from 16 on, so does how much darker the
// guide is, if asked for. When the status isn't 0, the source is as it was: 2 for a side below 16, 4 when memory runs
// out.
int NLMRawDenoise(Out16 source, Out16 destination, int bits, bool darkens_guide = false);

struct NlmNoise {
    float fNoiseVar = 20;      // how different blocks may look to count as alike: 20 … 100
    float fNoiseVar1 = 0;      // the same where the mask isn't 0, if it is the larger one
    float low_isp_gain = 1;    // the guide, which tells what looks alike, is darker by it
    float fScale = 1.5f;       // by how much stricter each coarser scale is than the one before
    float fScale1 = 1;         // and all of them
};

// What NLMRawDenoise calls. The mask has a pixel for every 8 x 8 samples; black levels are those of the four sites, in
// 12 bits. Writes the whole destination, which isn't the source, or nothing.
int Multi_Layer_Single_Frame_Denoise_MultiThread(MemMgrHandle memory, In16 source, Out16 destination, int bits,
                                                 In8 mask, const NlmNoise& noise, const uint32_t (&black_level)[4]);
