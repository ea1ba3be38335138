// Opens the runtime of a phone's neural unit.
#pragma once

// dlopen, RTLD_NOW. A host looks last beside the code that asks, by full path: our stand-ins for closed runtimes
// lie there, and under the sanitizers dlopen ignores run paths.
void* open_library(const char* path);
