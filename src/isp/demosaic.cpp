/*
 * Turns a Bayer frame into three channels by one of four methods, corrects colours with a matrix,
 * or fills in green alone. The demosaics write straight into an image that the caller has
 * allocated, and the colour correction works in place on such an image. Green alone comes back as
 * a new image.
 */
#include "isp/demosaic.h"

#include <algorithm>

#include <opencv2/imgproc.hpp>

#include "common/bayer.h"
#include "common/fixed_point.h"
#include "common/parallel.h"
#include "common/view.h"
#include "isp/demosaic_methods.h"

namespace {
void bilinear(const cv::Mat& raw, const cv::Mat& out, _tag_NOR_BAYER_PATITEMN pattern) {
    // OpenCV names a pattern by the second and third sample of its second row. These codes are those of the pattern
    // with red and blue exchanged, so that red lands in channel 0.
    constexpr int codes[] = {cv::COLOR_BayerRG2BGR, cv::COLOR_BayerGR2BGR,
                             cv::COLOR_BayerGB2BGR, cv::COLOR_BayerBG2BGR};
    // cvtColor keeps a destination whose size and type already fit, so the result lands in the
    // memory of `out` through this second header.
    cv::Mat colour = retyped(out, CV_16UC3);
    cv::cvtColor(retyped(raw, CV_16UC1), colour, codes[pattern]);
}
}

void raw_engine::demosaic(const cv::Mat& raw, cv::Mat& out, int pattern, int method) {
    INVARIANT(out.size() == raw.size() && out.type() == CV_MAKETYPE(out.depth(), 3));
    const auto known = is_bayer_pattern(pattern) ? _tag_NOR_BAYER_PATITEMN(pattern) : QBP_BGGR;
    switch (method) {
    case method_bilinear: return bilinear(raw, out, known);
    case method_ppg: return PPG_Demosaic(raw, out, known).run_demosic();
    case method_rcd: return RCD_Demosaic(raw, out, known).run_demosic();
    default: return AHD_Demosaic(raw, out, known).run_demosic();
    }
}

void raw_engine::linear_srgb(cv::Mat& image, const float* matrix, int bits) {
    int32_t q14[9];
    for (int i = 0; i < 9; ++i) q14[i] = to_int(matrix[i] * 16384);
    const int32_t most = (1 << bits) - 1;
    const View<cv::Vec3s> pixels = image;
    parallel_rows(pixels.rows, [&](int y) {
        int16_t* c = pixels(y, 0).val;
        for (int x = 0; x < pixels.cols; ++x, c += 3) {
            // Copied first, because the loop below overwrites the pixel it reads.
            const int32_t r = c[0], g = c[1], b = c[2];
            // In q14, 1.0 is 16384. A matrix row of 1.5, -0.25, -0.25 turns 1000, 400, 200 into
            // 22118400, and the shift makes that 1350.
            for (int i = 0; i < 3; ++i)
                c[i] = int16_t(std::clamp((q14[3 * i] * r + q14[3 * i + 1] * g + q14[3 * i + 2] * b) >> 14, 0, most));
        }
    });
}

cv::Mat bayer_interG_bilinear(const cv::Mat& src, int pattern) {
    cv::Mat dst = src.clone();
    const In16 in = src;
    const Out16 out = dst;
    const int bottom = in.rows - 1, right = in.cols - 1;
    const int first = pattern == QBP_RGGB || pattern == QBP_BGGR ? 0 : 1;   // of another colour, in row 0
    parallel_rows(in.rows, [&](int y) {
        for (int x = first ^ (y & 1); x < in.cols; x += 2) {
            // At an edge the neighbour inside stands in for the absent one and so counts twice.
            const int beside = in(y, x > 0 ? x - 1 : 1) + in(y, x < right ? x + 1 : right - 1);
            const int above = in(y > 0 ? y - 1 : 1, x) + in(y < bottom ? y + 1 : bottom - 1, x);
            const bool edge_row = y == 0 || y == bottom, edge_column = x == 0 || x == right;
            // Corners are cut off, but for the top right one.
            const int rounding = edge_row && (y > 0 || x == 0) ? 0 : 2;
            // On an edge only the pair that lies along it counts. A bottom corner with 10 beside
            // it and 13 above has both twice: 46 >> 2 = 11.
            if (edge_row != edge_column) out(y, x) = uint16_t((edge_row ? beside : above) >> 1);
            else out(y, x) = uint16_t((beside + above + rounding) >> 2);
        }
    });
    return dst;
}
