#include "platform/vendor_library.h"

#include <dlfcn.h>

namespace {
#ifdef NORVALE_ON_PHONE
constexpr int flags = RTLD_NOW | RTLD_GLOBAL;
#else
constexpr int flags = RTLD_NOW | RTLD_GLOBAL | RTLD_NODELETE;     // the sanitizers can't name code that is gone
#endif
}

VendorLibrary::VendorLibrary(const char* name) : support(dlopen("libvndksupport.so", RTLD_NOW | RTLD_GLOBAL)) {
    if (support) {
        const auto load = reinterpret_cast<void* (*)(const char*, int)>(dlsym(support, "android_load_sphal_library"));
        unload = reinterpret_cast<int (*)(void*)>(dlsym(support, "android_unload_sphal_library"));
        if (load && unload) library = load(name, flags);
    } else {
        library = dlopen(name, flags);
    }
    if (!library) dlerror();                   // so that the next caller of dlerror doesn't get ours
}

VendorLibrary::~VendorLibrary() {
    if (library && support) unload(library);
    else if (library && dlclose(library)) dlerror();
    if (support && dlclose(support)) dlerror();
}

void* VendorLibrary::symbol(const char* name) const { return library ? dlsym(library, name) : nullptr; }
