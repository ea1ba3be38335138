// What the passes over a whole Bayer frame cost, against copying it.
#include "bench.h"
#include "common/bit_depth.h"
#include "mf/thumbnails.h"
#include "mf/white_balance.h"
#include "support/night_burst.h"

int main() {
    NightBurst burst = shoot({.size = {4000, 3000}, .ev = {0}});
    // frame shares the burst's pixels, while copy has its own for the passes to write to.
    cv::Mat frame = burst.frames[0], copy = frame.clone();
    const _tag_RAWImage raw = burst.raw(0);
    const auto copying = [&] { frame.copyTo(copy); };
    const char* const copied = "copying the frame";

    // Gets copy and no other image. compare times the copying after all turns of the pass, which
    // leaves copy equal to frame again before the next row starts.
    compare("white balance in", [&] { apply_awbgain_scale(copy, raw.awbGain, QBP_RGGB, 0, 1, 14, 14, false); },
            copied, copying);
    compare("white balance out", [&] { apply_awbgain_scale(copy, raw.awbGain, QBP_RGGB, 0, 1, 14, 14, true); },
            copied, copying);
    compare("14 to 10 bits", [&] { convert_bits(frame, copy, 14, 10); }, copied, copying);

    // 750 x 1000 is a quarter of the frame's 3000 x 4000 each way. gray starts empty, unlike the
    // others.
    cv::Mat preview(750, 1000, CV_8UC3), plain = preview.clone(), gray, luminance(750, 1000, CV_16UC1);
    compare("colour previews",
            [&] { spit_raw_bgr_down4(frame, preview, plain, raw.awbGain, QBP_RGGB, 1, 1024, 14, true); },
            copied, copying);
    compare("green thumbnail", [&] { RAWImage_G_downsample(raw, gray, 2); }, copied, copying);
    compare("luminance thumbnail", [&] { raw_downsample_fix_for_dro(frame, luminance, QBP_RGGB, 14); },
            copied, copying);
}
