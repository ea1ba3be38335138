// Stands in for Android's way into the libraries of a phone's maker.
#include <dlfcn.h>

#include "stand_in.h"

extern "C" {
EXPORTED int stand_in_sphal_loads = 0;         // for tests: libraries that are open by way of this one

EXPORTED void* android_load_sphal_library(const char* name, int flags) {
    void* const library = dlopen(name, flags);
    stand_in_sphal_loads += library != nullptr;
    return library;
}

EXPORTED int android_unload_sphal_library(void* library) {
    --stand_in_sphal_loads;
    return dlclose(library);
}
}
