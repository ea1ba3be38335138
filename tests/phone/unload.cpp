// Loads the library, takes a burst and unloads it, ten times. Nothing else here uses OpenCV: that would keep the code
// that the library's threads run.
//
//     unload libnorvale_vesperine.so
#include <dlfcn.h>

#include <cstdio>
#include <random>
#include <vector>

#include "norvale_vrl.h"

// Looks the function up by its plain name in the local variable library and gives it the type from
// the header. Nothing is linked, so dlclose can really let the library go.
#define LOADED(name) reinterpret_cast<decltype(&name)>(dlsym(library, #name))

namespace {
constexpr int width = 320, height = 240, black = 1024;
constexpr float ev[] = {0, 0, -2, -4};

// Runs one burst from Init to Uninit and returns the first status that isn't 0. Each step is
// skipped once one has failed.
int take_burst(void* library) {
    VrlContext* camera = nullptr;
    int status = LOADED(NOR_VRL_Init)(&camera, 1, width, height);
    if (!status) status = LOADED(NOR_VRL_PreProcess)(camera);
    std::vector<uint16_t> frames[std::size(ev)], result(width * height);
    VrlInputImages images = {};
    images.frame_count = std::size(ev);
    for (int i = 0; i < images.frame_count && !status; ++i) {
        std::mt19937 random;                       // the same scene for each
        // Light above black is halved for each stop: 8191 becomes 2047 at -2 and 511 at -4.
        for (int pixel = 0; pixel < width * height; ++pixel)
            frames[i].push_back(uint16_t(black + (random() % 8192 >> int(-ev[i]))));
        images.frame_index = i;
        images.images[i] = {3393, width, height, {reinterpret_cast<uint8_t*>(frames[i].data())}, {}};
        images.ev[i] = ev[i];
        VrlInputInfo info = {};
        for (float& gain : info.channelGain) gain = 1;
        // Follows the same stops: 100, 100, 25 and 6.
        info.shutter = float(100 >> int(-ev[i]));
        info.sensorGain = info.ispGain = info.adrc_gain = 1;
        info.bEnableLSC = 1;
        status = LOADED(NOR_VRL_AddOneInputInfo)(camera, &info, &images);
    }
    // The result goes to plane 0 of the first image. This has to wait until the loop has handed
    // over that frame's own samples.
    images.images[0].pu8Plane[0] = reinterpret_cast<uint8_t*>(result.data());
    __tag_rect crop;
    if (!status) status = LOADED(NOR_VRL_Process)(camera, nullptr, &images, nullptr, 0, &crop, nullptr, nullptr);
    // Both calls also run after a failure, so the camera is given back before the library is
    // unloaded.
    LOADED(NOR_VRL_PostProcess)(camera);
    LOADED(NOR_VRL_Uninit)(&camera);
    return status;
}
}

int main(int, char** arguments) {
    for (int i = 0; i < 10; ++i) {
        void* const library = dlopen(arguments[1], RTLD_LAZY);      // OpenCV's archives call modules that aren't there
        if (!library) {
            std::puts(dlerror());
            return 1;
        }
        if (const int status = take_burst(library)) {
            std::printf("the burst ends with status %d\n", status);
            return 1;
        }
        dlclose(library);
    }
}
