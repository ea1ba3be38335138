// While it lives the machine has no OpenCL that the library would use, unless somebody holds the runtime from before.
#pragma once
#include "support/opencl.h"

struct WithoutOpenCl : test_opencl::Disguise {
    WithoutOpenCl() : Disguise({"Somebody"}) {}
};
