// The demosaics that follow edges, for raw_engine::demosaic: one object does one image.
//
//     RCD_Demosaic(raw, out, QBP_RGGB).run_demosic();
#pragma once
#include "common/bayer.h"
#include "common/view.h"

namespace raw_engine {

enum Colour { red, green, blue };   // channels of the output

// Which colours a pattern has where.
struct Mosaic {
    _tag_NOR_BAYER_PATITEMN pattern;

    int colour(int y, int x) const { return colour_of(channel_at(pattern, 2 * (y & 1) + (x & 1))); }
    // The first place of a row, from x on, that is red or blue, and the first one that is green.
    int first_coloured(int y, int x) const { return x + (colour(y, x) == green); }
    int first_green(int y, int x) const { return x + (colour(y, x) != green); }
    // Red or blue: the one that the row has.
    int colour_of_row(int y) const { return colour(y, first_coloured(y, 0)); }
};
constexpr int opposite(int red_or_blue) { return red + blue - red_or_blue; }

// Green at a red or blue sample, from the samples of a line through it: the mean of its two neighbours, corrected by
// the curvature of its own colour, and not beyond either of them.
template <class Sample> int green_along(const Sample* at, ptrdiff_t step) {
    const int before = at[-step], after = at[step];
    const int guess = (2 * (before + at[0] + after) - at[-2 * step] - at[2 * step]) >> 2;
    return std::min(std::max(guess, std::min(before, after)), std::max(before, after));
}

class Base_Demosaic {
public:
    // Borrows both images.
    Base_Demosaic(const cv::Mat& raw_img, const cv::Mat& out_img, _tag_NOR_BAYER_PATITEMN pattern);
    virtual ~Base_Demosaic() = default;
    virtual void run_demosic() = 0;

protected:
    // Each sample goes into its own channel.
    void pre_interpolate();
    // Pixels so close to an edge get their sample, and for the other colours the mean of those beside them: rounded by
    // the first, cut off by the second.
    void fill_border(int border) { average_border(border, true); }
    void fill_border_from_raw(int border) { average_border(border, false); }

    In16 raw;
    View<cv::Vec3w> out;
    int width, height;
    Mosaic mosaic;

private:
    void average_border(int border, bool rounds);
};

// Adaptive homogeneity-directed: interpolates along rows and along columns, and takes the smoother of the two.
struct AHD_Demosaic final : Base_Demosaic {
    using Base_Demosaic::Base_Demosaic;
    void run_demosic() override;
};

// Patterned pixel grouping: each colour comes from the direction with the smaller gradient.
struct PPG_Demosaic final : Base_Demosaic {
    using Base_Demosaic::Base_Demosaic;
    void run_demosic() override;
};

// Ratio-corrected: directions are mixed by how little the picture changes along them.
struct RCD_Demosaic final : Base_Demosaic {
    using Base_Demosaic::Base_Demosaic;
    void run_demosic() override;
};

}
