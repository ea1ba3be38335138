// Cuts the output of a deconvolution out of its whole result, for callers that want this step alone.
//
// Each returns a bad argument, and writes nothing, where the destination isn't the source less its pads plus its
// extensions, or where that window would leave the source.
#pragma once
#include "ops/frame/half.h"

namespace ops {
struct CropEdges {
    int32_t pad_top, pad_left, pad_bottom, pad_right;
    uint8_t extension_top, extension_left, extension_bottom, extension_right;
};

// Rows of floats are dense; those of halves are rounded up to 4.
template <class T> struct DeconvCropArgs {
    const T* src;
    int32_t src_c, src_h, src_w, src_plane;
    T* dst;
    int32_t dst_c, dst_h, dst_w, dst_plane;
    CropEdges edges;
};
struct DeconvCropArgsU8 {
    const uint8_t* src;
    int32_t src_c, src_h, src_w, src_row, src_plane;
    uint8_t* dst;
    int32_t dst_c, dst_h, dst_w, dst_row, dst_plane;
    CropEdges edges;
};

int deconv_crop_f32(const DeconvCropArgs<float>* args);
int deconv_crop_f16(const DeconvCropArgs<Half>* args);
int deconv_crop_u8(const DeconvCropArgsU8* args);
inline int deconv_crop_u8(const void*, const DeconvCropArgsU8* args) { return deconv_crop_u8(args); }

// With the block's fields as a list.
#define DECONV_CROP_EDGES \
    int32_t top, int32_t left, int32_t bottom, int32_t right, uint8_t more_top, uint8_t more_left, \
        uint8_t more_bottom, uint8_t more_right
int deconv_crop_f32(const float* src, int32_t src_c, int32_t src_h, int32_t src_w, int32_t src_plane, float* dst,
                    int32_t dst_c, int32_t dst_h, int32_t dst_w, int32_t dst_plane, DECONV_CROP_EDGES);
int deconv_crop_f16(const Half* src, int32_t src_c, int32_t src_h, int32_t src_w, int32_t src_plane, Half* dst,
                    int32_t dst_c, int32_t dst_h, int32_t dst_w, int32_t dst_plane, DECONV_CROP_EDGES);
int deconv_crop_u8(const uint8_t* src, int32_t src_c, int32_t src_h, int32_t src_w, int32_t src_row, int32_t src_plane,
                   uint8_t* dst, int32_t dst_c, int32_t dst_h, int32_t dst_w, int32_t dst_row, int32_t dst_plane,
                   DECONV_CROP_EDGES);
}
