#include "platform/vendor_library.h"

#include <dlfcn.h>

#include <string>

namespace {
#ifdef NORVALE_ON_PHONE
constexpr int shared_flags = RTLD_NOW | RTLD_GLOBAL;

void* open_stand_in(const char*) { return nullptr; }
#else
constexpr int shared_flags = RTLD_NOW | RTLD_GLOBAL | RTLD_NODELETE;      // the sanitizers can't name code that is gone

// By its full path: under the sanitizers dlopen ignores run paths.
void* open_stand_in(const char* path) {
    Dl_info here;
    if (!dladdr(reinterpret_cast<void*>(&open_stand_in), &here)) return nullptr;
    const std::string own = here.dli_fname, name = path;
    const std::string folder = own.substr(0, own.rfind('/') + 1), file = name.substr(name.rfind('/') + 1);
    // A program in bin/ finds the libraries beside bin/ too.
    for (const char* const place : {"", "../"})
        if (void* const found = dlopen((folder + place + file).c_str(), RTLD_NOW)) return found;
    return nullptr;
}
#endif
}

bool VendorLibrary::open(const char* name, Way way) {
    if (library) return true;
    if (way == by_support_library || way == by_any_way) open_by_support(name, way);
    else library = dlopen(name, RTLD_NOW);
    if (!library && way == or_its_stand_in) library = open_stand_in(name);
    // The support library may be open although the load failed; this drops it, so the next `open`
    // starts afresh.
    if (!library) close();
    dlerror();
    return library != nullptr;
}

void VendorLibrary::open_by_support(const char* name, Way way) {
    void* (*load)(const char*, int) = nullptr;
    const auto look_in = [&](const char* where) {
        // With by_any_way this can run twice, and the handle from the first look must not be lost.
        if (support) dlclose(support);
        support = dlopen(where, RTLD_NOW | RTLD_GLOBAL | RTLD_NODELETE);      // others find it in the process
        if (!support) return false;
        load = reinterpret_cast<decltype(load)>(dlsym(support, "android_load_sphal_library"));
        unload = reinterpret_cast<decltype(unload)>(dlsym(support, "android_unload_sphal_library"));
        return load && unload;
    };
    if ((way == by_any_way && look_in(nullptr)) || look_in("libvndksupport.so")) library = load(name, shared_flags);
    // The handle may come from dlopen next, and `close` must then not pass it to the support
    // library.
    if (!library) unload = nullptr;
    // With by_support_library, dlopen is tried only if the support library didn't open. One that
    // opened but lacks the functions, or couldn't load the library, means failure.
    if (!library && (!support || way == by_any_way)) library = dlopen(name, shared_flags);
}

void VendorLibrary::close() {
    if (unload) unload(library);
    else if (library && dlclose(library)) dlerror();
    if (support && dlclose(support)) dlerror();
    library = support = nullptr;
    unload = nullptr;
}

void* VendorLibrary::symbol(const char* name) const {
    void* const found = library ? dlsym(library, name) : nullptr;
    if (!found) dlerror();
    return found;
}
