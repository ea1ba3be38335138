// Every test program links this, and through it our libOpenCL.so, which dlopen then finds first.
#include "support/opencl.h"

#include <cstdlib>

namespace {
// PoCL would compile each kernel anew for each work size, and keep what it compiles in the home folder.
const int objects_at_start = [] {
    setenv("POCL_WORK_GROUP_SPECIALIZATION", "0", 0);
    setenv("POCL_CACHE_DIR", POCL_CACHE, 0);
    return test_opencl::objects();
}();
}

// Our own objects hide behind these too: test_opencl::objects() finds them.
extern "C" __attribute__((visibility("default"))) const char* __lsan_default_suppressions() {
    return "leak:libpocl\nleak:libLLVM\nleak:libclang-cpp\n";
}
