// The OpenCL kernels around the denoise net: from a frame into the net's input tensor, and from its output back.
//
// They run on the engine's queue, in order with the net's own kernels; the net keeps that queue alive. Statuses are
// OpenCL's, or −1, and every failure is logged.
//
//     OclParam ocl = {.height = 3000, .width = 4000, .tile_count = 12};
//     Ocl_Init(ocl, net, noise);                     // release it even after a failure
//     Ocl_SvmMap(ocl.input_image, ocl);  ...fill it...  Ocl_SvmUnmap(ocl.input_image, ocl);
//     for each tile:  ocl.tile = tile;  Ocl_Pre(ocl);  Tarn_Net_Forward(net, nullptr);  Ocl_Pro(ocl);
//     Ocl_SvmMap(ocl.output_image, ocl);  ...read it...  Ocl_SvmUnmap(ocl.output_image, ocl);
//     Ocl_Release(ocl);
#pragma once
#include <array>
#include <cstdint>

#include "ai/denoise_tiles.h"

struct OclState;
struct TarnNet;
struct TarnTensor;

struct OclParam {
    // From Ocl_Init to Ocl_Release these stay as they are.
    int32_t height = 0, width = 0;             // samples: at least a tile, even, and multiples of 4 for a quad family
    int32_t tile_count = 0;
    bool add_noise = false;
    bool signed_samples = false;               // the "neg" kernels: a sample keeps its sign
    bool svm = true;                           // the images lie in shared virtual memory, not in buffers

    // For each frame.
    uint32_t input_depth = 14, output_depth = 14;   // bits
    int32_t black = 0;
    int32_t family = 1;                        // AIDenoiseBayer
    bool use_pow = true;                       // the net works in the gamma domain
    std::array<float, 4> gains = {1, 1, 1, 1}; // for the samples of a cell

    DenoiseTile tile = {};

    // Made by Ocl_Init.
    OclState* state = nullptr;
    uint16_t *input_image = nullptr, *output_image = nullptr;   // in shared virtual memory
    TarnTensor *net_input = nullptr, *net_output = nullptr;
};

// The net takes and gives four planes of a tile in half precision. The noise is one plane, and is copied.
int Ocl_Init(OclParam& param, TarnNet* net, const float* noise);
// Waits for the queue, and releases whatever there is. Answers the last error.
int Ocl_Release(OclParam& param);

// Neither waits. The first tile also applies the gains to the input image; the last one also makes samples of the
// output image.
int Ocl_Pre(const OclParam& param);
int Ocl_Pro(const OclParam& param);

// The host touches a shared image only between these two. A null image: 0.
int Ocl_SvmMap(uint16_t* image, const OclParam& param);
int Ocl_SvmUnmap(uint16_t* image, const OclParam& param);
// Between the host's memory and the buffers. For shared images they are Ocl_SvmUnmap and Ocl_SvmMap.
int Ocl_WriteInput(uint16_t* image, const OclParam& param);
int Ocl_ReadOutput(uint16_t* image, const OclParam& param);

int Ocl_Finish(const OclParam& param);
