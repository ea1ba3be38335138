#include "ops/convolution/kernels.h"

#include "ops/convolution/pieces.h"
#include "ops/convolution/sum_order.h"
#include "ops/convolution/whole_window.h"
#include "ops/frame/scratch.h"

namespace ops {
namespace {
template <class T> Pieces pieces_of(const ConvWindow& window, bool depthwise) {
    return std::is_same_v<T, Half> ? half_pieces(window, depthwise) : Pieces{};
}

template <class T> void run(const ConvKernelArgs<T>* args, const ConvWindow& window, bool depthwise) {
    const Convolution<T> c = args->convolution(window, depthwise);
    if constexpr (is_byte<T>)                      // whose sums are the same in any order
        if (is_whole_window(c)) return convolve_whole_window(c, args->staging);
    convolve_pieces(c, pieces_of<T>(window, depthwise), args->staging);
}

template <class T> void run_generic(Convolution<T> c, void* staging) {
    if constexpr (std::is_same_v<T, Half>) c.order = &orders::mixed;
    else if (is_whole_window(c)) return convolve_whole_window(c, staging);
    convolve(c, staging);
}
}

#define DEFINE(f, ...) \
    void TARN_CONV_NAME(f, __VA_ARGS__)(const ConvKernelArgs<f::Data>* args) { run(args, {__VA_ARGS__}, f::depthwise); }
TARN_CONV_FP32_KERNELS(DEFINE)
TARN_CONV_FP16_KERNELS(DEFINE)
TARN_CONV_INT8_KERNELS(DEFINE)

#define TEXT_OF(x) #x
#define TEXT(x) TEXT_OF(x)
#define ROW(f, ...) {TEXT(TARN_CONV_NAME(f, __VA_ARGS__)), f::depthwise, {__VA_ARGS__}, TARN_CONV_NAME(f, __VA_ARGS__)},
constexpr ConvKernel<float> float_kernels[] = {TARN_CONV_FP32_KERNELS(ROW)};
constexpr ConvKernel<Half> half_kernels[] = {TARN_CONV_FP16_KERNELS(ROW)};
constexpr ConvKernel<uint8_t> byte_kernels[] = {TARN_CONV_INT8_KERNELS(ROW)};
static_assert(std::size(float_kernels) == 39 && std::size(half_kernels) == 29 && std::size(byte_kernels) == 33);

template <class T> std::span<const ConvKernel<T>> conv_kernels() {
    if constexpr (is_byte<T>) return byte_kernels;
    else if constexpr (std::is_same_v<T, Half>) return half_kernels;
    else return float_kernels;
}

template <class T> size_t conv_staging_bytes(const ConvPlanes<T>& args, const ConvWindow& window, bool depthwise) {
    return pieces_staging_bytes(args.convolution(window, depthwise), pieces_of<T>(window, depthwise));
}

template <class T> int tarn_conv_generic(const ConvKernelArgs<T>* args, const ConvWindow& w, bool depthwise) {
    if (std::min({args->pad_top, args->pad_left, args->pad_bottom, args->pad_right}) < 0) return tarn_bad_argument;
    if (args->border_mode > BorderMode::replicate || w.stride_h < 1 || w.stride_w < 1) return tarn_bad_argument;
    const int height = args->in_h + args->pad_top + args->pad_bottom - (w.kernel_h - 1) * w.dilation_h - 1;
    const int width = args->in_w + args->pad_left + args->pad_right - (w.kernel_w - 1) * w.dilation_w - 1;
    if (height < 0 || width < 0 || args->out_h != height / w.stride_h + 1 || args->out_w != width / w.stride_w + 1)
        return tarn_bad_argument;
    void* const staging = args->staging ? args->staging : tarn_aligned_malloc(conv_staging_bytes(*args, w, depthwise));
    if (!staging) return tarn_no_room;
    run_generic(args->convolution(w, depthwise), staging);
    if (!args->staging) tarn_aligned_free(staging);
    return tarn_ok;
}

#define INSTANTIATE(T) \
    template std::span<const ConvKernel<T>> conv_kernels(); \
    template size_t conv_staging_bytes(const ConvPlanes<T>&, const ConvWindow&, bool); \
    template int tarn_conv_generic(const ConvKernelArgs<T>*, const ConvWindow&, bool);
INSTANTIATE(float)
INSTANTIATE(Half)
INSTANTIATE(uint8_t)

int tarn_conv_dw_global_fp32(const float* src, int channels, int height, int width, float* dst, int kernel_h,
                             int kernel_w, const float* weights, const float* bias) {
    if (kernel_h != height || kernel_w != width) return tarn_bad_argument;
    const ptrdiff_t plane = ptrdiff_t{height} * width;
    for (int c = 0; c < channels; ++c)
        dst[c] = (bias ? bias[c] : 0) + dot_product(src + c * plane, weights + c * plane, plane);
    return tarn_ok;
}
}
