/*
 * Prepares the darker exposures while the reference is still being made, then fuses them with it.
 * demosic_preprocess must run first: it denoises, enlarges the ghost masks and splits the darker
 * frames into luma and ratio. demosaic_hdr adds the reference and its brightened copy, fuses them
 * and maps the tones. Both share raw_mats[fusion_num], which is in turn a buffer for the denoise,
 * the scaled frame that fills moved highlights, and the brightened copy, so these steps can't
 * change places.
 */
#include "dkr/fusion/demosaic_fusion.h"

#include <cmath>

#include <opencv2/imgproc.hpp>

#include "common/dump.h"
#include "common/gaussian_weights.h"
#include "common/parallel.h"
#include "common/settings.h"
#include "dkr/camera_mode.h"
#include "dkr/fusion/luminance.h"
#include "dkr/fusion/raw_hdr_fusion.h"
#include "dkr/fusion/shared_steps.h"
#include "isp/nlm_denoise.h"
#include "mf/lens_shading.h"
#include "mf/thumbnails.h"
#include "mf/wavelet_denoise.h"

namespace {
void split(RAW_HDR& hdr, int frame, const std::vector<uint16_t>& gamma_table) {
    const size_t k = size_t(frame), spare = size_t(hdr.hdr_num) + k;
    // Slots below hdr_num hold the frames and the brightened copy, so spare ones start at hdr_num.
    // Luma reuses such a slot where there is one and gets new memory otherwise; the ratio gets a
    // new plane either way.
    hdr.luma_images[k] = spare < hdr.raw_mats.size() ? hdr.raw_mats[spare] : hdr.plane(CV_16SC1);
    hdr.ratio_images[k] = hdr.plane(CV_16SC1);
    log_at(2, "bayerCvtYRatio begin %d", frame);
    bayerCvtYRatio(hdr.raw_mats[k], hdr.luma_images[k], hdr.ratio_images[k], hdr.bayer, gamma_table);
    log_at(2, "bayerCvtYRatio end %d", frame);
}

void denoise_dark_frames(RAW_HDR& hdr) {
    const float threshold = wavelet_threshold(hdr.total_gain, 15);
    const CameraMode& mode = camera_mode(GlobalCameraMode);
    const bool wavelet = mode.wavelet_denoise();
    const cv::Mat& spare = hdr.raw_mats[size_t(hdr.fusion_num)];
    const cv::Mat1b shown[] = {cv::Mat1b(hdr.gray_plain[0].size()), cv::Mat1b(hdr.gray_plain[0].size())};
    if (wavelet) calc_weight_samllmask(hdr.gray_plain, shown[0], shown[1]);
    // Leaves out the reference and the frame before it: with three exposures just frame 0 is
    // denoised. The wavelet path has two masks, which is enough for up to four exposures.
    for (size_t k = 0; k + 2 < size_t(hdr.fusion_num); ++k) {
        if (wavelet) wavelet_denoise_dcraw(hdr.raw_mats[k], shown[k], threshold, hdr.bit_depth);
        else tell(keeps_noise, NLMRawDenoise(hdr.raw_mats[k], spare, hdr.bit_depth, mode.darkens_guide));
    }
}

// The masks of what has moved, smooth and as large as the frames.
void enlarge_ghosts(RAW_HDR& hdr) {
    const cv::Size size(hdr.width, hdr.height);
    // A plane of two channels becomes one channel with twice the rows, and the halves serve as the
    // two masks. The resizes below write into them without allocating, because size and type match
    // already.
    const cv::Mat both = hdr.plane(CV_8UC2).reshape(1, 2 * hdr.height);      // in the memory of one frame
    hdr.ghost_hl_large = both.rowRange(0, hdr.height);
    hdr.ghost_mask_large = both.rowRange(hdr.height, 2 * hdr.height);
    // Has to start as zeros, since the masked copy below leaves the pixels of moved highlights
    // untouched.
    cv::Mat highlights, others = cv::Mat::zeros(hdr.ghost_map.size(), CV_8UC1);
    cv::boxFilter(hdr.hl_ghost, highlights, -1, {9, 9});
    save_mat_dump(highlights, "%s/ghost_hl_boxblur.jpg", dump_prefix);
    cv::resize(highlights, hdr.ghost_hl_large, size);
    save_mat_dump(hdr.ghost_hl_large, "%s/ghost_hl_large.jpg", dump_prefix);

    // Tests the map itself, not its blurred copy, so the two kinds of ghosts are disjoint here and
    // can overlap only through their blurs.
    hdr.ghost_map.copyTo(others, hdr.hl_ghost == 0);
    cv::boxFilter(others, others, -1, {5, 5});
    cv::resize(others, hdr.ghost_mask_large, size);
    save_mat_dump(hdr.ghost_mask_large, "%s/ghost_mask_large.jpg", dump_prefix);
}
}

// Weighs three exposures per pixel by how well each is exposed, and gives the first and the third
// their shares of the sum. Weights of 1, 0.5 and 0.5 give 127 and 63. The middle's share isn't
// stored, so the two needn't add up to 255. Where the sum is almost 0 both become 0, which avoids
// dividing by it.
void calc_weight_samllmask(const std::vector<cv::Mat>& thumb_grays, Out8 darkest, Out8 brightest) {
    INVARIANT(thumb_grays.size() >= 3);
    const std::array<float, 256> high = gaussian_weights(138, Flat::above),
                                 middle = gaussian_weights(128, Flat::nowhere),
                                 low = gaussian_weights(118, Flat::below);
    const In8 a = thumb_grays[0], b = thumb_grays[1], c = thumb_grays[2];
    parallel_rows(a.rows, [&](int y) {
        for (int x = 0; x < a.cols; ++x) {
            const float of_a = high[a(y, x)], of_c = low[c(y, x)], sum = of_a + middle[b(y, x)] + of_c;
            darkest(y, x) = sum > 0.0001f ? uint8_t(255 * of_a / sum) : 0;
            brightest(y, x) = sum > 0.0001f ? uint8_t(255 * of_c / sum) : 0;
        }
    });
}

void demosic_preprocess(RAW_HDR& hdr) {
    Stages stage("demosic_preprocess -|||");
    const size_t fusion_num = size_t(hdr.fusion_num), last = size_t(hdr.ref_id);
    hdr.luma_images.resize(size_t(hdr.hdr_num));
    hdr.ratio_images.resize(size_t(hdr.hdr_num));
    // One buffer at raw_mats[fusion_num], for the denoise and for the scaled frame after it.
    hdr.provide_spare_frames(1);

    dump_frame(hdr.raw_mats[0], "%s/-4EV_BeforeDenoise.raw");
    denoise_dark_frames(hdr);
    dump_frame(hdr.raw_mats[0], "%s/-4EV_AfterDenoise.raw");

    // What the reference takes where its highlights have moved.
    scaleRaw(hdr.raw_mats[last - 1], hdr.raw_mats[fusion_num], hdr.bit_depth,
             std::exp2(hdr.evs[last] - hdr.evs[last - 1]));
    enlarge_ghosts(hdr);
    const std::vector<uint16_t> gamma_table = calc_gammaTable(14, hdr.fusion_gamma);
    // Stops short of the reference, whose samples arrive with demosaic_hdr.
    for (int k = 0; k < hdr.ref_id; ++k) split(hdr, k, gamma_table);
    stage.step("bayerCvtYRatio");
}

void demosaic_hdr(RAW_HDR& hdr, const _tag_RAWImage& reference, cv::Mat& output, const effect_param& effect) {
    Stages stage("demosaic_hdr -|||");
    const int fusion_num = hdr.fusion_num, hdr_num = hdr.hdr_num, ref_id = hdr.ref_id;
    INVARIANT(fusion_num == hdr_num - 1);
    INVARIANT(ref_id == fusion_num - 1);
    cv::Mat &brightest = hdr.raw_mats[size_t(ref_id)], &brightened = hdr.raw_mats[size_t(fusion_num)];
    // Shares the memory of the output, so what is written to fusion_out in place arrives there.
    hdr.fusion_out = output;
    brightest = retyped(samples(reference), CV_16SC1);
    for (int i = 0; i < fusion_num; ++i) dump_frame(hdr.raw_mats[size_t(i)], "%s/hdr_frames_repush1_%d.raw", i);

    // Fills moved highlights in the reference from the scaled darker frame. This comes before
    // scaleRaw overwrites that frame, and before the split, so that luma and ratio are made from
    // the filled samples.
    stage("LinearFusionRaw2", [&] { LinearFusionRaw<255, 8>(brightest, brightened, hdr.ghost_hl_large, brightest); });
    for (int i = 0; i < fusion_num; ++i) dump_frame(hdr.raw_mats[size_t(i)], "%s/hdr_frames_repush2_%d.raw", i);

    log_at(2, "calc_gamma_degammaTable begin");
    const std::vector<uint16_t> gamma_table = calc_gammaTable(14, hdr.fusion_gamma);
    // Takes the inverse exponent of the table above, to bring the fused luma back to linear. The
    // gamma must be the same as in demosic_preprocess, or the lumas of the frames wouldn't
    // compare.
    const std::vector<uint16_t> degamma_table = calc_degammaTable(14, 1 / hdr.fusion_gamma);
    log_at(2, "calc_gamma_degammaTable end");
    stage.step("calc_gammaTable");

    // Stays empty in modes that don't lift faces, and goes to map_tones like that.
    cv::Mat thumbnail;   // of the reference, where its faces count
    if (camera_mode(GlobalCameraMode).lifts_faces) {
        thumbnail.create(hdr.thumb_height, hdr.thumb_width, CV_16UC1);
        raw_downsample_fix_for_dro(brightest, thumbnail, _tag_NOR_BAYER_PATITEMN(hdr.bayer), hdr.bit_depth);
    }

    const float scale_ev = 0.3f * effect.sn_scale;
    log_at(2, "ev+ scale_ev=%f", double(scale_ev));
    // An sn_scale of 1 brightens the copy by 0.3 EV, a factor of about 1.23. It is made from the
    // reference with its highlights filled already.
    scaleRaw(brightest, brightened, 14, std::exp2(scale_ev));
    stage.step("scaleRaw");
    // The two frames that demosic_preprocess couldn't split yet; with them luma and ratio are
    // complete for all hdr_num frames.
    for (const int k : {ref_id, fusion_num}) split(hdr, k, gamma_table);
    stage.step("bayer16toyuv16");
    for (int k = 0; k < hdr_num; ++k) {
        save_mat_dump(hdr.luma_images[size_t(k)], "%s/gray_g_%d.jpg", dump_prefix, k);
        save_mat_dump(hdr.ratio_images[size_t(k)], "%s/gray16_ratio_%d.jpg", dump_prefix, k);
    }

    stage("RawHDRFusion", [&] {
        RawHDRFusion(hdr.raw_mats, hdr.luma_images, hdr.ratio_images, hdr.ghost_hl_large, hdr.ghost_mask_large,
                     hdr.portrait_mask, hdr.fusion_out, degamma_table, effect);
    });
    dump_frame(hdr.fusion_out, "%s/fusion_out1.raw");
    // Lets go of the planes before the tones are mapped. Lumas that lie in spare slots are still
    // held by raw_mats.
    hdr.luma_images.clear();
    hdr.ratio_images.clear();
    map_tones(stage, hdr, effect, thumbnail);
}
