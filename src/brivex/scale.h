// Samples of a Bayer frame carried to another scale by tables, one for each colour: from the sensor's scale to the
// library's own, which is signed, without black level and with white at 16383, and back.
//
//     const double gains[] = {2.1, 1, 1.8};                                   // blue, green, red
//     const brivex_clamp_body to_raw(64, gains, 0, 1023, true);
//     to_raw(frame);                                                          // cells are blue, green / green, red
#pragma once
#include <cstdint>

#include "common/view.h"

constexpr int working_white = 16383;

class brivex_clamp_body {
public:
    // Forward: gain × (sample − black). Inverse: black + sample / gain. Both within outmin … outmax.
    brivex_clamp_body(int black, const double (&gains)[3], int outmin, int outmax, bool inverse = false);

    void operator()(OutS16 frame) const;
    int16_t operator()(int colour, int16_t sample) const { return table_[colour][sample]; }

private:
    cv::Mat tables_;
    const int16_t* table_[3];   // each at the entry of sample 0
};
