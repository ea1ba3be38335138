// The kernels of the packed convolution by name: six paths in three types, each for all channels of one item.
//
//     const PackedPath* path = find_packed_path(depthwise, window, weights.layout);       // null: there is none
//     args.workspace = ...;                          // packed_workspace_bytes(args, *path) of it
//     path->entry<Half>()(&args);
//
// They apply the activation themselves, and add the border as they go.
#pragma once
#include <tuple>

#include "ops/convolution/kernel_args.h"

namespace ops {
// Any bias flag but 0 counts here; depthwise with stride 2, floats and halves still ask for 1.
template <class T> struct PackedConvArgs : ConvPlanes<T> {
    int32_t activation;                            // an Act, or below 0 for none; bytes have none
    float clamp_max;                               // of both ReLUs; a depthwise ReLU has no end
    const T* slopes;                               // null: zeros
    void* workspace;
    T* staging;                                    // only for the three routines that pad
};
using TarnPackedConvArgs = PackedConvArgs<float>;
using TarnPackedConvArgsFp16 = PackedConvArgs<Half>;
using TarnPackedConvQuantArgs = PackedConvArgs<uint8_t>;
template <class T> using PackedEntry = void(const PackedConvArgs<T>*);

PackedEntry<float> conv_packed_fp32_depthwise_k3x3_s1x1, conv_packed_fp32_depthwise_k3x3_s2x2, conv_packed_fp32_k1x1,
    conv_packed_fp32_winograd_4x4_3x3, conv_packed_fp32_k3x3_s1x1, conv_packed_fp32_k3x3_s2x2;
PackedEntry<Half> tarn_conv_packed_dw3x3s1_fp16, tarn_conv_packed_dw3x3s2_fp16, tarn_conv_packed_1x1_fp16,
    tarn_conv_packed_winograd3x3_fp16, tarn_conv_packed_3x3s1_fp16, tarn_conv_packed_3x3s2_fp16;
PackedEntry<uint8_t> tarn_conv_packed_dw3x3s1_int8, tarn_conv_packed_dw3x3s2_int8, tarn_conv_packed_1x1_int8,
    tarn_conv_packed_winograd3x3_int8, tarn_conv_packed_3x3s1_int8, tarn_conv_packed_3x3s2_int8;

struct PackedPath {
    bool depthwise;
    int kernel, stride;
    TarnLayout layout;                             // of the weights; depthwise ones are plain, whatever their code
    std::tuple<PackedEntry<float>*, PackedEntry<Half>*, PackedEntry<uint8_t>*> entries;

    ConvWindow window() const { return {kernel, kernel, stride, stride, 1, 1}; }
    template <class T> PackedEntry<T>* entry() const { return std::get<PackedEntry<T>*>(entries); }
};
extern const PackedPath packed_paths[6];
const PackedPath* find_packed_path(bool depthwise, const ConvWindow& window, TarnLayout layout);

// What the entry of a path works out.
template <class T> Convolution<T> packed_convolution(const PackedConvArgs<T>& args, const PackedPath& path);
// Enough also for fewer outputs and other pads.
template <class T> size_t packed_workspace_bytes(const ConvPlanes<T>& args, const PackedPath& path);

// Copy the input to `staging`, with the border value around it, and make the arguments those of the copy, without
// pads. Its rows have the usual pitch; planes of floats are whole fours. They leave an input without pads where it is.
void conv_packed_fp32_stage_input(TarnPackedConvArgs* args);
void tarn_conv_packed_pad_fp16(TarnPackedConvArgsFp16* args);
void tarn_conv_packed_pad_int8(TarnPackedConvQuantArgs* args);
}
