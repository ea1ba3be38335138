// What the portrait mask of a 12-megapixel frame costs from the second burst on, beside the AI denoise of that frame.
#include "dkr/portrait_mask.h"

#include <optional>

#include "ai/ai.h"
#include "bench.h"
#include "support/night_burst.h"
#include "support/without_opencl.h"

int main() {
    NightBurst burst = shoot({.size = {4000, 3000}, .ev = {0}, .face = true});
    const _tag_RAWImage frame = burst.raw(0);
    AIDenoiseParam param = {};
    AIDenoise_GetDefaultParam(&param);
    param.iModelindex = 3814;
    param.iUse_hta = 2;
    param.width = frame.width;
    param.height = frame.height;
    AIDenoiseHandle* denoise;
    if (AIDenoise_Init(&denoise, &param) || AIDenoise_GPUPrePostInit(nullptr, denoise, &param)) return 1;

    __tag_rect rect = {};
    int32_t rotation = 90;
    faceInfo faces = {1, &rect, &rotation};
    cv::Mat mask;
    int status = ok;
    for (const bool on_opencl : {false, true}) {
        std::optional<WithoutOpenCl> cpu;
        if (!on_opencl) cpu.emplace();
        const std::shared_ptr<void> runtime = keep_gpu_runtime();
        if (on_opencl && !runtime) break;
        status |= getportraitmask(frame, mask, faces);
        compare(on_opencl ? "portrait mask on OpenCL" : "portrait mask on the CPU",
                [&] { status |= getportraitmask(frame, mask, faces); }, "denoising the frame",
                [&] { status |= AIDenoise_Process(denoise, &param, frame.data, nullptr, nullptr); });
    }
    AIDenoise_GPUPrePostUninit(nullptr, denoise, &param);
    AIDenoise_Uninit(denoise, &param);
    return status;
}
