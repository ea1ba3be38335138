/*
 * Pulls the greens of a Bayer frame towards a local mean, in place. The mode picks the mean and
 * the border; the untouched copy in ref supplies samples and neighbours while results go to the
 * image, so no row depends on another's output.
 */
#include "mf/green_imbalance.h"

#include "common/parallel.h"
#include "common/soft_threshold.h"
#include "common/view.h"

namespace {
int diagonals(const int16_t* g, ptrdiff_t pitch) { return g[-pitch - 1] + g[-pitch + 1] + g[pitch - 1] + g[pitch + 1]; }

// Half the weight is the sample's own: 1000 among diagonals of 1040 has the mean 1020, and a
// threshold of 16 leaves 1016.
int narrow_mean(const int16_t* g, ptrdiff_t pitch) { return (diagonals(g, pitch) + 4 * g[0]) >> 3; }

int wide_mean(const int16_t* g, ptrdiff_t pitch) {
    return (diagonals(g, pitch) + g[-2 * pitch] + g[2 * pitch] + g[-2] + g[2]) >> 3;
}

// The border keeps its values.
template <int border, int (*mean)(const int16_t*, ptrdiff_t)>
void correct(InS16 ref, OutS16 img, int threshold, int white, int phase) {
    parallel_rows(img.rows - 2 * border, [&](int row) {
        // With phase 1 the first row for border 1 starts at column 1, with phase 0 at column 2.
        const int y = row + border, first_green = border + ((y + border + phase + 1) & 1);
        for (int x = first_green; x < img.cols - border; x += 2) {
            const int m = mean(&ref(y, x), ref.pitch);
            img(y, x) = int16_t(std::clamp(m + soft_threshold(ref(y, x) - m, threshold), 0, white));
        }
    });
}
}

int dcraw_GIC(cv::Mat& img, cv::Mat& ref, int threshold, int bits, _tag_NOR_BAYER_PATITEMN pattern, int mode) {
    img.copyTo(ref);
    const int phase = (pattern ^ (pattern >> 1)) & 1;   // 1 where the top left sample is green
    const int white = (1 << bits) - 1;
    if (mode == 0) correct<1, narrow_mean>(ref, img, threshold, white, phase);
    if (mode == 1) correct<5, wide_mean>(ref, img, threshold, white, phase);
    return 0;
}
