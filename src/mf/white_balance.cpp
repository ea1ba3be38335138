/*
 * Multiplies a Bayer image in place by one Q10 gain for each site of the cell and by a common
 * scale. Forward, the gain comes first; inverse, the scale comes first and then the reciprocal of
 * the gain.
 */
#include "mf/white_balance.h"

#include <algorithm>

#include "common/fixed_point.h"
#include "common/parallel.h"
#include "common/view.h"

int apply_awbgain_scale(cv::Mat& image, const float* gains, _tag_NOR_BAYER_PATITEMN pattern, int, float scale,
                        int gain_bits, int out_bits, bool inverse) {
    if (!is_bayer_pattern(pattern)) {
        report_error("Bad argument", __func__, __FILE__, __LINE__, "Unknown u32PixelArrayFormat  %d\n");
        return 0;
    }
    float site_gain[4];
    awb_gains_to_bayer(gains, site_gain, pattern);
    // 0 … 64: products stay in 32 bits.
    const auto q10 = [](float factor) { return uint32_t{to_int<uint16_t>(factor)}; };
    uint32_t gain[4];
    for (int site = 0; site < 4; ++site)
        gain[site] = q10(inverse ? 1 / site_gain[site] * 1024 + 0.5f : site_gain[site] * 1024);
    const uint32_t scale_q10 = q10(scale * 1024 + 0.5f);
    const uint32_t most = (1u << out_bits) - 1, most_gained = (1u << gain_bits) - 1;

    const Out16 raw = image;
    parallel_rows(raw.rows, [&](int y) {
        uint16_t* const row = &raw(y, 0);
        // Gains lie in the order of the cell's sites, two for each row.
        const uint32_t even = gain[2 * (y & 1)], odd = gain[2 * (y & 1) + 1];
        if (inverse) {
            for (int x = 0; x < raw.cols; ++x) {
                // Adding 512 rounds to nearest, and even 65535 * 65535 + 512 fits in 32 bits.
                const uint32_t scaled = std::min((512 + scale_q10 * row[x]) >> 10, most);
                row[x] = uint16_t(std::min((512 + scaled * (x & 1 ? odd : even)) >> 10, most));
            }
        } else {
            for (int x = 0; x < raw.cols; ++x) {
                // Truncates, and clips to gain_bits before the scale. A gain of 2 is 2048 and
                // turns 1000 into 2000.
                const uint32_t gained = uint16_t(std::min(((x & 1 ? odd : even) * row[x]) >> 10, most_gained));
                row[x] = uint16_t(std::min((gained * scale_q10) >> 10, most));
            }
        }
    });
    return 0;
}
