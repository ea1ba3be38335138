// A merged Bayer frame as the tone mapping sees it: 14 bits, whatever the depth of the burst was.
//
//     const MergedFrame frame(merged, format, params);
//     const int light = frame.green_sum(y, x);
#pragma once
#include "burst/burst.h"
#include "common/bayer.h"
#include "common/raw_format.h"

struct MergedFrame {
    static constexpr int depth = 14, tone_depth = 12;   // of the samples, and of what gains are found on

    In16 samples;
    RawFormat format;          // of these samples
    QHDRP_Params params;       // with black levels of their depth

    MergedFrame(In16 merged, RawFormat of_burst, const QHDRP_Params& as_taken)
        : samples(merged), format(combine_format(of_burst.pattern, depth)), params(as_taken) {
        for (int32_t& black : params.blackLevel) black <<= depth - of_burst.depth;
    }

    cv::Size cells() const { return samples.size() / 2; }

    // Both greens of a Bayer cell together, above black, at 12 bits each.
    int green_sum(int y, int x) const {
        const auto light = [&](Channel green) {
            const int site = site_of(format.pattern, green);
            const int sample = samples(2 * y + row_of(site), 2 * x + column_of(site));
            return (sample >> (depth - tone_depth)) - (params.blackLevel[green] >> (depth - tone_depth));
        };
        return light(channel_gr) + light(channel_gb);
    }
};
