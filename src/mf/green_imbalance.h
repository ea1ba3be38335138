// Evens out the two greens of a Bayer frame, which differ a little on many sensors and leave a mesh in flat areas.
//
// Each green sample is drawn towards a mean that holds the other green: differences up to the threshold vanish, larger
// ones lose the threshold. Samples are signed 16-bit words.
//
//     cv::Mat before;
//     dcraw_GIC(raw, before, 128, 14, QBP_RGGB, 0);
#pragma once
#include <opencv2/core.hpp>

#include "common/bayer.h"

// ref receives the image as it was. The mean is of the diagonal neighbours and the sample itself (mode 0), or of
// eight neighbours up to 2 px away without it (mode 1, for merged frames); other modes only copy. Returns 0.
int dcraw_GIC(cv::Mat& img, cv::Mat& ref, int threshold, int bits, _tag_NOR_BAYER_PATITEMN pattern, int mode);
