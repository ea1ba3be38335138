// The kernels of deconvolution: every input sample spreads over a window of the output.
//
//     deconv_k3s2_f32(&args);                               // a square window of 3, stride 2
//     int status = deconv_generic_f32(&args, window, groups);
//
// Seen from the output it is a convolution. Outputs that lie a stride apart see the same part of the window, so there is
// one convolution for each phase of the stride.
#pragma once
#include "ops/convolution/kernels.h"

namespace ops {
// One group of one item. Rows of planes are dense.
struct TarnDeconvKernelArgs {
    const float* src;
    int32_t in_c, in_h, in_w, in_chan_stride;
    float* dst;
    int32_t out_c, out_h, out_w, out_chan_stride;      // what the input doesn't reach keeps the bias
    const float* weights;                              // output channel, input channel, window row, window column
    const float* bias;
    int32_t bias_flag;                                 // the bias counts only when this is 1
    int32_t crop_top, crop_left;                       // where the output begins in the whole result
    int32_t weight_row, weight_channel;                // samples from output to output and from input to input; 0: dense
    void* scratch;                                     // deconv_scratch_bytes() of them, aligned to 16
};
size_t deconv_scratch_bytes(const TarnDeconvKernelArgs& args, const ConvWindow& window);

void deconv_k2s2_f32(const TarnDeconvKernelArgs* args);
void deconv_k3s1_f32(const TarnDeconvKernelArgs* args);
void deconv_k3s2_f32(const TarnDeconvKernelArgs* args);
void deconv_k4s1_f32(const TarnDeconvKernelArgs* args);
void deconv_k4s2_f32(const TarnDeconvKernelArgs* args);
void deconv_k4s4_f32(const TarnDeconvKernelArgs* args);
void deconv_k8s8_f32(const TarnDeconvKernelArgs* args);

// Any window, and all groups of an item. A bad argument: channels that the groups don't divide. No room: it was given no
// scratch and found none.
int deconv_generic_f32(const TarnDeconvKernelArgs* args, const ConvWindow& window, int groups);
}
