// The back ends that the table of operators runs on. A new one is a row in back_ends.cpp.
#pragma once
#include <vector>

#include "ops/net_builder.h"

struct BackEnd {
    const char* name;
    ops::Backend id;
    std::vector<ops::DataType> types;
    // Of the largest value of a result. Whole types may be one step off the rounded reference everywhere.
    float single_tolerance, half_tolerance;
    bool (*has_kernel)(const Operator&, ops::DataType);
};
const std::vector<BackEnd>& back_ends();
