#include "burst/burst.h"

#include <algorithm>
#include <cstdio>
#include <new>

#include "burst/handle.h"
#include "burst/merge_tiles.h"
#include "common/bayer.h"
#include "common/parallel.h"

namespace {
int FastBurstDenoise(const HDRPHandle& handle, std::span<const KVIMOFFSCREEN> frames, uint32_t noise, const QHDRP_RunParams& run,
                     Out16 out, Out16 small) {
    const QHDRP_Params& params = handle.params;
    const auto [depth, pattern] = format_of(frames[0]);
    const float sigma = std::max(1.2f * float(noise), 1.2f);
    std::printf("Gain:%f,DiffTor:%d\n", params.sensorGain, run.DiffTor);

    std::array<uint8_t, tone_lut_size> tone_lut;
    std::array<uint8_t, weight_lut_size> weight_lut;
    QHDRP_BuildToneLut(tone_lut.data(), params.blackLevel[0] >> (depth - 10), 1.1f);
    QHDRP_BuildWeightLut(weight_lut.data(), 5, sigma);
    const GuideTone guide_tone(tone_lut.data(), params.blackLevel[0], params.wbGain);

    std::vector<In16> views;
    for (const KVIMOFFSCREEN& frame : frames) views.push_back(samples(frame));
    MergeWorkRecord merge = {
        .frames = views,
        .transforms = handle.transform,
        .reference = handle.refIndex,
        .depth = depth,
        .pattern = pattern,
        .black = {},
        .gain = params.ispGain,
        .tone_lut = tone_lut.data(),
        .guide_tone = &guide_tone,
        .weight_lut = weight_lut.data(),
        .levels = QHDRP_MergeNoiseLevels(sigma, params.sensorGain * params.ispGain * params.extraGain),
        .DiffTor = run.DiffTor,
        .strength = run.strength,
        .out = out,
        .weight_sums = small,
    };
    for (int site = 0; site < 4; ++site) merge.black[size_t(site)] = params.blackLevel[channel_at(pattern, site)];
    const int status = QHDRP_MergeTiles(handle.memory, merge);

    for (int y = 0; y < small.rows; ++y)
        for (uint16_t& sum : small.row(y)) sum = uint16_t((sum + 255) / frames.size());
    if (status == ok && depth < 14)
        parallel_rows(out.rows, [&](int y) {
            for (uint16_t& sample : out.row(y)) sample = uint16_t(sample >> (14 - depth));
        });
    return status;
}
}

int QHDRP_HDRPLUS_Init(MemMgrHandle memory, HDRPHandle** handle) {
    void* const block = MMemAlloc(memory, sizeof(HDRPHandle));
    if (!block) return no_memory;
    *handle = new (block) HDRPHandle{.memory = memory, .params = {}, .transform = {}, .refIndex = 0, .validRect = {}};
    (*handle)->transform.fill(QHDRP_Transform::eye());
    return ok;
}

int QHDRP_SetParams(HDRPHandle* handle, const QHDRP_Params& params) {
    handle->params = params;
    return ok;
}

int QHDRP_RunHighDynamicRangePlusImage(HDRPHandle* handle, std::span<const KVIMOFFSCREEN> frames, uint32_t noise,
                                       const QHDRP_RunParams& run, KVIMOFFSCREEN* output, KVIMOFFSCREEN* small, __tag_rect* valid) {
    *valid = handle->validRect;
    if (frames.empty()) return ok;
    return guarded([&] {
        require(frames.size() <= VRL_MAX_FRAMES && size_t(handle->refIndex) < frames.size(), bad_argument);
        require(!small || (small->i32Width >= output->i32Width / 4 && small->i32Height >= output->i32Height / 4), bad_argument);
        return FastBurstDenoise(*handle, frames, noise, run, samples(*output), small ? samples(*small) : Out16());
    });
}

int QHDRP_HDRPLUS_Uninit(HDRPHandle* handle) {
    if (!handle) return no_memory;
    MMemFree(handle->memory, handle);
    return ok;
}
