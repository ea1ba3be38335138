// What the AI denoise of a 12-megapixel frame costs: all of it, and without the network itself. The difference in
// memory is what the two instances of the runtime work in.
#include <cstdlib>

#include "ai/ai.h"
#include "bench.h"
#include "support/night_burst.h"

int main() {
    NightBurst burst = shoot({.size = {4000, 3000}, .ev = {0}});
    cv::Mat1w frame = burst.frames[0], copy = frame.clone();
    AIDenoiseParam param = {};
    AIDenoise_GetDefaultParam(&param);
    param.iModelindex = 3814;
    param.iUse_hta = 2;
    for (const char* const orders : {"", "identity"}) {
        setenv("neuron_orders", orders, 1);
        peak_memory();
        const double before = peak_memory();
        AIDenoiseHandle* handle;
        if (AIDenoise_Init(&handle, &param) || AIDenoise_GPUPrePostInit(nullptr, handle, &param)) return 1;
        compare(*orders ? "tiles, tables and flips alone" : "denoising a frame",
                [&] { AIDenoise_Process(handle, &param, frame.ptr<uint16_t>(), nullptr, nullptr); },
                "copying the frame", [&] { frame.copyTo(copy); });
        std::printf("%-44s %9.0f MB\n", "    holding", peak_memory() - before);
        AIDenoise_GPUPrePostUninit(nullptr, handle, &param);
        AIDenoise_Uninit(handle, &param);
    }
}
