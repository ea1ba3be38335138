// The back ends that the table of operators runs on. A new one is a row in back_ends.cpp.
#pragma once
#include <memory>
#include <vector>

#include "ops/net_builder.h"

struct BackEnd {
    const char* name;
    ops::Backend id;
    std::vector<ops::DataType> types;
    // Of the largest value of a result. Whole types may be one step off the rounded reference everywhere.
    float single_tolerance, half_tolerance;
    bool (*has_kernel)(const Operator&, ops::DataType);
    std::shared_ptr<void> (*set_up)() = nullptr;          // what has to live while a test runs on it
    bool takes_volumes = true;                            // at its inputs; else they come in through a reshape
    void (*adapt)(ops::Blobs&) = nullptr;                 // a model, before it is opened
    void (*spoil)(TarnNet*) = nullptr;                    // fills the device's memory with NaN before a run
    bool (*is_too_small_for)(ops::Blobs&) = nullptr;      // the device: no kernel of a layer fits it
};
const std::vector<BackEnd>& back_ends();
