// The operators, each defined in the file of its name.
#pragma once
#include "engine/registry.h"

namespace ops {
extern const Operator op_input, op_output;
extern const Operator op_convolution, op_deconvolution, op_pooling;
extern const Operator op_concat, op_eltwise, op_scale, op_softmax;
extern const Operator op_depth_to_space, op_layout_export, op_resize_bilinear, op_shufflechannel;

extern const TarnOpTypeDescriptor op_desc_generic;      // what a layer is before it has a type of its own
}
