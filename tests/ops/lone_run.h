// Runs one layer on the CPU without the builder, which could hide a fault that it shares with a kernel.
//
//     expect_results({{"doubled", op_upsample, {{"1x1x1x1", u8, {3}}}, "36: 2", {"", u8, {3, 3, 3, 3}}}});
//
// Shapes and fields are written as in lone_layer.h. Every tensor lies between guard bytes.
#pragma once
#include <cmath>
#include <string>
#include <vector>

#include "ops/frame/shape.h"
#include "ops/operators.h"

struct LoneTensor {
    std::string shape;                    // of the output only a layout, if any: the layer's rule gives the extents
    ops::DataType type;
    std::vector<double> values = {0};     // as N, C, D, H, W; they repeat until the tensor is full
    int32_t zero_point = 0;
    float scale = 1;
};
inline constexpr double unwritten = -INFINITY;        // among the values of an output: may be anything

struct LoneRun {
    const char* what;
    const Operator& op;
    std::vector<LoneTensor> tensors;      // inputs and constants
    std::string fields;
    LoneTensor output;
    uint32_t build = 523;                 // of the engine that wrote the model
    bool shares_block = false;            // the output lies where the first input does
};
inline LoneRun in_place(LoneRun run) {
    run.shares_block = true;
    return run;
}

void expect_results(const std::vector<LoneRun>& runs);                    // to the bit
void expect_refusals(int status, const std::vector<LoneRun>& runs);       // by the kernel, not by the shape rule
