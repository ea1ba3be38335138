// How much each cell of each frame counts: the less, the more its difference from the reference stands out from the
// noise that the model expects there. The luminance gives a first weight, and the worst colour has the last word.
#include <array>

#include "common/cells.h"
#include "raw_mf/luminary.h"
#include "raw_mf/mf_impl.h"

namespace {
using BySite = std::array<uint32_t, 4>;

// Calls weigh(row, column) for every cell, rows on all cores.
template <class Weigh> void each_cell(const MF_Impl& fusion, Weigh&& weigh) {
    if (fusion.frameCount < 2) return;
    const cv::Size cells = fusion.fields[0].size();
    parallel_rows(cells.height, [&](int r) {
        for (int c = 0; c < cells.width; ++c) weigh(r, c);
    });
}

// The square of the distance from the image's centre: 1 in its corners.
double off_centre(cv::Point place, cv::Size image) {
    const cv::Point2f centre = cv::Point2f(image - cv::Size(1, 1)) * 0.5f, off = cv::Point2f(place) - centre;
    return double(1 / centre.dot(centre)) * off.dot(off);
}

// Two pixels, with 1 for whatever is less.
cv::v_uint16x8 positive(InSites planes, cv::Point at) {
    return cv::v_reinterpret_as_u16(cv::v_max(cv::v_load(planes(at.y, at.x).val), cv::v_setall_s16(1)));
}

// Adds up a cell: two_pixels(offset) gives values of 14 bits, so four of them fit into a lane.
template <class TwoPixels> BySite sum_by_site(TwoPixels&& two_pixels) {
    cv::v_uint32x4 sums = cv::v_setzero_u32();
    for (int y = 0; y < cell_side; ++y)
        for (int half = 0; half < cell_side; half += 8) {
            cv::v_uint16x8 part = cv::v_setzero_u16();
            for (int x = 0; x < 8; x += 2) part = cv::v_add_wrap(part, two_pixels(cv::Point(half + x, y)));
            sums += cv::v_expand_low(part) + cv::v_expand_high(part);
        }
    BySite found;
    cv::v_store(found.data(), sums);
    return found;
}
}

void MF_Impl::WeighLumi() {
    weights.resize(size_t(frameCount));
    for (cv::Mat& cells : weights) cells.create(fields[0].size(), CV_32FC1);
    const float a = noiseA * strength, b = noiseB * strength;
    const double dark_limit = threshold * luminance_white;
    // In a dark cell the homography's place may be so many times as far off as the matched one, and still wins.
    const double favour_in_black = threshold + 1.3, favour_slope = threshold / luminance_white;
    const std::vector<InS16> luminance(linearGray.begin(), linearGray.end());

    each_cell(*this, [&](int r, int c) {
        const cv::Point place = cell_place(r, c);
        const double mean = cell_mean(luminance[0], place), variance = std::max(mean, 1.0) * a + b;
        const double most = 1 + off_centre(place, halfSize);   // lens shading has raised the noise out there
        for (size_t i = 1; i < luminance.size(); ++i) {
            cv::Point& field = fields[i].at<cv::Point>(r, c);
            field += place;
            double distance = cell_distance(luminance[0], place, luminance[i], field);
            const bool guided = mean <= dark_limit && homographies[i](2, 2) > 0.5;
            if (const auto predicted = guided ? predicted_place(homographies[i], place, halfSize) : std::nullopt) {
                const double other = cell_distance(luminance[0], place, luminance[i], *predicted);
                if ((favour_in_black - mean * favour_slope) * distance > other) {
                    distance = other;
                    field = *predicted;
                }
            }
            weights[i].at<float>(r, c) = float(variance * most / (variance + distance / cell_area));
        }
    });
}

void MF_Impl::WeighColor() {
    constexpr float to_14_bits = 256.46945f;   // of a variance on the luminance's scale: (16383 / 1023)²
    const float a = noiseA * (strength * to_14_bits), b = noiseB * (strength * to_14_bits);
    const std::vector<InSites> planes(cnPlanes.begin(), cnPlanes.end());

    each_cell(*this, [&](int r, int c) {
        const cv::Point place = cell_place(r, c);
        const BySite light = sum_by_site([&](cv::Point offset) { return positive(planes[0], place + offset); });
        for (size_t i = 1; i < planes.size(); ++i) {
            const cv::Point there = fields[i].at<cv::Point>(r, c);
            const BySite differences = sum_by_site([&](cv::Point offset) {
                return cv::v_absdiff(positive(planes[0], place + offset), positive(planes[i], there + offset));
            });
            float& weight = weights[i].at<float>(r, c);
            float least = 1;
            for (size_t site = 0; site < 4; ++site) {
                const float noise = (b + a / cell_area * float(light[site])) * weight;
                const float difference = float(differences[site]) / cell_area;
                least = std::min(least, noise / (difference * difference + noise));
            }
            weight = least;
        }
    });
}
