// Opens the libraries that a phone's maker supplies: OpenCL, the neural runtimes, the DSP client.
#pragma once

// Android's way into the vendor's libraries, which dlopen alone doesn't reach. On a host: dlopen and dlclose.
extern "C" {
void* android_load_sphal_library(const char* name, int flags);
int android_unload_sphal_library(void* handle);
}

// dlopen, RTLD_NOW. A host looks last beside the code that asks, by full path: our stand-ins for closed runtimes
// lie there, and under the sanitizers dlopen ignores run paths.
void* open_library(const char* path);
