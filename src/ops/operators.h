// The operators, each defined in the file of its name.
#pragma once
#include "engine/registry.h"

extern const Operator op_input, op_output;
extern const Operator op_convolution;

extern const TarnOpTypeDescriptor op_desc_generic;      // what a layer is before it has a type of its own
