/*
 * Merges raw frames into one linear frame at the exposure of the darkest and passes it on to the
 * HDR and tone mapping steps. linearfusion_preprocess scales the frames before the reference,
 * denoises depending on the work mode, and blends each into the next, so that the one just before
 * the reference gathers them all. linearfusion_hdrplus then adds the reference, either in
 * fusion_out or in a 32-bit image of greater depth. Frames are reworked in place and spare ones
 * serve as scratch memory, so the two functions must run in this order, once per set of frames.
 */
#include "dkr/fusion/linear_fusion.h"

#include <cmath>

#include <opencv2/imgproc.hpp>

#include "common/bit_depth.h"
#include "common/dump.h"
#include "common/fixed_point.h"
#include "dkr/camera_mode.h"
#include "dkr/deghost/hard_masks.h"
#include "dkr/fusion/shared_steps.h"
#include "dkr/fusion/single_bayer_hdr.h"
#include "isp/nlm_denoise.h"
#include "mf/fast_denoise.h"
#include "mf/lens_shading.h"
#include "mf/wavelet_denoise.h"

namespace {
// Brings a frame to the exposure of the darkest one, at so many bits.
float factor_to_darkest(const RAW_HDR& hdr, int frame, int bits) {
    // For 14-bit frames brought to 15 bits, the darkest gets 2^1 = 2 and one that is 4 EV brighter
    // 2^(1 - 4) = 1/8; at 20 bits the latter becomes 2^(6 - 4) = 4.
    return std::exp2(float(bits - hdr.bit_depth) - hdr.evs[size_t(frame)] + hdr.evs[0]);
}

// The hard mask of a frame, as large as the frame. It lies in the first spare one.
cv::Mat large_mask(const RAW_HDR& hdr, int frame) {
    // This header owns no memory: the spare frame must exist beforehand, and the next call
    // overwrites the mask. As size and type already fit, resize writes there and allocates
    // nothing.
    cv::Mat mask(hdr.height, hdr.width, CV_8UC1, hdr.raw_mats[size_t(hdr.fusion_num)].data);
    cv::resize(hdr.hard_masks[size_t(frame)], mask, mask.size());
    return mask;
}

void blend(In16 darker, In16 frame, In8 mask, Out16 out) {
    LinearFusionRaw<whole_hard_mask, hard_mask_bits>(darker, frame, mask, out);
}

void denoise_darkest(RAW_HDR& hdr, const CameraMode& mode, float threshold, const cv::Mat& spare) {
    const cv::Mat& darkest = hdr.raw_mats[0];
    if (mode.wavelet_denoise()) {
        const cv::Mat shown = whole_hard_mask - hdr.hard_masks[1];
        wavelet_denoise_dcraw(darkest, shown, threshold, linear_bits);
    } else {
        // The frame has been scaled to linear_bits by now, but this denoiser is given
        // hdr.bit_depth, so the samples go there and back.
        convert_bits(darkest, darkest, linear_bits, hdr.bit_depth);
        tell(keeps_noise, NLMRawDenoise(darkest, spare, hdr.bit_depth, mode.darkens_guide));
        convert_bits(darkest, darkest, hdr.bit_depth, linear_bits);
    }
}

// The reference joins the darker frames in fusion_out.
void add_reference(Stages& stage, RAW_HDR& hdr) {
    const cv::Mat &reference = hdr.raw_mats[size_t(hdr.ref_id)], &darker = hdr.raw_mats[size_t(hdr.ref_id) - 1];
    log_at(2, "scaleRaw begin");
    // Both inputs of the blend must share one exposure and depth; the darker frame has had its
    // scaling in linearfusion_preprocess.
    scaleRaw(reference, reference, linear_bits, factor_to_darkest(hdr, hdr.ref_id, linear_bits));
    log_at(2, "scaleRaw end");
    dump_frame(reference, "%s/hdr_frames_adjsut_%d.raw", hdr.ref_id);
    const cv::Mat mask = large_mask(hdr, hdr.ref_id);
    stage("LinearFusionRaw", [&] { blend(darker, reference, mask, hdr.fusion_out); });
    save_mat_dump(mask, "%s/hard_mask_large_%d.jpg", dump_prefix, hdr.ref_id);
}

// The same with 20 bits, in an image of its own.
cv::Mat1i accumulate_reference(const RAW_HDR& hdr) {
    constexpr int darker_gain = 1 << (accumulated_bits - linear_bits);
    // Takes the reference from its own depth to the larger one in a single step, which keeps low
    // bits that scaling to linear_bits first could drop. A factor of 4 becomes 1024.
    const int gain_q8 = to_int(std::round(factor_to_darkest(hdr, hdr.ref_id, accumulated_bits) * 256));
    const InS16 reference = hdr.raw_mats[size_t(hdr.ref_id)], darker = hdr.raw_mats[size_t(hdr.ref_id) - 1];
    const cv::Mat1b mask = large_mask(hdr, hdr.ref_id);
    cv::Mat1i accumulated(mask.size());
    parallel_rows(mask.rows, [&, gain_q8](int y) {
        const int16_t *const from = &darker(y, 0), *const to = &reference(y, 0);
        const uint8_t* const share = mask[y];
        const std::span<int32_t> row = View<int32_t>(accumulated).row(y);
        for (size_t x = 0; x < row.size(); ++x) {
            // The darker frame is at the right exposure already and lacks only the extra bits. The
            // mask is the share of the reference; the darker frame gets the remainder.
            const int32_t of_darker = darker_gain * from[x] * (whole_hard_mask - share[x]);
            row[x] = (of_darker + mul_q_down<8>(to[x], gain_q8) * share[x]) >> hard_mask_bits;
        }
    });
    save_mat_dump(mask, "%s/%dx%d_hard_mask_large_%d.jpg", dump_prefix, hdr.width, hdr.height, hdr.ref_id);
    return accumulated;
}
}

void linearfusion_preprocess(RAW_HDR& hdr) {
    const CameraMode& mode = camera_mode(GlobalCameraMode);
    // The first spare frame holds the large masks, the second is scratch memory for denoising, so
    // they don't collide. This has to come before either is used.
    hdr.provide_spare_frames(2);
    const std::vector<cv::Mat>& frames = hdr.raw_mats;
    const cv::Mat& spare = frames[size_t(hdr.fusion_num) + 1];

    for (int i = 0; i < hdr.ref_id; ++i) {
        const float factor = factor_to_darkest(hdr, i, linear_bits);
        log_at(2, "scaleRaw %d raw_scale %f begin", i, double(factor));
        scaleRaw(frames[size_t(i)], frames[size_t(i)], linear_bits, factor);
        log_at(2, "scaleRaw %d raw_scale %f end", i, double(factor));
        dump_frame(frames[size_t(i)], "%s/hdr_frames_adjsut_%d.raw", i);
    }
    if (mode.twenty_bits) {
        cv::resize(hdr.hl_ghost, hdr.ghost_hl_large, {hdr.width / 2, hdr.height / 2});
        save_mat_dump(hdr.ghost_hl_large, "%s/ghost_hl_large.jpg", dump_prefix);
    }

    const float fast_denoise_thre = (6 * hdr.total_gain + 50) / 1000;
    const float wavelet_denoise_thre = mode.wavelet_denoise() ? wavelet_threshold(hdr.total_gain, 6) : 1;
    log_at(2, "fast_denoise_thre %f", double(fast_denoise_thre));
    log_at(2, "wavelet_denoise_thre %f", double(wavelet_denoise_thre));
    // Done before the blends, which would otherwise carry the noise of the darkest frame into the
    // later ones.
    if (hdr.ai_workmode == 1 && hdr.fusion_num >= 3) denoise_darkest(hdr, mode, wavelet_denoise_thre, spare);

    // Each frame takes in all darker ones.
    for (int k = 1; k < hdr.ref_id; ++k) {
        log_at(2, "resize begin %d", k);
        const cv::Mat mask = large_mask(hdr, k);
        log_at(2, "resize end %d", k);
        save_mat_dump(mask, "%s/hard_mask_large_%d.jpg", dump_prefix, k);
        log_at(2, "LinearFusionRaw begin %d", k);
        // Frame k - 1 already contains those before it, so k has to rise. With the reference at 2,
        // frame 0 goes into frame 1 and that is all; with it at 1, the loop does nothing.
        blend(frames[size_t(k) - 1], frames[size_t(k)], mask, frames[size_t(k)]);
        log_at(2, "LinearFusionRaw end %d", k);
    }

    if (hdr.ai_workmode == 0) {
        log_at(2, "fastRawDenoise begin");
        // The frame before the reference has gathered the darker ones, so a single pass covers
        // them all.
        fastRawDenoise(frames[size_t(hdr.ref_id) - 1], spare, fast_denoise_thre, linear_bits,
                       _tag_NOR_BAYER_PATITEMN(hdr.bayer));
        log_at(2, "fastRawDenoise end");
    }
}

void linearfusion_hdrplus(RAW_HDR& hdr, const _tag_RAWImage& reference, cv::Mat& output, const effect_param& effect) {
    Stages stage("linearfusion_hdrplus -|||");
    const int fusion_num = hdr.fusion_num;
    INVARIANT(fusion_num == 2 || fusion_num == 3);
    // Copies the header only: both names refer to the same pixels.
    hdr.fusion_out = output;
    hdr.raw_mats[size_t(hdr.ref_id)] = retyped(samples(reference), CV_16SC1);
    for (int i = 0; i < fusion_num; ++i) dump_frame(hdr.raw_mats[size_t(i)], "%s/hdr_frames_repush_%d.raw", i);

    const bool twenty_bits = camera_mode(GlobalCameraMode).twenty_bits;
    cv::Mat accumulated;
    if (twenty_bits) accumulated = accumulate_reference(hdr);
    else add_reference(stage, hdr);

    log_at(2, "hdr_bit_offset=%f", double(effect.fEVBase));
    // The linear frame sits at the exposure of the darkest, so the distance to the reference comes
    // on top: a base of 0.5 with the reference 4 EV above makes 4.5.
    const Brightening stops = {.all = effect.fEVBase + hdr.evs[size_t(hdr.ref_id)] - hdr.evs[0],
                               .base = effect.fEVBase};
    Single_Bayer_HDR(accumulated, hdr.fusion_out, hdr.raw_mats, hdr.ghost_hl_large, hdr.portrait_mask,
                     _tag_NOR_BAYER_PATITEMN(hdr.bayer), effect, stops);
    // Gives back four bytes per pixel before tone mapping starts.
    accumulated.release();
    stage.step("Single_Bayer_HDR");
    dump_frame(hdr.fusion_out, "%s/fusion_out1_hdr.raw");

    if (!twenty_bits) {
        // Returns from linear_bits to the depth of the frames; from 15 to 14 bits the factor is
        // 0.5.
        scaleRaw(hdr.fusion_out, hdr.fusion_out, hdr.bit_depth, std::exp2(float(hdr.bit_depth - linear_bits)));
        stage.step("scaleRaw");
        dump_frame(hdr.fusion_out, "%s/fusion_out2_bitscale.raw");
    }
    map_tones(stage, hdr, effect);
}
