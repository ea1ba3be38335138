#include "platform/vendor_library.h"

#include <dlfcn.h>

namespace {
#ifdef NORVALE_ON_PHONE
constexpr int flags = RTLD_NOW | RTLD_GLOBAL;
#else
constexpr int flags = RTLD_NOW | RTLD_GLOBAL | RTLD_NODELETE;     // the sanitizers can't name code that is gone
#endif
}

VendorLibrary::VendorLibrary(const char* name, Way way) {
    void* (*load)(const char*, int) = nullptr;
    const auto look_in = [&](const char* where) {
        if (support) dlclose(support);
        support = dlopen(where, RTLD_NOW | RTLD_GLOBAL | RTLD_NODELETE);      // others find it in the process
        if (!support) return false;
        load = reinterpret_cast<decltype(load)>(dlsym(support, "android_load_sphal_library"));
        unload = reinterpret_cast<decltype(unload)>(dlsym(support, "android_unload_sphal_library"));
        return load && unload;
    };
    if ((way == by_any_way && look_in(nullptr)) || look_in("libvndksupport.so")) library = load(name, flags);
    if (!library) unload = nullptr;
    if (!library && (!support || way == by_any_way)) library = dlopen(name, flags);
    dlerror();                                 // so that its next caller doesn't get ours
}

VendorLibrary::~VendorLibrary() {
    if (unload) unload(library);
    else if (library && dlclose(library)) dlerror();
    if (support && dlclose(support)) dlerror();
}

void* VendorLibrary::symbol(const char* name) const { return library ? dlsym(library, name) : nullptr; }
