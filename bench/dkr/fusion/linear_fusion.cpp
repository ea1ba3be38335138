// What the linear fusion with its hard masks costs at 12 megapixels, against the demosaic fusion. Neither denoises, and
// each has five spare frames.
#include "bench.h"
#include "common/settings.h"
#include "dkr/deghost/hard_masks.h"
#include "dkr/deghost/hdr_alignment.h"
#include "dkr/fusion/demosaic_fusion.h"
#include "dkr/fusion/linear_fusion.h"
#include "support/night_burst.h"

namespace {
constexpr int turns = 7, spare_frames = 5, without_denoise = 2;

struct Cost {
    // Starts at the largest double so that the first turn's time replaces it in std::min.
    double milliseconds = std::numeric_limits<double>::max(), megabytes = 0;
};

// Fusion uses the frames up, so every turn gets them anew.
template <class Fuse> Cost measure(NightBurst burst, int mode, int camerastate, Fuse&& fuse) {
    // Both globals stay set after the return; each call of measure sets them anew.
    GlobalCameraMode = mode;
    GlobalCamerastate = camerastate;
    effect_param effect = {};
    effect.sn_scale = effect.fEVBase = 1;
    effect.tone_length = 10;
    // Copies headers, not pixels. The loop then puts clones into burst.frames, so fusion uses
    // those up while taken, and the caller's burst with it, keeps the original pixels for the next
    // turn and the next measurement.
    const std::vector<cv::Mat1w> taken = burst.frames;
    // Filling with 1 writes to every page. Pages that were merely reserved would become resident
    // during the fusion and be counted as its memory.
    const auto touched_frame = [&] { return cv::Mat(burst.options.size, CV_16SC1, cv::Scalar(1)); };
    Cost cost;
    for (int turn = 0; turn < turns; ++turn) {
        for (size_t i = 0; i < taken.size(); ++i) burst.frames[i] = taken[i].clone();
        RAW_HDR hdr({burst.raw(0), burst.raw(1), burst.raw(2)}, 3, without_denoise, camerastate != 3, nullptr,
                    camerastate, {});
        get_warp_martix(hdr);
        // Takes its size from gray_plain[0], which must therefore exist by now. Zeros mark no
        // ghosts, and unlike in fusion.cpp each map has pixels of its own.
        for (cv::Mat* map : {&hdr.ghost_map, &hdr.hl_ghost}) *map = cv::Mat::zeros(hdr.gray_plain[0].size(), CV_8UC1);
        for (int i = 0; i < spare_frames; ++i) hdr.raw_mats.push_back(touched_frame());
        cv::Mat out = touched_frame();
        // Called twice: once to set the mark back after the preparations, once to read the level
        // from which this turn's growth is counted.
        peak_memory();
        const double before = peak_memory();
        // One turn for fastest, since a second would find the frames used up. The minimum over the
        // turns is taken here instead, while the memory keeps its maximum.
        cost.milliseconds = std::min(cost.milliseconds, fastest([&] { fuse(hdr, burst.raw(2), out, effect); }, 1));
        cost.megabytes = std::max(cost.megabytes, peak_memory() - before);
    }
    return cost;
}

void by_demosaic(RAW_HDR& hdr, const _tag_RAWImage& reference, cv::Mat& out, const effect_param& effect) {
    // Blackening the gray images happens inside the timed call and is part of this fusion's time.
    for (cv::Mat& gray : hdr.gray_plain) gray.setTo(0);   // the wavelet denoise leaves a dark picture alone
    demosic_preprocess(hdr);
    demosaic_hdr(hdr, reference, out, effect);
}

void linearly(RAW_HDR& hdr, const _tag_RAWImage& reference, cv::Mat& out, const effect_param& effect) {
    // The masks are timed together with the fusion, and have to be there before
    // linearfusion_hdrplus runs.
    calc_hard_masks(hdr.gray_plain, hdr.max_plain, hdr.hard_masks, samples(reference), QBP_RGGB, 14, hdr.ghost_map,
                    hdr.hl_ghost);
    linearfusion_preprocess(hdr);
    linearfusion_hdrplus(hdr, reference, out, effect);
}
}

int main() {
    const NightBurst burst = shoot({.size = {4000, 3000}, .ev = {-4, -2, 0}, .shift = 0, .rotation = 0});
    // Measured once, as the yardstick for both rows below.
    const Cost other = measure(burst, 515, 2, by_demosaic);
    for (const auto& [name, mode] : {std::pair("linear fusion, 15 bits", 1), {"linear fusion, 20 bits", 1651}}) {
        const Cost cost = measure(burst, mode, 3, linearly);
        std::printf("%-44s %9.2f ms = %7.2f x demosaic fusion (%.2f ms), %.0f MB (%.0f MB)\n", name, cost.milliseconds,
                    cost.milliseconds / other.milliseconds, other.milliseconds, cost.megabytes, other.megabytes);
    }
}
