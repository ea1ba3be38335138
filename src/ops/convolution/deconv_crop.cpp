/*
 * Copies a rectangle out of each channel of a plane-by-plane array of floats, halves or bytes. The
 * public functions take either a block of arguments or a plain list, and both forms end in the
 * same template, which checks the sizes before it touches memory. Floats and halves get their row
 * pitch from the width, while bytes bring their own. Nothing is kept between calls.
 */
#include "ops/convolution/deconv_crop.h"

#include "ops/convolution/kernel_args.h"
#include "ops/frame/copy.h"

namespace ops {
namespace {
// Both extensions lengthen the window at its end, since it starts at pad_begin whatever they are.
// As they may not exceed pad_end, pad_begin + kept stays within whole: of 10 samples with pads 1
// and 2 and one extension, 8 are kept, numbers 1 to 8.
bool is_window(int64_t whole, int64_t kept, int64_t pad_begin, int64_t pad_end, int extensions) {
    return pad_begin >= 0 && extensions <= pad_end && kept >= 0 && kept == whole - pad_begin - pad_end + extensions;
}

template <class T, class Args> int crop(const Args& a, ptrdiff_t src_row, ptrdiff_t dst_row) {
    const CropEdges& e = a.edges;
    if (a.dst_c != a.src_c ||
        !is_window(a.src_h, a.dst_h, e.pad_top, e.pad_bottom, e.extension_top + e.extension_bottom) ||
        !is_window(a.src_w, a.dst_w, e.pad_left, e.pad_right, e.extension_left + e.extension_right))
        return tarn_bad_argument;
    // An empty window that passed the check is a success with nothing to write, so no corner is
    // worked out for it.
    if (std::min({a.dst_c, a.dst_h, a.dst_w}) < 1) return tarn_ok;
    const Shape shape = {1, a.dst_c, a.dst_h, a.dst_w};
    // The const is cast away only to fill the view: the copy reads through this pointer.
    T* const corner = const_cast<T*>(a.src) + e.pad_top * src_row + e.pad_left;
    copy({corner, type_of<T>, shape, {0, a.src_plane, src_row, 1, 0}},
         {a.dst, type_of<T>, shape, {0, a.dst_plane, dst_row, 1, 0}});
    return tarn_ok;
}

template <class T> int crop(const DeconvCropArgs<T>& a) {
    return crop<T>(a, usual_pitch<T>(a.src_w), usual_pitch<T>(a.dst_w));
}
}

int deconv_crop_f32(const DeconvCropArgs<float>* args) { return crop(*args); }
int deconv_crop_f16(const DeconvCropArgs<Half>* args) { return crop(*args); }
int deconv_crop_u8(const DeconvCropArgsU8* args) { return crop<uint8_t>(*args, args->src_row, args->dst_row); }

int deconv_crop_f32(const float* src, int32_t src_c, int32_t src_h, int32_t src_w, int32_t src_plane, float* dst,
                    int32_t dst_c, int32_t dst_h, int32_t dst_w, int32_t dst_plane, DECONV_CROP_EDGES) {
    return crop<float>({src, src_c, src_h, src_w, src_plane, dst, dst_c, dst_h, dst_w, dst_plane,
                       {top, left, bottom, right, more_top, more_left, more_bottom, more_right}});
}

int deconv_crop_f16(const Half* src, int32_t src_c, int32_t src_h, int32_t src_w, int32_t src_plane, Half* dst,
                    int32_t dst_c, int32_t dst_h, int32_t dst_w, int32_t dst_plane, DECONV_CROP_EDGES) {
    return crop<Half>({src, src_c, src_h, src_w, src_plane, dst, dst_c, dst_h, dst_w, dst_plane,
                      {top, left, bottom, right, more_top, more_left, more_bottom, more_right}});
}

int deconv_crop_u8(const uint8_t* src, int32_t src_c, int32_t src_h, int32_t src_w, int32_t src_row, int32_t src_plane,
                   uint8_t* dst, int32_t dst_c, int32_t dst_h, int32_t dst_w, int32_t dst_row, int32_t dst_plane,
                   DECONV_CROP_EDGES) {
    const DeconvCropArgsU8 args = {src, src_c, src_h, src_w, src_row, src_plane,
                                   dst, dst_c, dst_h, dst_w, dst_row, dst_plane,
                                   {top, left, bottom, right, more_top, more_left, more_bottom, more_right}};
    return deconv_crop_u8(&args);
}
}
