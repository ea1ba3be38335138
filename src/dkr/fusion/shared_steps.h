// Steps that the demosaic fusion has in common with the linear one.
//
//     LinearFusionRaw<128, 7>(darker, brighter, mask, out);      // 0 keeps the darker frame, 128 takes the other
#pragma once
#include "common/parallel.h"
#include "common/view.h"
#include "dkr/raw_hdr.h"
#include "dkr/stage.h"

// For the darkest frame: it rises with the gain from a base, which counts in fifteenths.
float wavelet_threshold(float total_gain, float base);

// Takes the second frame by the mask, and the first one by what that lacks of the whole. out may be either.
template <int whole, int shift> void LinearFusionRaw(In16 first, In16 second, In8 mask, Out16 out) {
    parallel_rows(out.rows, [&](int y) {
        const uint16_t *const from = &first(y, 0), *const to = &second(y, 0);
        const uint8_t* const share = &mask(y, 0);
        const std::span<uint16_t> row = out.row(y);
        along_row(row.size(), [&](size_t x) {
            row[x] = uint16_t(((whole - share[x]) * from[x] + share[x] * to[x]) >> shift);
        });
    });
}

// The last step: lifts the dark regions of fusion_out. With the reference's thumbnail, also its faces.
void map_tones(Stages& stage, RAW_HDR& hdr, const effect_param& effect, const cv::Mat& reference_thumbnail = {});

// The name has a place for the folder, and may have one for the number.
void dump_frame(const cv::Mat& raw, const char* name, int number = 0);
