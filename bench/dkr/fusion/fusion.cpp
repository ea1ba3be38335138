// What the parts of the fusion cost at 12 megapixels, each against reading and writing its data once.
#include <opencv2/imgproc.hpp>

#include "bench.h"
#include "common/parallel.h"
#include "common/settings.h"
#include "dkr/fusion/demosaic_fusion.h"
#include "dkr/fusion/fusion_weights.h"
#include "dkr/fusion/laplacian_blending.h"
#include "dkr/fusion/luminance.h"
#include "dkr/tone/dynamic_range.h"
#include "support/night_burst.h"

namespace {
// The whole stage, but for the denoise: in this mode it leaves a dark picture alone.
void fuse(const std::vector<_tag_RAWImage>& frames, cv::Mat& out) {
    // A global that the fusion reads rather than an argument; it is set before the first call and
    // put back to 0 at the end.
    GlobalCameraMode = 515;
    RAW_HDR hdr(frames, 3, 1, true, nullptr, 2, {});
    const cv::Mat dark = cv::Mat::zeros(hdr.thumb_height, hdr.thumb_width, CV_8UC1);
    // Assigning a cv::Mat shares its pixels, so both ghost maps and the three gray images are one
    // black picture.
    hdr.ghost_map = hdr.hl_ghost = dark;
    hdr.gray_plain.assign(3, dark);
    effect_param effect = {};
    effect.sn_scale = 1;
    effect.tone_length = 10;
    demosic_preprocess(hdr);
    demosaic_hdr(hdr, frames[2], out, effect);
    GlobalCameraMode = 0;
}
}

int main() {
    const cv::Size size(4000, 3000);
    // Without shift or rotation the three exposures already lie on each other, so fuse needs no
    // alignment.
    NightBurst burst = shoot({.size = size, .ev = {-4, -2, 0}, .shift = 0, .rotation = 0});
    const std::vector<uint16_t> gamma = calc_gammaTable(14, 2.3f);

    std::vector<cv::Mat> luminance, ratio, weights;
    for (int k = 0; k < 4; ++k) {
        for (std::vector<cv::Mat>* images : {&luminance, &ratio, &weights}) images->emplace_back(size, CV_16SC1);
        // Four exposures are made from one frame, each twice as bright as the one before: 8 >> k
        // divides by 8, 4, 2 and 1 for k = 0 to 3.
        bayerCvtYRatio(burst.frames[2] / (8 >> k), luminance[size_t(k)], ratio[size_t(k)], QBP_RGGB, gamma);
    }
    const cv::Mat still(size, CV_8UC1, cv::Scalar(0));
    cv::Mat out(size, CV_16SC1), frame = burst.frames[2].clone();

    std::vector<cv::Mat> copies(8);
    for (cv::Mat& copy : copies) copy.create(size, CV_16SC1);
    // Returns the work for compare. The count is captured by value because the parameter is gone
    // when the lambda runs. Only four sources exist, so i % 4 reads them again for copies 4 to 7;
    // the count may not exceed the eight images in copies.
    const auto copying = [&](size_t frames) {   // on all cores, as the stages work
        return [&, frames] {
            parallel_rows(size.height, [&](int y) {
                for (size_t i = 0; i < frames; ++i) luminance[i % 4].row(y).copyTo(copies[i].row(y));
            });
        };
    };
    compare("luminance and ratio", [&] { bayerCvtYRatio(frame, luminance[3], ratio[3], QBP_RGGB, gamma); },
            "copying 2 frames", copying(2));
    compare("weights", [&] { calc_weight_mask(luminance, {}, weights, still, still, 14); },
            "copying 4 frames", copying(4));
    // Works on the weights that the row before has filled, so the order of these rows matters.
    compare("blending", [&] { Laplacianblending(luminance, weights, out, {}, 14, {}, {ratio[1], ratio[2], ratio[3]}); },
            "copying 8 frames", copying(8));
    // frame is a clone: whatever happens to it here doesn't reach burst.frames[2], which the whole
    // stage reads below.
    compare("tone mapping", [&] { raw_dro(frame, QBP_RGGB, 14, {10, 20}); }, "copying the frame", copying(1));

    // Releases the images of the rows above, so they don't count in the baseline.
    luminance = ratio = weights = copies = {};
    const std::vector<_tag_RAWImage> frames = {burst.raw(0), burst.raw(1), burst.raw(2)};
    // The first call sets the system's high-water mark back, the second reads what is held now.
    // Without the first, before would still contain the peak of the rows above.
    peak_memory();
    const double before = peak_memory();
    std::printf("%-44s %9.2f ms\n", "whole stage without the denoise", fastest([&] { fuse(frames, out); }, 5));
    std::printf("%-44s %9.0f MB\n", "and its memory beside the frames", peak_memory() - before);
}
