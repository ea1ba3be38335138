/*
 * Reduces each 2×2 cell of a Bayer frame to one linear luminance, then scales that by four gains
 * and looks each product up in a gamma table. Both entry points run the same template and differ
 * in the sample type and in the shifts that match their bit depths. Within a row the luminance is
 * complete before the exposures read it back.
 */
#include "dkr/fusion/synthetic_exposures.h"

#include <algorithm>
#include <cmath>

#include "common/fixed_point.h"
#include "common/parallel.h"

namespace {
// The way from the sum over a cell to a code.
struct Scales {
    int sum_shift;     // to the luminance,
    int brightest;     // which ends here
    int gain_offset;   // EV by which gains are lower than they are in Q10
    int index_shift;   // from luminance × gain to a place in the table
    int code_shift;    // from its entries to 12 bits
};

template <class Sample>
void expose(View<const Sample> frame, const std::vector<cv::Mat>& exposures, Out16 luminance,
            _tag_NOR_BAYER_PATITEMN pattern, Brightening stops, std::span<const uint16_t> gamma_table, Scales scales) {
    const int width = frame.cols, height = frame.rows, thumb_w = exposures[0].cols, thumb_h = exposures[0].rows;
    INVARIANT(width == 2 * thumb_w && height == 2 * thumb_h);
    // With all = 5 and base = 1 these are 0, 2, 4 and 5 EV. At an offset of 5 the gains become 32,
    // 128, 512 and 1024.
    const float brighter_by[] = {0, (stops.all - stops.base) * 0.5f, stops.all - stops.base, stops.all};
    int32_t gains[4];
    for (size_t k = 0; k < 4; ++k) gains[k] = to_int(std::exp2(brighter_by[k] - float(scales.gain_offset)) * 1024);
    const int64_t last = std::ssize(gamma_table) - 1;

    parallel_rows(thumb_h, [&](int y) {
        const auto row_of_channel = [&](Channel c) {
            const int site = site_of(pattern, c);
            return &frame(2 * y + row_of(site), column_of(site));
        };
        const Sample *const red = row_of_channel(channel_r), *const gr = row_of_channel(channel_gr);
        const Sample *const gb = row_of_channel(channel_gb), *const blue = row_of_channel(channel_b);
        uint16_t* const level = &luminance(y, 0);
        for (int x = 0; x < thumb_w; ++x) {
            const int32_t r = red[2 * x], g = (gr[2 * x] + gb[2 * x]) >> 1, b = blue[2 * x];
            // The weights add up to 8, and the brightest channel has 6 of them. Channels of 800,
            // 400 and 400 give 5600, and >> 3 makes that 700, where a plain mean is 533.
            const int32_t sum = r + g + b + 5 * std::max(std::max(r, g), b);
            level[x] = uint16_t(std::clamp(sum >> scales.sum_shift, 0, scales.brightest));
        }
        for (size_t k = 0; k < 4; ++k) {
            uint16_t* const code = &Out16(exposures[k])(y, 0);
            for (int x = 0; x < thumb_w; ++x) {
                // Brighter exposures run past the table and stop at its last entry: 32767 × 32 >>
                // 10 is 1023, the end of 10 bits, but × 128 gives 4095.
                const int64_t index = std::min((int64_t{level[x]} * gains[k]) >> scales.index_shift, last);
                code[x] = uint16_t(gamma_table[size_t(index)] >> scales.code_shift);
            }
        }
    });
}
}

void raw_hdrframes_down2_4(In16 frame, const std::vector<cv::Mat>& exposures, Out16 luminance,
                           _tag_NOR_BAYER_PATITEMN pattern, Brightening stops, std::span<const uint16_t> gamma_table) {
    expose(frame, exposures, luminance, pattern, stops, gamma_table,
           {.sum_shift = 3, .brightest = 32767, .gain_offset = 5, .index_shift = 10, .code_shift = 2});
}

void raw_hdrframes_down2_4_int32(View<const int32_t> frame, const std::vector<cv::Mat>& exposures, Out16 luminance,
                                 _tag_NOR_BAYER_PATITEMN pattern, Brightening stops,
                                 std::span<const uint16_t> gamma_table, int bits) {
    // For 20 bits the sum shifts by 7: 3 for the weights and 4 to reach 16 bits.
    expose(frame, exposures, luminance, pattern, stops, gamma_table,
           {.sum_shift = bits - 13, .brightest = 65535, .gain_offset = 3, .index_shift = 11, .code_shift = 0});
}
