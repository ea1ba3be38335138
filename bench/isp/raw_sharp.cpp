// What sharpening a whole frame costs, against copying it.
#include "bench.h"
#include "common/raw_format.h"
#include "isp/raw_sharp.h"
#include "support/night_burst.h"

int main() {
    const cv::Mat1w frame = shoot({.size = {4000, 3000}, .ev = {0}}).frames[0];
    cv::Mat1w out = frame.clone(), spare = frame.clone();
    KVIMOFFSCREEN raw = {};
    convertRaw2Kvim(out, &raw, QBP_RGGB, 14);
    // raw is source and destination at once, so each turn sharpens what the last one left. frame
    // itself stays as it was shot.
    compare("sharpening, 12 megapixels", [&] { raw_sharp(nullptr, &raw, &raw, {.strength = 40, .strength_base = 40}); },
            "copying the frame", [&] { frame.copyTo(spare); });
}
