// A Bayer frame becomes the half-size images that the fusion of mf_fusion.h works on.
//
//     const SampleCorrection correction(frames[0]);
//     calcLuminary(samples(frames[i]), linear, gray, four, gain, correction, gray_table(luminance_white));
#pragma once
#include <span>

#include "common/records.h"

// The four samples of 2 x 2 in one pixel, by site.
using InSites = View<const cv::Vec4s>;
using OutSites = View<cv::Vec4s>;

constexpr int luminance_white = 1023;   // which half of full scale reaches already

// Brings samples to 14 bits, without black level, times their gain in Q10 and the ISP gain. At most 16383; what lay
// below black is negative, so that noise keeps its mean.
class SampleCorrection {
public:
    explicit SampleCorrection(const _tag_RAWImage& frame);

    // Of row y, as many as `out` holds: an even number from an even column on. They may be corrected in place.
    void operator()(int y, const uint16_t* raw, const uint16_t* gain, std::span<int16_t> out) const;

private:
    int up_, down_;      // bits
    int black_[4];       // by site, 14 bits
    int scale_;          // Q10
    int saturating_;     // from here on any sample gives the same: cut there, its product with scale_ can't overflow
};

// As much of the frame as the results cover, which are of one size and a multiple of 8 wide: the luminance, that
// through the table, and the corrected samples.
void calcLuminary(In16 raw, OutS16 linear, Out8 gray, OutSites four, In16 gain, const SampleCorrection& correction,
                  std::span<const uint8_t> lut);

// Corrects in place what lies to the right of and below a size, and cuts it at 0. All sides are even.
void correct_beyond(cv::Size size, const _tag_RAWImage& frame, In16 gain);
