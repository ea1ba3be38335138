// What the denoisers of a single frame cost, against copying it.
#include "bench.h"
#include "mf/fast_denoise.h"
#include "mf/wavelet_denoise.h"
#include "support/night_burst.h"

int main() {
    const cv::Mat1w frame = shoot({.size = {4000, 3000}, .ev = {0}}).frames[0];
    cv::Mat1w out = frame.clone(), spare = frame.clone();
    // A quarter of the frame each way, 750 x 1000, and 255 throughout, so the mask treats no place
    // differently.
    const cv::Mat1b mask(frame.rows / 4, frame.cols / 4, 255);
    const auto copying = [&] { frame.copyTo(spare); };
    // Both denoisers get out, so the second starts from what the first left there.
    compare("fast denoise, 12 megapixels", [&] { fastRawDenoise(out, spare, 0.11f, 14, QBP_RGGB); },
            "copying the frame", copying);
    compare("wavelet denoise, 12 megapixels", [&] { wavelet_denoise_dcraw(out, mask, 2, 14); },
            "copying the frame", copying);
}
