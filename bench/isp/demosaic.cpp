// What the demosaics that follow edges cost on one core, against the bilinear one.
#include "bench.h"
#include "isp/demosaic.h"
#include "support/night_burst.h"

int main() {
    using namespace raw_engine;
    const cv::Mat1w frame = shoot({.size = {4000, 3000}, .ev = {0}}).frames[0];
    cv::Mat rgb(frame.size(), CV_16UC3);
    cv::setNumThreads(1);
    const auto by = [&](Method method) { return [&, method] { demosaic(frame, rgb, QBP_RGGB, method); }; };
    compare("PPG, 12 megapixels", by(method_ppg), "bilinear", by(method_bilinear));
    compare("RCD", by(method_rcd), "bilinear", by(method_bilinear));
    compare("AHD", by(method_ahd), "bilinear", by(method_bilinear));
}
