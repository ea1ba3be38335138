// What it costs to warp a 12-megapixel Bayer frame, on one core and on all, against copying it.
#include "bench.h"
#include "mf/raw_warp.h"
#include "support/night_burst.h"

int main() {
    const NightBurst burst = shoot({.size = {4000, 3000}, .ev = {0}});
    const cv::Mat frame = burst.frames[0];
    cv::Mat warped = frame.clone(), offset_x = cv::Mat::zeros(750, 1000, CV_32FC1), offset_y = offset_x.clone();
    for (const bool turned : {false, true})
        for (const int threads : {1, cv::getNumberOfCPUs()}) {
            cv::setNumThreads(threads);
            const double angle = turned ? 0.3 * CV_PI / 180 : 0;
            get_homo_offset({.A = {1, -angle, angle, 1}, .t = {3, 2}}, offset_x, offset_y);
            std::printf("%d threads: ", threads);
            compare(turned ? "turned by 0.3 degrees" : "shifted",
                    [&] { warp_rawimage_by_maps(frame, warped, offset_x, offset_y); },
                    "copying the frame", [&] { frame.copyTo(warped); }, 20);
        }
}
