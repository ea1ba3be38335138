// Non-local means on a whole frame, against OpenCV's on its four colour planes where Debian's photo module is at hand.
#include "bench.h"
#include "common/bayer_planes.h"
#include "isp/nlm_denoise.h"
#include "support/night_burst.h"

#ifdef WITH_OPENCV_PHOTO
#include <opencv2/photo.hpp>
#endif

int main() {
    const cv::Mat1w frame = shoot({.size = {4000, 3000}, .ev = {0}}).frames[0];
    cv::Mat1w out = frame.clone(), spare = frame.clone(), planes(2 * frame.rows, frame.cols / 2);
    const auto ours = [&] { NLMRawDenoise(out, spare, 14); };
    compare("non-local means, 12 megapixels", ours, "copying the frame", [&] { frame.copyTo(spare); });
#ifdef WITH_OPENCV_PHOTO
    const auto theirs = [&] {
        split_bayer(frame, planes);
        for (int i = 0; i < 4; ++i) {
            const cv::Mat plane = planes.rowRange(i * planes.rows / 4, (i + 1) * planes.rows / 4);
            cv::Mat smooth;
            cv::fastNlMeansDenoising(plane, smooth, {100}, 3, 3, cv::NORM_L1);   // patches and search: 3 x 3
        }
    };
    compare("non-local means, 12 megapixels", ours, "OpenCV's", theirs, 3);
#endif
}
