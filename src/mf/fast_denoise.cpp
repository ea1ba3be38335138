#include "mf/fast_denoise.h"

#include "common/fixed_point.h"
#include "common/parallel.h"
#include "common/soft_threshold.h"

int fastRawDenoise(OutS16 image, OutS16 reference, float strength, int bits, _tag_NOR_BAYER_PATITEMN pattern) {
    INVARIANT(reference.size() == image.size());
    copy_rows(image, reference);

    const int32_t strength_q8 = to_int(strength * 256), most = (1 << bits) - 1;
    const int site = site_of(pattern, channel_gr), green = row_of(site) ^ column_of(site);   // parity of y + x
    parallel_rows(image.rows - 4, [&](int row) {
        const int y = row + 2;
        const auto line = [&](int i) { return &reference(y + i, 0); };
        const int16_t *const in = line(0), *const above = line(-1), *const below = line(1);
        const int16_t *const above2 = line(-2), *const below2 = line(2);
        int16_t* const out = &image(y, 0);
        for (int x = 2; x < image.cols - 2; ++x) {
            // Green has the other green on its diagonals; red and blue have their like two samples away. Working out
            // both and taking one keeps the loop free of branches.
            const int diagonal = above[x - 1] + above[x + 1] + below[x - 1] + below[x + 1];
            const int straight = in[x - 2] + above2[x] + below2[x] + in[x + 2];
            const int mean = ((((y + x) & 1) == green ? diagonal : straight) + 4 * in[x]) >> 3;
            const int threshold = (mean * strength_q8) >> 8;
            out[x] = int16_t(std::clamp(mean + soft_threshold(in[x] - mean, threshold), 0, most));
        }
    });
    return 0;
}
