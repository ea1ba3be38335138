// Holds a finished model for the CPU to what its kernels ask for: each layer does all that its first run does, but for
// the samples. So the demands stand once, where the kernel runs.
#pragma once
#include "ops/frame/target.h"

namespace ops {
void rehearse(const Blobs& model);                // throws a Fault that names the layer
}
