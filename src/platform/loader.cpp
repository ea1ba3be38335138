/*
 * Loads a shared library with all its symbols resolved at once; off the phone it tries again in
 * the folder of the binary that holds this code, then in that folder's parent.
 */
#include "platform/loader.h"

#include <dlfcn.h>
#include <string>

#ifdef NORVALE_ON_PHONE
void* open_library(const char* path) { return dlopen(path, RTLD_NOW); }
#else
void* open_library(const char* path) {
    if (void* const found = dlopen(path, RTLD_NOW)) return found;
    Dl_info here;
    if (!dladdr(reinterpret_cast<void*>(&open_library), &here)) return nullptr;
    const std::string own = here.dli_fname, name = path;
    // With no slash, rfind gives npos and npos + 1 wraps to 0, so the folder is empty.
    const std::string folder = own.substr(0, own.rfind('/') + 1);
    const std::string file = name.substr(name.rfind('/') + 1);
    // A program in bin/ finds the libraries beside bin/ too.
    for (const char* const place : {"", "../"})
        if (void* const found = dlopen((folder + place + file).c_str(), RTLD_NOW)) return found;
    return nullptr;
}
#endif
