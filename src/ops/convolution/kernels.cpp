/*
 * Runs direct convolutions, either for a window out of a fixed table or for whatever window the
 * generic entry is given. The table is filtered for each element type at compile time, and
 * conv_kernels() hands out the rows among which a caller looks for its window. Both ways turn the
 * arguments into one Convolution, which then goes to the whole-window routine or to the general
 * sums. A table kernel uses args->staging as it comes, so the caller sizes it with
 * conv_staging_bytes() first; the generic entry allocates its own when it gets none.
 */
#include "ops/convolution/kernels.h"

#include "ops/convolution/pieces.h"
#include "ops/convolution/sum_order.h"
#include "ops/convolution/whole_window.h"
#include "ops/frame/scratch.h"

namespace ops {
namespace {
// Both run() and conv_staging_bytes() ask here, so the buffer is measured for the same split that
// later works in it.
template <class T> Pieces pieces_of(const ConvWindow& window, bool depthwise) {
    return std::is_same_v<T, Half> ? half_pieces(window, depthwise) : Pieces{};
}

template <class T> void run_generic(Convolution<T> c, void* staging) {
    // c is a copy, so the order set here ends with this call. Halves keep to it and never take the
    // whole-window route.
    if constexpr (std::is_same_v<T, Half>) c.order = &orders::mixed;
    else if (is_whole_window(c)) return convolve_whole_window(c, staging);
    convolve(c, staging);
}

// For which types there is a kernel.
constexpr int fp32 = 1, fp16 = 2, int8 = 4, none = 0, all = fp32 | fp16 | int8;
// Tested against the masks of window_rows; whatever is neither a byte nor a Half counts as fp32.
template <class T> constexpr int type_bit = is_byte<T> ? int8 : std::is_same_v<T, Half> ? fp16 : fp32;

struct WindowRow {
    const char* name;
    ConvWindow window;
    // Masks of the type bits: fp32 | int8 is 5, so halves (2) get no kernel from it.
    int depthwise, regular;
};
constexpr WindowRow window_rows[] = {
    {"k1x1_s1x1_d1x1", {1, 1, 1, 1, 1, 1}, none, all},
    {"k1x1_s2x2_d1x1", {1, 1, 2, 2, 1, 1}, none, all},
    {"k1x3_s1x1_d1x1", {1, 3, 1, 1, 1, 1}, none, all},
    {"k1x5_s1x1_d1x1", {1, 5, 1, 1, 1, 1}, none, all},
    {"k1x7_s1x1_d1x1", {1, 7, 1, 1, 1, 1}, none, fp32 | int8},
    {"k2x2_s1x1_d1x1", {2, 2, 1, 1, 1, 1}, all, all},
    {"k2x2_s2x2_d1x1", {2, 2, 2, 2, 1, 1}, none, all},
    {"k3x1_s1x1_d1x1", {3, 1, 1, 1, 1, 1}, none, fp32 | int8},
    {"k3x3_s1x1_d1x1", {3, 3, 1, 1, 1, 1}, fp32 | int8, all},
    {"k3x3_s1x1_d2x2", {3, 3, 1, 1, 2, 2}, all, all},
    {"k3x3_s1x1_d4x4", {3, 3, 1, 1, 4, 4}, fp32 | int8, all},
    {"k3x3_s1x1_d8x8", {3, 3, 1, 1, 8, 8}, none, all},
    {"k3x3_s1x1_d16x16", {3, 3, 1, 1, 16, 16}, none, all},
    {"k3x3_s2x2_d1x1", {3, 3, 2, 2, 1, 1}, fp32 | int8, all},
    {"k3x3_s3x3_d1x1", {3, 3, 3, 3, 1, 1}, fp32 | fp16, none},
    {"k4x4_s2x2_d1x1", {4, 4, 2, 2, 1, 1}, none, fp32 | fp16},
    {"k4x4_s4x4_d1x1", {4, 4, 4, 4, 1, 1}, none, all},
    {"k5x1_s1x1_d1x1", {5, 1, 1, 1, 1, 1}, none, all},
    {"k5x1_s1x1_d2x1", {5, 1, 1, 1, 2, 1}, none, fp32},
    {"k5x1_s1x1_d4x1", {5, 1, 1, 1, 4, 1}, none, fp32},
    {"k5x1_s1x1_d6x1", {5, 1, 1, 1, 6, 1}, none, fp32},
    {"k5x5_s1x1_d1x1", {5, 5, 1, 1, 1, 1}, all, all},
    {"k5x5_s2x2_d1x1", {5, 5, 2, 2, 1, 1}, all, all},
    {"k5x5_s3x3_d1x1", {5, 5, 3, 3, 1, 1}, none, fp32 | fp16},
    {"k7x1_s1x1_d1x1", {7, 1, 1, 1, 1, 1}, none, all},
    {"k7x6_s1x1_d1x1", {7, 6, 1, 1, 1, 1}, fp32 | int8, none},
    {"k7x7_s1x1_d1x1", {7, 7, 1, 1, 1, 1}, all, all},
    {"k7x7_s2x2_d1x1", {7, 7, 2, 2, 1, 1}, fp32 | int8, all},
    {"k7x7_s3x3_d1x1", {7, 7, 3, 3, 1, 1}, none, all},
    {"k9x9_s1x1_d1x1", {9, 9, 1, 1, 1, 1}, none, all},
};

// There is room for two kernels per row, but only the first `count` entries are filled.
template <class T> struct OwnKernels {
    ConvKernel<T> all[2 * std::size(window_rows)];
    size_t count;
};
template <class T> constexpr OwnKernels<T> own_kernels = [] {
    OwnKernels<T> own = {};
    for (const WindowRow& row : window_rows) {
        // A row gives up to two entries, depthwise first. For k3x3_s3x3_d1x1 the masks are 3 and
        // 0: floats and halves get one depthwise entry, bytes (4) get nothing.
        if (row.depthwise & type_bit<T>) own.all[own.count++] = {row.name, true, row.window};
        if (row.regular & type_bit<T>) own.all[own.count++] = {row.name, false, row.window};
    }
    return own;
}();
}

template <class T> void ConvKernel<T>::run(const ConvKernelArgs<T>* args) const {
    const Convolution<T> c = args->convolution(window, depthwise);
    // Integer sums don't round, so bytes may take the shorter route. For floats and halves another
    // order of additions could change the last digits.
    if constexpr (is_byte<T>)                      // whose sums are the same in any order
        if (is_whole_window(c)) return convolve_whole_window(c, args->staging);
    convolve_pieces(c, pieces_of<T>(window, depthwise), args->staging);
}

template <class T> std::span<const ConvKernel<T>> conv_kernels() {
    return {own_kernels<T>.all, own_kernels<T>.count};
}

template <class T> size_t conv_staging_bytes(const ConvPlanes<T>& args, const ConvWindow& window, bool depthwise) {
    return pieces_staging_bytes(args.convolution(window, depthwise), pieces_of<T>(window, depthwise));
}

template <class T> int tarn_conv_generic(const ConvKernelArgs<T>* args, const ConvWindow& w, bool depthwise) {
    if (std::min({args->pad_top, args->pad_left, args->pad_bottom, args->pad_right}) < 0) return tarn_bad_argument;
    // Strides of at least 1 are needed before the divisions below.
    if (args->border_mode > BorderMode::replicate || w.stride_h < 1 || w.stride_w < 1) return tarn_bad_argument;
    // The distance that the window can travel. With 10 rows, pads of 1 and 1, kernel 3 and
    // dilation 2 it is 10 + 2 - 4 - 1 = 7; stride 2 then gives 7 / 2 + 1 = 4 output rows.
    const int height = args->in_h + args->pad_top + args->pad_bottom - (w.kernel_h - 1) * w.dilation_h - 1;
    const int width = args->in_w + args->pad_left + args->pad_right - (w.kernel_w - 1) * w.dilation_w - 1;
    // Negative distances are refused on their own, because division rounds towards zero: -1 / 2 +
    // 1 would pass as one row.
    if (height < 0 || width < 0 || args->out_h != height / w.stride_h + 1 || args->out_w != width / w.stride_w + 1)
        return tarn_bad_argument;
    void* const staging = args->staging ? args->staging : tarn_aligned_malloc(conv_staging_bytes(*args, w, depthwise));
    if (!staging) return tarn_no_room;
    run_generic(args->convolution(w, depthwise), staging);
    // Only a buffer allocated above is freed; the caller keeps its own.
    if (!args->staging) tarn_aligned_free(staging);
    return tarn_ok;
}

// The template bodies are in this file, so each element type has to be instantiated here for other
// files to link.
#define INSTANTIATE(T) \
    template struct ConvKernel<T>; \
    template std::span<const ConvKernel<T>> conv_kernels(); \
    template size_t conv_staging_bytes(const ConvPlanes<T>&, const ConvWindow&, bool); \
    template int tarn_conv_generic(const ConvKernelArgs<T>*, const ConvWindow&, bool);
INSTANTIATE(float)
INSTANTIATE(Half)
INSTANTIATE(uint8_t)

int tarn_conv_dw_global_fp32(const float* src, int channels, int height, int width, float* dst, int kernel_h,
                             int kernel_w, const float* weights, const float* bias) {
    if (kernel_h != height || kernel_w != width) return tarn_bad_argument;
    // Planes follow each other without gaps in source and weights alike, and the offsets are
    // worked out in ptrdiff_t.
    const ptrdiff_t plane = ptrdiff_t{height} * width;
    for (int c = 0; c < channels; ++c)
        dst[c] = (bias ? bias[c] : 0) + dot_product(src + c * plane, weights + c * plane, plane);
    return tarn_ok;
}
}
