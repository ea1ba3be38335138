/*
 * Keeps settings in a handle between calls and runs bursts with them, in one of two ways after the
 * arguments are checked. RAW frames are merged around the handle's reference frame, and the result
 * is tone mapped or brought back to the frames' depth. NV21 frames with the extra-frame switch
 * skip the merge; their first and last frame are fused instead. The handle has to be initialised
 * before the setters and runs, and is gone after the uninit call.
 */
#include "burst/burst.h"

#include <algorithm>
#include <cstdio>
#include <new>

#include "burst/byte_channels.h"
#include "burst/extra/extra_frame.h"
#include "burst/frames.h"
#include "burst/handle.h"
#include "burst/merge_tiles.h"
#include "burst/tone/tone_branch.h"
#include "common/bayer.h"
#include "common/parallel.h"

namespace {
int FastBurstDenoise(HDRPHandle& handle, std::span<const KVIMOFFSCREEN> frames, bool tone_mapping, uint32_t noise,
                     QHDRP_RunParams& run, Out16 out, Out16 small) {
    const QHDRP_Params& params = handle.params;
    const RawFormat format(frames[0].u32PixelArrayFormat);
    const auto [depth, pattern] = format;
    const bool staged = handle.threadMode == QHDRP_staged;
    // Noise 0 counts like 1, so sigma is at least 1.2; noise 3 gives 3.6.
    const float sigma = std::max(1.2f * float(noise), 1.2f);
    std::printf("Gain:%f,DiffTor:%d\n", params.sensorGain, run.DiffTor);

    std::array<uint8_t, tone_lut_size> tone_lut;
    std::array<uint8_t, weight_lut_size> weight_lut;
    QHDRP_BuildToneLut(tone_lut.data(), params.blackLevel[0] >> (depth - 10), 1.1f);
    QHDRP_BuildWeightLut(weight_lut.data(), 5, sigma);
    const GuideTone guide_tone(tone_lut.data(), params.blackLevel[0], params.wbGain);

    std::vector<In16> views;
    for (const KVIMOFFSCREEN& frame : frames) views.push_back(samples(frame));
    // The record points to tables and views that live in this call, so it must not be kept. Staged
    // mode merges with a gain of 1 and a threshold of its own, but the noise levels include the
    // ISP gain either way.
    MergeWorkRecord merge = {
        .frames = views,
        .transforms = handle.transform,
        .reference = handle.refIndex,
        .depth = depth,
        .pattern = pattern,
        .black = {},
        .gain = staged ? 1 : params.ispGain,
        .tone_lut = tone_lut.data(),
        .guide_tone = &guide_tone,
        .weight_lut = weight_lut.data(),
        .levels = QHDRP_MergeNoiseLevels(sigma, params.sensorGain * params.ispGain * params.extraGain),
        .DiffTor = staged ? staged_threshold(params.sensorGain * params.ispGain) : run.DiffTor,
        .by_structure = staged,
        .strength = run.strength,
        .out = out,
        .weight_sums = small,
    };
    // The parameters hold black levels by channel, the record by site of the pattern.
    for (int site = 0; site < 4; ++site) merge.black[size_t(site)] = params.blackLevel[channel_at(pattern, site)];
    const int status = QHDRP_MergeTiles(handle.memory, merge, run.extraWorker, handle.Error_HVX);

    // This runs before the status is looked at, so also after a failed merge. 255 joins each sum
    // once: with four frames, 765 becomes 255. Without a small image there are no rows to visit.
    for (int y = 0; y < small.rows; ++y)
        for (uint16_t& sum : small.row(y)) sum = uint16_t((sum + 255) / frames.size());
    if (status != ok) return status;
    // Tone mapping takes the merged samples as they are. Otherwise they go from 14 bits to the
    // frames' depth: for 12 bits the shift is 2, and 16383 becomes 4095.
    if (tone_mapping) tone_map_merged(handle, out, format, run);
    else if (depth < 14)
        parallel_rows(out.rows, [&, shift = 14 - depth](int y) {
            for (uint16_t& sample : out.row(y)) sample = uint16_t(sample >> shift);
        });
    return ok;
}

void require_extra_frame(const HDRPHandle& handle, std::span<const KVIMOFFSCREEN> frames) {
    // The last frame is the extra one and can't be the reference: of five frames, the index may be
    // 3 at most. A negative index would wrap to 0 here, so the run rules it out beforehand.
    require(size_t(handle.refIndex) + 1 < frames.size(), bad_argument);
    require(std::min(frames[0].i32Width, frames[0].i32Height) >= least_fusion_side, bad_argument);
}

void require_mergeable(const KVIMOFFSCREEN& frame, const KVIMOFFSCREEN* small) {
    const int depth = RawFormat(frame.u32PixelArrayFormat).depth;
    require(depth >= 10 && depth <= 14, unsupported_format);
    if (!small) return;
    require(small->i32Width >= frame.i32Width / 4 && small->i32Height >= frame.i32Height / 4, bad_argument);
    if (!frame_size(*small).empty()) require_samples(*small);
}

void require_tone_mappable(const KVIMOFFSCREEN& frame, const QHDRP_FaceList* faces) {
    require(frame.i32Width >= least_tone_width && frame.i32Height >= least_tone_height, bad_argument);
    require(!faces || faces->faceCount <= 0 || faces->faceRects, bad_argument);
}
}

int QHDRP_HDRPLUS_Init(MemMgrHandle memory, uint32_t convMode, HDRPHandle** handle) {
    void* const block = MMemAlloc(memory, sizeof(HDRPHandle));
    if (!block) return keep_reason(no_memory, "no room for a handle");
    *handle = new (block) HDRPHandle{.memory = memory, .convMode = convMode};
    (*handle)->transform.fill(QHDRP_Transform::eye());
    return ok;
}

int QHDRP_SetThreadMode(HDRPHandle* handle, int mode) {
    handle->threadMode = mode;
    return ok;
}

int QHDRP_SetParams(HDRPHandle* handle, const QHDRP_Params& params) {
    handle->params = params;
    return ok;
}

int QHDRP_RunHighDynamicRangePlusImage(HDRPHandle* handle, std::span<const KVIMOFFSCREEN> frames,
                                       QHDRP_Switches switches, uint32_t noise, QHDRP_RunParams& run,
                                       KVIMOFFSCREEN* output, KVIMOFFSCREEN* small, __tag_rect* valid) {
    *valid = handle->validRect;
    // No frames and no extra frame count as success: the valid rectangle is set and the output
    // stays untouched.
    if (frames.empty() && !switches.extra_frame) return ok;
    return guarded([&]() -> int {
        // The cast turns a negative index into a huge one, so a single comparison covers both
        // ends.
        require(frames.size() <= VRL_MAX_FRAMES && size_t(handle->refIndex) < frames.size(), bad_argument);
        require(output && run.strength >= 0, bad_argument);
        require_burst(frames);
        require_like(*output, frames[0]);
        if (switches.extra_frame) require_extra_frame(*handle, frames);

        const bool fuses = switches.extra_frame && frames[0].u32PixelArrayFormat == layout_nv21;
        int status = ok;
        if (!fuses) {
            require_mergeable(frames[0], small);
            if (switches.tone_mapping) require_tone_mappable(frames[0], run.faceList);
            // The switch counts as 1 here, which leaves the last frame out of the merge.
            const auto merged = frames.first(frames.size() - switches.extra_frame);
            status = FastBurstDenoise(*handle, merged, switches.tone_mapping, noise, run, samples(*output),
                                      small ? samples(*small) : Out16());
        }
        // A worker's error overrules the merge's own status, even if that is ok.
        if (handle->Error_HVX) {
            status = QHDRP_region_worker_failed;
            std::printf("FastBurstDenoise ret=%d\n", status);
        }
        if (status != ok || !switches.extra_frame) return status;

        require(fuses, unsupported_format);
        QHDRP_ExtraFrameFusion(handle->memory, frames.front(), frames.back(), *output);
        return ok;
    });
}

int QHDRP_StopThreads(HDRPHandle*) { return not_set_up; }
int QHDRP_FreeRegistration(HDRPHandle*) { return ok; }

int QHDRP_HDRPLUS_Uninit(HDRPHandle* handle) {
    if (!handle) return no_memory;
    // The memory is released without a destructor call, so the handle's members must not own
    // anything that needs one.
    MMemFree(handle->memory, handle);
    return ok;
}
