/*
 * Takes one burst from raw frames to the finished picture: preprocessing fills the burst's arrays,
 * the merge joins MFArray, and the fusion combines the merged frame with the aligned exposures. In
 * AI mode 1 the denoise runs beside this, first on the second-brightest exposure during the merge,
 * then on the merged frame during the alignment, and a frame given to it is off limits until the
 * wait. The output buffer is in turn the fallback picture, the noisy merged frame and the result,
 * so stages that read it must stay ahead of those that overwrite it.
 */
#include "dkr/tenebra_run_main.h"

#include <cmath>
#include <optional>

#include "common/buffer.h"
#include "common/dump.h"
#include "common/fixed_point.h"
#include "common/frame_pool.h"
#include "common/log.h"
#include "common/parallel.h"
#include "common/raw_format.h"
#include "common/settings.h"
#include "common/view.h"
#include "dkr/ai_run.h"
#include "dkr/camera_state.h"
#include "dkr/correct_image.h"
#include "dkr/deghost/deghost.h"
#include "dkr/deghost/hdr_alignment.h"
#include "dkr/fusion/demosaic_fusion.h"
#include "dkr/fusion/linear_fusion.h"
#include "dkr/merge/merge.h"
#include "dkr/param_log.h"
#include "dkr/portrait_mask.h"
#include "dkr/preprocess.h"
#include "dkr/raw_hdr.h"
#include "dkr/stage.h"
#include "dkr/tone/portrait_bright.h"
#include "isp/raw_sharp.h"
#include "mf/green_imbalance.h"
#include "mf/noise_backfill.h"
#include "mf/white_balance.h"

namespace {
void dump(const _tag_RAWImage& frame, const char* name, int number = 0) {
    SaveData(frame.data, frame.width * frame.height * 2, name, dump_prefix, number);
}

// Works in Q10: a factor of 1.5 takes 1000 to 1500. Negative samples are kept, and both signs are
// limited to working_most. The product has 64 bits so that it can't overflow before the limit
// applies.
void multiply(const _tag_RAWImage& frame, float factor) {
    const int gain_q10 = to_int(factor * 1024 + 0.5f);
    const OutS16 raw = samples(frame);
    parallel_rows(raw.rows, [&](int y) {
        for (int16_t& v : raw.row(y))
            v = int16_t(std::clamp<int64_t>((int64_t{v} * gain_q10) >> 10, -working_most, working_most));
    });
}

// Unlike multiply, this cuts negative samples off at 0.
void clamp_to_14_bits(const _tag_RAWImage& frame) {
    const OutS16 raw = samples(frame);
    parallel_rows(raw.rows, [&](int y) {
        for (int16_t& v : raw.row(y)) v = std::clamp<int16_t>(v, 0, working_most);
    });
}

// What a debugging caller finds in his own frames 1 to 3 after the run: the result of the merge before and after the
// AI denoise, and the reference frame alone.
class DebugFrames {
public:
    // The frame comes by value and is pointed to the private copy, so the shading gain leaves the
    // burst's own samples alone. Has to be called before the merge, after which the reference no
    // longer stands alone.
    void keep_first(_tag_RAWImage frame, const GainPlanes& shading) {
        if (!g_dump_enabled) return;
        samples(frame).copyTo(frames_[2]);
        frame.data = frames_[2].ptr<uint16_t>();
        apply_lsc_digitalgain(frame, shading);
    }
    void keep_merged(const _tag_RAWImage& merged, const _tag_RAWImage& denoised) {
        if (!g_dump_enabled) return;
        samples(merged).copyTo(frames_[0]);
        samples(denoised).copyTo(frames_[1]);
    }
    // The three images go to the caller's frames 1 to 3, so the burst needs four. copyTo writes
    // into the caller's memory only as long as size and type agree; otherwise OpenCV would
    // allocate a new image and the caller would see nothing.
    void hand_out(const std::vector<_tag_RAWImage>& input) const {
        if (!g_dump_enabled || input.size() < 4) return;
        for (size_t i = 0; i < 3; ++i) {
            cv::Mat frame = samples(input[i + 1]);
            frames_[i].copyTo(frame);
        }
    }

private:
    cv::Mat frames_[3];
};

void even_out_greens(Stages& stage, const _tag_RAWImage& frame, int threshold, int mode, const char* step) {
    cv::Mat raw = retyped(samples(frame), CV_16SC1), before;
    log_at(2, "dcraw_GIC begin");
    dcraw_GIC(raw, before, threshold, working_bits, _tag_NOR_BAYER_PATITEMN(frame.bayer), mode);
    log_at(2, "dcraw_GIC end");
    stage.step(step);
}

void give_grain_back(Stages& stage, _tag_RAWImage noisy, const _tag_RAWImage& denoised, int intensity,
                     bool evens_out_greens) {
    // Declared out here because noisy points into it until the backfill is done. The copy is
    // needed since noisy is a frame of HDRArray, which goes to the alignment later and should keep
    // its samples.
    cv::Mat copy;
    if (evens_out_greens) {
        samples(noisy).copyTo(copy);
        noisy.data = copy.ptr<uint16_t>();
        even_out_greens(stage, noisy, 128, 0, "AILOW dcraw_GIC");
    }
    stage("backfill_raw_nosie", [&] { backfill_raw_nosie(noisy, denoised, intensity); });
}

// Any answer but 0 ends the run, or only the 6.
enum class Ends { on_any, on_cancel };
int check_cancel(const Cancel& cancel, Ends ends) {
    const int answer = cancel();
    if (answer == cancelled) log_at(1, "%s return error code=%d", __func__, answer);
    return ends == Ends::on_any || answer == cancelled ? keep_reason(answer, "the caller's answer ends the run") : ok;
}
}

int Tenebra_Run_Main(MemMgrHandle memory, TenebraState& state, const std::vector<_tag_RAWImage>& input,
                     const std::vector<_tag_RAWImage>& working, TenebraInitParam& setup, KVIMOFFSCREEN& output,
                     const Cancel& cancel) {
    Stages stage("Tenebra_Run_Main -||");
    // Declared before burst and hdr so that it outlives them, as their images take memory from it.
    // working mustn't be empty here.
    FramePool pool({working[0].width, working[0].height});
    BurstFrames burst{.input = input, .working = working, .MFArray = {}, .HDRArray = {}, .copies = {}};
    for (cv::Mat& copy : burst.copies) copy.allocator = &pool;
    std::vector<_tag_RAWImage> &MFArray = burst.MFArray, &HDRArray = burst.HDRArray;
    effect_param effect = {};
    // The caller's bit depth, kept for the last stage, which brings the result back to it from
    // working_bits.
    const int bits = working[0].bitDepth;
    if (const int status = stage("param_log", [&] { return param_log(memory, state, working, setup, output); }))
        return status;

    const float strength = shading_strength(GlobalCameraMode, GlobalIspGain);
    // A run that ends before the merge leaves a frame of the burst.
    const _tag_RAWImage &spare = input[working.size() - 1], spare_result = in_output(spare, output);
    // working has at most as many frames as input, so the index is valid: a tripod burst of 8
    // becomes 4 frames, and input[3] is taken. The copy comes before preprocess because the
    // pipeline changes samples in place.
    copy_samples(spare, spare_result);
    if (const int status = stage("preprocess", [&] { return preprocess(state, burst, setup, &effect, cancel); })) {
        correct_raw_image(spare_result, setup.lsc, strength);
        return status;
    }
    _tag_RAWImage& merged = burst.reference();
    const _tag_RAWImage noisy_merged = in_output(merged, output);   // until the fusion writes the result there

    for (int i = 0; const _tag_RAWImage& frame : HDRArray) dump(frame, "%s/hdr_frames_beforelsc_%d.raw", i++);
    Buffer<uint16_t> gains(memory, size_t(merged.width) * size_t(merged.height));
    const GainPlanes shading = gain_planes(gains.data(), {merged.width, merged.height});
    stage("lsc_rescale", [&] {
        lsc_rescale(setup.lsc, shading, merged.bayer, merged.awbGain, strength);
    });
    // Has to come before the AI denoise gets its copy, so that the network sees corrected samples.
    // MFArray isn't treated here, as the merge takes shading itself.
    stage("apply_lsc_digitalgain", [&] {
        for (const _tag_RAWImage& frame : HDRArray) apply_lsc_digitalgain(frame, shading);
    });
    for (int i = 0; const _tag_RAWImage& frame : HDRArray) dump(frame, "%s/hdr_frames_afterlsc_%d.raw", i++);
    if (const int status = check_cancel(cancel, Ends::on_any)) return status;

    // Beside the merge, the AI denoise works on the second-brightest exposure.
    const _tag_RAWImage &noisy = HDRArray[HDRArray.size() - 2], &denoised = burst.working[HDRArray.size() - 2];
    // Stays empty in the other AI modes, and the stages below test it for that. The index of noisy
    // requires that HDRArray holds two frames or more.
    std::optional<AiRun> ai;
    if (setup.ai_workmode == 1) {
        copy_samples(noisy, denoised);
        stage("AIDenoise_GPUPrePostInit", [&] { ai.emplace(memory, state, cancel, denoised); });
        stage("Run_AIdenoise_GPU_thread", [&] { ai->start(denoised); });
    }
    // Reads ai without a check, so it may be called only while ai holds a value.
    const auto wait_for_ai = [&] {
        int status = ok;
        stage("End_AIdenoise_GPU_thread", [&] { status = ai->wait(); });
        return status == cancelled ? status : ok;   // whatever else has gone wrong, the noisy frame is there
    };

    const int module = chooseMFModule(setup.faces.count, setup.cameramode, merged.totalGain, merged.ispGain);
    log_at(2, "chooseMFModule %d", module);
    stage.step("chooseMFModule");
    DebugFrames debug;
    debug.keep_first(merged, shading);
    const float missing_gain = refine_digital_gain(merged);
    const int merge_status =
        stage("RAWMFDenoise", [&] { return RAWMFDenoise(MFArray, shading, setup, effect, output, module); });
    dump(merged, "%s/hdr_mfnr.raw");
    // The output gets the missing gain now, merged only after the AI denoise, so the network works
    // on levels without it.
    if (missing_gain > 1) multiply(noisy_merged, missing_gain);
    // The merge was the last to read shading, which points into this memory and can't be used from
    // here on.
    gains = {};
    if (merge_status != ok) return merge_status;

    cv::Mat portrait_mask;
    const int mask_status =
        stage("getportraitmask", [&] { return getportraitmask(merged, portrait_mask, setup.faces); });
    // The engine's own numbers would mean other things to the caller.
    if (mask_status != ok) return (mask_status == bad_argument ? bad_argument : no_memory) | (ai ? ai->release() : ok);
    if (const int status = check_cancel(cancel, Ends::on_cancel)) return status;

    // Now it works on the merged frame, beside the alignment.
    if (ai) {
        // The first job must be over before denoised is clamped and given its grain, and before
        // raw_warp gets it as part of burst.working.
        if (const int status = wait_for_ai()) return status;
        dump(denoised, "%s/AI_denoise_-2_Out.raw");
        clamp_to_14_bits(denoised);
        give_grain_back(stage, noisy, denoised, effect.noise_backfill, setup.enable_inputgic);
        dump(merged, "%s/AI_denoise_IN.raw");
        // merged belongs to the network from here to the next wait_for_ai, which is why its gain
        // and clamp come after that.
        stage("Run_AIdenoise_GPU_thread", [&] { ai->start(merged); return ok; });
    }

    // Decides three things that must agree: how hdr is constructed, how it is preprocessed and
    // which fusion reads it.
    const bool linear = setup.camerastate == state_linear;
    RAW_HDR hdr(HDRArray, unsigned(HDRArray.size()), setup.ai_workmode, !linear, &setup.faces, setup.camerastate,
                portrait_mask, &pool);
    stage.step("raw_hdr construct");
    stage("get_warp_martix", [&] { get_warp_martix(hdr); });
    stage("deghost_hardmask", [&] { deghost_hardmask(hdr); });
    stage("raw_warp", [&] { raw_warp(hdr, burst.working, MFArray, setup.croprect); });
    // raw_warp was the last to take burst.working and MFArray, so the copies can go back to the
    // pool, which hdr was given too.
    for (cv::Mat& copy : burst.copies) copy.release();
    estimate_portrait_bright(hdr, &effect.lPortraitBright, setup.faces, GlobalCameraMode);
    if (linear) stage("linearfusion_preprocess", [&] { linearfusion_preprocess(hdr); });
    else stage("demosic_preprocess", [&] { demosic_preprocess(hdr); });
    if (const int status = check_cancel(cancel, Ends::on_cancel)) return status;

    if (ai) {
        if (const int status = wait_for_ai()) return status;
        dump(merged, "%s/AI_denoise_Out.raw");
    }
    // Brings merged to the level of the output, which got this gain right after the merge, so that
    // the debug frames and the backfill compare like with like.
    if (missing_gain > 1) multiply(merged, missing_gain);
    debug.keep_merged(noisy_merged, merged);
    if (ai) {
        log_at(2, "saveData hdr_s2u1 begin");
        dump(merged, "%s/hdr_s2u1.raw");
        clamp_to_14_bits(noisy_merged);
        clamp_to_14_bits(merged);
        dump(merged, "%s/hdr_s2u2.raw");
        if (setup.enable_inputgic) even_out_greens(stage, noisy_merged, 384, 1, "MFNR dcraw_GIC");
        ai.reset();
    }

    stage("raw_sharp", [&] {
        if (effect.sharpness == 0) return;
        KVIMOFFSCREEN frame = {};
        convertRaw2Kvim(samples(merged), &frame, merged.bayer, merged.bitDepth);
        const SharpSettings settings = {.strength = effect.sharpness, .strength_base = effect.sharpness};
        tell("the picture isn't sharpened", raw_sharp(nullptr, &frame, &frame, settings));
        dump(merged, "%s/hdr_sharp.raw");
    });
    if (const int status = check_cancel(cancel, Ends::on_any)) return status;

    // Asks for the mode because ai has been reset above. Has to come before the fusion, whose
    // result overwrites noisy_merged.
    if (setup.ai_workmode == 1) {
        dump(merged, "%s/MFBeforeBackFillNoiseXRT.raw");
        stage("backfill_lumnoise_with_mask", [&] {
            backfill_Lumnoise_with_mask(noisy_merged, merged, merged.bitDepth, effect.ai_intensity,
                                        effect.ai_portrait_intensity, portrait_mask);
        });
        dump(merged, "%s/MFAfterBackFillNoiseXRT.raw");
    }

    cv::Mat result = retyped(samples(noisy_merged), CV_16SC1);
    if (linear) {
        stage("linearfusion_hdrplus", [&] { linearfusion_hdrplus(hdr, merged, result, effect); });
    } else {
        log_at(2, "demosaic_hdr begin");
        demosaic_hdr(hdr, merged, result, effect);
        log_at(2, "demosaic_g_hdr end");
        stage.step("demosaic_hdr");
    }
    if (setup.ai_workmode == 2) stage("run_ai_denoise", [] {});   // no network works on the result

    // The scale goes from working_bits to the caller's depth: from 14 to 10 bits it is 2^-4, which
    // takes 8000 to 500.
    stage("apply_awbgain_scale", [&] {
        const auto pattern = _tag_NOR_BAYER_PATITEMN(merged.bayer);
        const float to_callers_depth = std::exp2(float(bits - working_bits));
        apply_awbgain_scale(result, merged.awbGain, pattern, 0, to_callers_depth, working_bits, bits, true);
    });
    SaveData(result.data, result.cols * result.rows * 2, "%s/fusion_out3_awb_%dx%d.raw", dump_prefix, result.cols,
             result.rows);
    // Comes last because the caller's frames serve as working memory until the fusion is through.
    debug.hand_out(input);
    return ok;
}
