// What the portrait mask of a 12-megapixel frame costs beside the AI denoise of that frame.
#include "dkr/portrait_mask.h"

#include "ai/ai.h"
#include "bench.h"
#include "support/night_burst.h"

int main() {
    NightBurst burst = shoot({.size = {4000, 3000}, .ev = {0}, .face = true});
    const _tag_RAWImage frame = burst.raw(0);
    AIDenoiseParam param = {};
    // Fills in the defaults first; the other way round it could overwrite the fields set below.
    AIDenoise_GetDefaultParam(&param);
    param.iModelindex = 3814;
    param.iUse_hta = 2;
    param.width = frame.width;
    param.height = frame.height;
    AIDenoiseHandle* denoise;
    // The second call is made only if the first returned 0.
    if (AIDenoise_Init(&denoise, &param) || AIDenoise_GPUPrePostInit(nullptr, denoise, &param)) return 1;

    __tag_rect rect = {};
    int32_t rotation = 90;
    // One face, described by pointers to rect and rotation, which must live as long as faces is in
    // use.
    faceInfo faces = {1, &rect, &rotation};
    cv::Mat mask;
    // Collects the codes of all turns with |=, so a single failure is enough for a nonzero exit
    // code.
    int status = ok;
    compare("portrait mask", [&] { status |= getportraitmask(frame, mask, faces); }, "denoising the frame",
            [&] { status |= AIDenoise_Process(denoise, &param, frame.data, nullptr, nullptr); });
    // Taken down in the reverse order of the set-up.
    AIDenoise_GPUPrePostUninit(nullptr, denoise, &param);
    AIDenoise_Uninit(denoise, &param);
    return status;
}
