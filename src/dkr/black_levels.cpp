/*
 * Changes samples in place and updates the fields that describe them along with them, so that each
 * step can rely on the one before. The bit depth comes first, because the black levels are evened
 * out with the first frame's white for all frames. Shifting the levels comes last and leaves the
 * samples alone. The list must not be empty for the first two steps, which read frames[0].
 */
#include "dkr/black_levels.h"

#include <algorithm>

#include "common/bayer.h"
#include "common/bit_depth.h"
#include "common/fixed_point.h"
#include "common/parallel.h"
#include "common/settings.h"
#include "common/view.h"
#include "dkr/exposure_levels.h"
#include "dkr/merge/merge.h"

void batchConvertRawBits(std::vector<_tag_RAWImage>& frames, int depth) {
    if (const int black = camera_mode(GlobalCameraMode).black_level)
        for (_tag_RAWImage& frame : frames) std::ranges::fill(frame.blackLevel, black);
    // Decided once for all frames, before the loop changes the level that it looks at.
    const bool convert_black = frames[0].blackLevel[0] <= 960;   // else it is one of 14 bits already
    for (_tag_RAWImage& frame : frames) {
        unsigned char* const bytes = reinterpret_cast<unsigned char*>(frame.data);
        CovertRawToCertainBit(bytes, bytes, frame.width, frame.height, frame.pitch, frame.bitDepth, depth);
        // Needs the old depth, which is overwritten below. From 10 to 14 bits the shift is 4, and
        // a black of 64 becomes 1024.
        const int shift = depth - frame.bitDepth;
        if (convert_black)
            for (int32_t& black : frame.blackLevel) black = shift >= 0 ? black << shift : black >> -shift;
        frame.bitDepth = depth;
    }
}

void even_out_black_levels(std::vector<_tag_RAWImage>& frames) {
    const int black = frames[0].blackLevel[0], white = (1 << frames[0].bitDepth) - 1;
    for (_tag_RAWImage& frame : frames) {
        if (std::ranges::count(frame.blackLevel, black) == 4) continue;
        int from[4], stretch_q15[4];   // of each site
        for (int site = 0; site < 4; ++site) {
            from[site] = frame.blackLevel[channel_at(frame.bayer, site)];
            // Maps the site's own black to the common one and keeps white: with white 16383, black
            // 1024 and a site at 1008 the factor is 32733 / 32768. The lower bound of 1 avoids a
            // division by zero when a level reaches white.
            stretch_q15[site] = ((white - black) << 15) / std::max(white - from[site], 1);
        }
        const Out16 raw = samples(frame);
        parallel_rows(raw.rows, [&](int y) {
            for (int x = 0; x < raw.cols; ++x) {
                const int site = 2 * (y & 1) + (x & 1);
                // Negative below black, so that noise there survives around the new level.
                const int light = mul_q<15>(raw(y, x) - from[site], stretch_q15[site]);
                raw(y, x) = uint16_t(std::clamp(black + light, 0, white));
            }
        });
        std::ranges::fill(frame.blackLevel, black);
    }
}

void even_out_isp_gains(std::vector<_tag_RAWImage>& frames) {
    for (auto from = frames.begin(), to = from; from != frames.end(); from = to) {
        // Finds the last frame before a step in exposure; the increment then makes the range
        // include it.
        to = std::adjacent_find(from, frames.end(), next_level);
        if (to != frames.end()) ++to;
        const auto [darker, brighter] = std::ranges::minmax_element(from, to, {}, &_tag_RAWImage::ispGain);
        if (darker->ispGain == brighter->ispGain) continue;
        const float least = std::max(darker->ispGain, 1.0f);
        for (_tag_RAWImage& frame : std::span(from, to)) {
            if (frame.ispGain == least) continue;
            // With gains of 1.5 and 3, the second frame gets its samples doubled and a gain of
            // 1.5. Its sensor gain doubles as well, which keeps the product of both gains.
            const float rest = frame.ispGain / least;
            copy_brightened(frame, frame, rest);
            frame.sensorGain *= rest;
            frame.ispGain = least;
        }
    }
}

void shift_black_levels(std::vector<_tag_RAWImage>& frames, const BlackShift& shift, float isp_gain) {
    if (isp_gain < shift.from) return;
    // A default BlackShift is full from a gain of 0 on, with a most of 0, and so changes nothing.
    const bool full = isp_gain >= shift.to;
    // With from 4, to 6, offset -32 and slope 8, a gain of 5 moves the levels by 8, and 6 reaches
    // the most of 16.
    const int by = full ? shift.most : to_int(shift.offset + shift.slope * isp_gain);
    for (size_t i = 0; i < frames.size(); ++i) {
        if (i == 1 && !shift.second_frame) continue;
        for (int level = shift.first_level; level < 4; ++level)
            frames[i].blackLevel[level] += i == 1 && level == 3 && !full ? std::max(4 * by, -8) : by;
    }
}
