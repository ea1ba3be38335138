// Brings the layer of a volume's convolution into the form that its back end reads, when its model is written.
#pragma once
#include "ops/convolution/conv3d.h"

namespace ops {
void conv3d_finish(Finishing& f, const Conv3dOptions& options);
}
