/*
 * Runs the burst library over the raw frames: converts them to its image type, has it process and
 * merge them, and lets the result go into the output's plane. Alignment comes from a callback that
 * takes a grey image and a frame number and hands back a homography with the area valid under it.
 * Only a successful run narrows the crop and goes on to finish_merge.
 */
#include "dkr/merge/mfdenoise.h"

#include <memory>

#include "common/bayer.h"
#include "common/log.h"
#include "common/raw_format.h"
#include "OpticalFlow/OpticalFlow.h"

namespace {
QHDRP_Params params_of(const _tag_RAWImage& frame) {
    QHDRP_Params params = {.blackLevel = {}, .wbGain = {1, 1, 1, 1},
                           .sensorGain = frame.sensorGain, .ispGain = frame.ispGain};
    // The first black level stands for all channels, and below, green's gain is fixed at 1 while
    // red and blue keep theirs.
    std::ranges::fill(params.blackLevel, frame.blackLevel[0]);
    const float gains[] = {frame.awbGain[0], 1, frame.awbGain[2]};
    awb_gains_to_bayer(gains, params.wbGain, _tag_NOR_BAYER_PATITEMN(frame.bayer));
    return params;
}
}

AlignGray align_gray_to(In8 reference, int frames) {
    const std::shared_ptr<TrackerContext> tracker = initTracker(nullptr, reference, frames);
    if (!tracker) return {};
    // The captured shared_ptr keeps the tracker alive as long as a copy of the callback exists.
    return [tracker, reference](Out8 gray, int frame) -> std::optional<GrayAlignment> {
        const Alignment found = alignGray(tracker.get(), frame, gray, reference);
        if (found.status != fit_done) return std::nullopt;
        return GrayAlignment{found.homography, QHDRP_WarpValidRect(gray.size(), gray.size(), found.homography),
                             found.pairs};
    };
}

int mfdenoise(std::vector<_tag_RAWImage>& MFArray, const GainPlanes& shading, TenebraInitParam& setup,
              const effect_param& effect, KVIMOFFSCREEN& output) {
    PerfTimer timer("mfdenoise");
    _tag_RAWImage& first = MFArray[0];
    std::vector<KVIMOFFSCREEN> frames(MFArray.size());
    for (size_t i = 0; i < frames.size(); ++i)
        convertRaw2Kvim(samples(MFArray[i]), &frames[i], MFArray[i].bayer, MFArray[i].bitDepth);
    // Takes over the format of frame 0, but its first plane is the output's, so that the result
    // lands there.
    KVIMOFFSCREEN merged = frames[0];
    merged.pu8Plane[0] = output.pu8Plane[0];
    const float gain = first.sensorGain * first.ispGain;
    // Strength falls as the gain rises: 1.5 up to a gain of 40, 1.25 at 90, and 1 from 140 on.
    QHDRP_RunParams run = {.strength = std::clamp(1.5f - (gain - 40) / 200, 1.0f, 1.5f), .DiffTor = effect.mf_difftor};

    HDRPHandle* handle = nullptr;
    __tag_rect valid = {};
    int status = QHDRP_HDRPLUS_Init(nullptr, QHDRP_conv_standard, &handle);
    perf_timer_step(&timer, "QHDRP_HDRPLUS_Init");
    if (status == ok) {
        QHDRP_SetParams(handle, params_of(first));
        // What can't be aligned is merged as it lies.
        tell("frames are merged as they lie",
             QHDRP_ProcessFrames_MT(handle, frames, {.given = 0}, align_gray_to));
        perf_timer_step(&timer, "QHDRP_ProcessFrames_MT");
        status = QHDRP_RunHighDynamicRangePlusImage(handle, frames, {}, uint32_t(effect.mf_noisevar), run, &merged,
                                                    nullptr, &valid);
        perf_timer_step(&timer, "QHDRP_RunHighDynamicRangePlusImage");
        QHDRP_HDRPLUS_Uninit(handle);
        perf_timer_step(&timer, "QHDRP_HDRPLUS_Uninit");
    }
    if (status == ok) {
        narrow(setup.croprect, valid);
        finish_merge(first, shading, output);
    }
    log_at(2, "mfdenoise out,errcode=%d", status);
    return status;
}
