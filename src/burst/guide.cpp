/*
 * Turns 14-bit Bayer planes into 8-bit pictures and encodes how two of them differ. GuideTone
 * first works gain, black level and tone curve into one table for each site, so that make_guide
 * has just to smooth a plane and look the result up. compare_guides then takes two such guides and
 * writes one signed difference for each Bayer cell, centred on 128. The two green functions reduce
 * the greens to a single plane instead.
 */
#include "burst/guide.h"

#include <algorithm>
#include <cstdlib>

#include "common/bayer_planes.h"
#include "common/box_mean.h"
#include "common/fixed_point.h"
#include "common/soft_threshold.h"

namespace {
template <class T> T median(T a, T b, T c) { return std::min(std::max(a, b), std::max(std::min(a, b), c)); }

void box_guide(In16 in, Out8 out, int radius, const uint8_t* tone, uint32_t* scratch) {
    const int window = 2 * radius + 1;
    // Q12 and rounded down, 455 for 9 samples and 163 for 25, so a mean can't pass the table's
    // end: nine samples of 16383 give 16379.
    const uint32_t reciprocal = 4096 / uint32_t(window * window);
    box_sums(in, radius, scratch, [&](int y, auto sum) {
        for (int x = 0; x < out.cols; ++x) out(y, x) = tone[(sum(x) * reciprocal + 2048) >> 12];
    });
}

void median_guide(In16 in, Out8 out, const uint8_t* tone, uint32_t* scratch) {
    uint16_t* const row = reinterpret_cast<uint16_t*>(scratch);   // with one sample more on either side
    for (int y = 0; y < in.rows; ++y) {
        const uint16_t* const above = &in(std::max(y - 1, 0), 0);
        const uint16_t* const here = &in(y, 0);
        const uint16_t* const below = &in(std::min(y + 1, in.rows - 1), 0);
        for (int x = 0; x < in.cols; ++x) row[x + 1] = median(above[x], here[x], below[x]);
        row[0] = row[1];
        row[in.cols + 1] = row[in.cols];
        // Works in place: the value written at x is not read again, as the next step begins at x +
        // 1.
        for (int x = 0; x < in.cols; ++x) row[x] = median(row[x], row[x + 1], row[x + 2]);
        for (int x = 0; x < in.cols; ++x) out(y, x) = tone[row[x]];
    }
}

int larger(int a, int b) { return std::abs(b) > std::abs(a) ? b : a; }
}

GuideTone::GuideTone(const uint8_t* lut, int black, const float (&gains)[4]) : levels_(4 << 14) {
    for (int site = 0; site < 4; ++site)
        for (int sample = 0; sample < 1 << 14; ++sample) {
            // Q14 in 64 bits, since a 14-bit sample times a Q14 gain can pass 32. With black 1000
            // and gain 2, sample 1500 becomes 2000, and (2000 + 8) >> 4 picks entry 125.
            const int64_t lifted = (int64_t{black} << 14) + (sample - black) * int64_t{to_int(gains[site] * 16384)};
            const int64_t level = (((lifted + 8192) >> 14) + 8) >> 4;
            levels_[size_t(site << 14 | sample)] = lut[std::clamp<int64_t>(level, 0, tone_lut_size - 1)];
        }
}

void make_guide(In16 tile, Out8 guide, int radius, const GuideTone& tone, uint32_t* scratch) {
    for (int site = 0; site < 4; ++site)
        if (radius) box_guide(plane_of(tile, site), plane_of(guide, site), radius, tone.of(site), scratch);
        else median_guide(plane_of(tile, site), plane_of(guide, site), tone.of(site), scratch);
}

void compare_guides(In8 guide, In8 reference, int pattern, int threshold, Out8 map) {
    // The greens lie on a diagonal, at sites 0 and 3 or 1 and 2, so the partner of a site is 3
    // minus it.
    const int green = std::min(site_of(pattern, channel_gr), site_of(pattern, channel_gb)), other = 1 - green;
    for (int y = 0; y < map.rows; ++y) {
        const auto difference = [&](int site) {
            const uint8_t *const a = &plane_of(guide, site)(y, 0), *const b = &plane_of(reference, site)(y, 0);
            return [=](size_t x) { return a[x] - b[x]; };
        };
        const auto green1 = difference(green), green2 = difference(3 - green);
        const auto other1 = difference(other), other2 = difference(3 - other);
        uint8_t* const to = &map(y, 0);
        along_row(size_t(map.cols), [=](size_t x) {
            const int of_green = larger(green1(x), green2(x)), of_other = larger(other1(x), other2(x));
            // At exactly 10 more the greens still decide: 14 against 4 keeps 4, 15 against 4 takes
            // 15.
            const int d = std::abs(of_other) - std::abs(of_green) > 10 ? of_other : of_green;
            to[x] = uint8_t(std::clamp(128 + (soft_threshold(d, threshold) >> 1), 113, 143));
        });
    }
}

void QHDRP_GreenGuideHalf(In16 tile, Out8 green, int pattern, const GuideTone& tone, Out8 other, uint32_t* scratch) {
    const int first = site_of(pattern, channel_gr), second = site_of(pattern, channel_gb);
    box_guide(plane_of(tile, first), green, 1, tone.of(first), scratch);
    box_guide(plane_of(tile, second), other, 1, tone.of(second), scratch);
    for (int y = 0; y < green.rows; ++y)
        for (int x = 0; x < green.cols; ++x) green(y, x) = uint8_t((green(y, x) + other(y, x) + 1) >> 1);
}

void QHDRP_GreenGuide(In16 tile, Out8 green, int pattern, const uint8_t* lut) {
    const In16 upper = plane_of(tile, site_of(pattern, channel_gr));
    const In16 lower = plane_of(tile, site_of(pattern, channel_gb));
    // Two white samples give (32766 + 16) >> 5 = 1024, hence the bound on the index.
    for (int y = 0; y < green.rows; ++y)
        for (int x = 0; x < green.cols; ++x)
            green(y, x) = lut[std::min((upper(y, x) + lower(y, x) + 16) >> 5, tone_lut_size - 1)];
}
