// Deconvolution as one convolution for each phase of the stride. The phases of a band of rows are worked out aside,
// each without gaps, and then put into the output in turns.
#include <numeric>

#include "ops/convolution/deconvolution.h"
#include "ops/convolution/pieces.h"
#include "ops/convolution/staging.h"
#include "ops/convolution/sum_order.h"
#include "ops/frame/map.h"
#include "ops/frame/scratch.h"

namespace ops {
namespace {
constexpr ptrdiff_t band_budget = 128 << 10;      // bytes: a band should stay in the second-level cache
constexpr int fewest_in_band = 512;               // outputs of a channel and phase, to be worth a pass over the weights
constexpr int depthwise_channels = 4;             // that go through the phases together

// The outputs first, first + stride, … along an axis, and the part of the window that they see: entries from `tap` on,
// every `step`-th.
struct Phase {
    // Output i of the phase takes, at its tap t, the input sample axis.origin + i + t *
    // axis.spacing.
    Axis axis;
    int tap, step;

    // The same, from the first input sample to the last.
    Phase ascending() const {
        // Starts from the last tap and walks back, so that the samples ascend. Tap 0, step 2, two
        // taps, origin 1 and spacing -1 become tap 2, step -2, origin 0 and spacing 1: the same
        // pairs of weight and sample. Without taps there is no last one to start from, so the
        // phase stays as it is.
        Phase turned = {axis, tap + (axis.taps - 1) * step, -step};
        turned.axis.origin += (axis.taps - 1) * axis.spacing;
        turned.axis.spacing = -axis.spacing;
        return axis.taps ? turned : *this;
    }
};

// An output at `place` of the uncropped result sums the pairs where sample * stride + tap *
// dilation == place. For stride 2, window 3, dilation 1 and crop 1, output 0 lies at place 1 and
// sees only tap 1 of sample 0; output 1 lies at place 2 and sees taps 0 and 2 of samples 1 and 0.
// If stride and dilation share a divisor, some phases find no tap: they get taps = 0, and their
// outputs are the bias alone.
Phase phase(int first, int in, int out, int window, int stride, int dilation, int crop) {
    const int place = first + crop, common = std::gcd(stride, dilation);
    int tap = 0;
    while (tap < window && (place - tap * dilation) % stride != 0) ++tap;
    const int step = stride / common, taps = tap < window ? (window - 1 - tap) / step + 1 : 0;
    const int outputs = (out - first + stride - 1) / stride, origin = (place - tap * dilation) / stride;
    return {{in, outputs, taps, 1, -dilation / common, origin}, tap, step};
}

// A row from its phases, which lie `apart`. With a constant stride the compiler shuffles whole vectors.
template <class T, class Stride>
void interleave(const T* __restrict phases, ptrdiff_t apart, Stride stride, T* __restrict row, int width) {
    // Early phases may have one output more than the later ones. Width 7 at stride 3 gives two
    // full steps, and row[6] comes from entry 2 of phase 0.
    const ptrdiff_t steps = width / stride;
    for (ptrdiff_t i = 0; i < steps; ++i)
        for (int p = 0; p < stride; ++p) row[i * stride + p] = phases[p * apart + i];
    for (int p = 0; p < width % stride; ++p) row[steps * stride + p] = phases[p * apart + steps];
}

template <class T> void interleave_row(const T* phases, ptrdiff_t apart, int stride, T* row, int width) {
    if (stride == 2) interleave(phases, apart, std::integral_constant<int, 2>(), row, width);
    else if (stride == 4) interleave(phases, apart, std::integral_constant<int, 4>(), row, width);
    else interleave(phases, apart, stride, row, width);
}

// Deconvolves one group. Each row phase is a call of run_rows, which gathers the weights of all
// column phases, convolves the phases band by band and interleaves them. Without a stride there is
// one phase, and it goes straight to the output. The object refers to its arguments and doesn't
// copy them, so they must outlive it.
template <class T> class Phases {
public:
    // `scatters`: sums take their terms in the order of the input's samples, and halves go in mixed steps.
    Phases(const DeconvKernelArgs<T>& a, const ConvWindow& w, bool scatters)
        : a(a), w(w), scatters(scatters), inputs(a.depthwise ? 1 : a.in_c), across_count(std::min(w.stride_w, a.out_w)),
          columns((a.out_w + w.stride_w - 1) / w.stride_w), row_elements(times(times(a.out_c, across_count), columns)),
          in_pitch(a.in_row_pitch ? a.in_row_pitch : usual_pitch<T>(a.in_w)),
          out_pitch(a.out_row_pitch ? a.out_row_pitch : usual_pitch<T>(a.out_w)),
          weight_zero_point(a.weight_zero_point) {}

    // For a phase with as many outputs and taps as any can have, wherever the crop begins.
    size_t bytes() const {
        // With first and crop 0 the search stops at tap 0, which leaves the most taps, and no
        // other phase has more outputs.
        const Phase down = phase(0, a.in_h, a.out_h, w.kernel_h, w.stride_h, w.dilation_h, 0),
                    across = phase(0, a.in_w, a.out_w, w.kernel_w, w.stride_w, w.dilation_w, 0);
        // Bounds the band that run_rows makes from its fewest rows: these hold at most
        // fewest_in_band - 1 + columns outputs for a channel and phase.
        const ptrdiff_t least = times(times(a.out_c, across_count), ptrdiff_t{fewest_in_band} + columns);
        const ptrdiff_t band = std::min(times(row_elements, down.axis.out), std::max(budget, least));
        // The areas in the order in which run_rows takes them. A change to one list must be made
        // in the other too.
        return Areas::bytes<T>(weight_count(down)) + Areas::bytes<BiasOf<T>>(times(a.out_c, across_count)) +
               Areas::bytes<T>(is_strided() ? band : 0) + Areas::bytes<std::byte>(0) +
               staging_bytes(convolution(down, across));
    }

    void run() const {
        if constexpr (std::is_same_v<T, float>)
            if (has_single_terms()) return run_single_terms();
        // A stride beyond the output's height leaves only out_h phases. The tests of width and
        // channels keep empty outputs away from run_rows, which divides by columns and
        // row_elements.
        for (int y = 0; y < std::min(w.stride_h, a.out_h) && a.out_w > 0 && a.out_c > 0; ++y)
            run_rows(ordered(phase(y, a.in_h, a.out_h, w.kernel_h, w.stride_h, w.dilation_h, a.crop_top)),
                     a.dst + y * out_pitch);
    }

private:
    static constexpr ptrdiff_t budget = band_budget / ptrdiff_t{sizeof(T)};

    // Depthwise, with windows side by side: an output is the bias and one product, which isn't worth a convolution.
    bool has_single_terms() const {
        // The window equals the stride, undilated, so no two samples meet in an output. The sizes
        // must match exactly, because the loops below know neither crop nor extension.
        const bool side_by_side = w == ConvWindow{w.stride_h, w.stride_w, w.stride_h, w.stride_w, 1, 1};
        return is_strided() && a.depthwise && side_by_side && !a.crop_top && !a.crop_left &&
               a.out_h == a.in_h * w.stride_h && a.out_w == a.in_w * w.stride_w;
    }
    void run_single_terms() const {
        // One row of the output, phase after phase. It fits into the room that bytes() counts for
        // a band.
        T* const phases = Areas(a.scratch).take<T>(a.out_w);
        for (ptrdiff_t c = 0; c < a.out_c; ++c)
            for (int y = 0; y < a.out_h; ++y) {
                // At stride 2, output row 5 reads input row 2 with row 1 of the window.
                const T* const in = a.src + c * a.in_chan_stride + y / w.stride_h * in_pitch;
                const T* const weights = a.weights + c * (a.weight_row ? a.weight_row : w.kernel_h * w.kernel_w) +
                                         y % w.stride_h * w.kernel_w;
                const Lanes bias = splat(a.bias_flag == 1 && a.bias ? a.bias[c] : 0);
                for (int x = 0; x < w.stride_w; ++x)
                    map_run(phases + ptrdiff_t{x} * a.in_w, a.in_w,
                            [=, weight = splat(weights[x])](Lanes v) { return fused_add(weight, v, bias); }, in);
                interleave_row(phases, a.in_w, w.stride_w, a.dst + c * a.out_chan_stride + y * out_pitch, a.out_w);
            }
    }

    bool is_strided() const { return w.stride_h > 1 || w.stride_w > 1; }
    Phase ordered(const Phase& p) const { return scatters ? p.ascending() : p; }
    Phase column_phase(int x) const {
        return ordered(phase(x, a.in_w, a.out_w, w.kernel_w, w.stride_w, w.dilation_w, a.crop_left));
    }
    // Of all column phases: each column of the window belongs to one.
    ptrdiff_t weight_count(const Phase& down) const {
        return times(times(a.out_c, inputs), times(down.axis.taps, w.kernel_w));
    }

    // Without its output and constants.
    Convolution<T> convolution(const Phase& down, const Phase& across) const {
        // The order of the terms and the layout of the weights go together: channels_innermost
        // must say what gather() did for the same `scatters`.
        Convolution<T> c = {.in = a.src, .in_channels = a.in_c, .in_plane = a.in_chan_stride, .in_row = in_pitch,
                            .out_channels = a.out_c, .rows = down.axis, .columns = across.axis,
                            .depthwise = a.depthwise, .order = scatters ? &orders::mixed : nullptr,
                            .channels_innermost = scatters};
        if constexpr (is_byte<T>) {
            // Taps may fall outside the input. There they must read the zero point, so that what
            // gather() took off the bias for them cancels out.
            c.border_value = a.in_zero_point;
            c.requantisation = {&a.multiplier, &a.shift, &weight_zero_point, false, a.out_zero_point};
        }
        return c;
    }

    // The weights of a phase, and its bias; returns their end. A convolution of bytes leaves the input's zero point in
    // its samples, so that comes off the bias.
    T* gather(const Phase& down, const Phase& across, T* to, BiasOf<T>* bias) const {
        // Steps from one input's window to the next and from one output's to the next. A zero
        // stands for dense weights sorted by output, then input.
        const ptrdiff_t channel = a.weight_channel ? a.weight_channel : w.kernel_h * w.kernel_w;
        const ptrdiff_t row = a.weight_row ? a.weight_row : inputs * channel;
        const int window = down.axis.taps * across.axis.taps, count = inputs * window;
        // With 3 inputs and 4 taps, tap 1 of input 2 goes to entry 1 * 3 + 2 = 5 if the inputs are
        // innermost, otherwise to 1 + 2 * 4 = 9.
        const int tap_step = scatters ? inputs : 1, input_step = scatters ? 1 : window;
        for (int o = 0; o < a.out_c; ++o, to += count) {
            for (int k = 0; k < window; ++k) {
                // A phase without columns has window 0, so the division by its taps isn't reached.
                const int y = down.tap + k / across.axis.taps * down.step,
                          x = across.tap + k % across.axis.taps * across.step;
                const T* const from = a.weights + o * row + y * w.kernel_w + x;
                for (int i = 0, all = inputs; i < all; ++i) to[k * tap_step + i * input_step] = from[i * channel];
            }
            bias[o] = a.bias_flag == 1 && a.bias ? a.bias[o] : BiasOf<T>{};
            if constexpr (is_byte<T>) {
                // The sum of the weights less their zero point, in 64 bits because accumulate adds
                // in the type of its start value. Weights 130 and 131 with zero point 128 give 261
                // - 256 = 5; with an input zero point of 10, a bias of 100 becomes 50.
                const int64_t total = std::accumulate(to, to + count, -int64_t{weight_zero_point} * count);
                bias[o] = int32_t(bias[o] - a.in_zero_point * total);         // wraps like the sums
            }
        }
        return to;
    }

    // The rows of one phase, of which `out` is the first.
    void run_rows(const Phase& down, T* out) const {
        // Rounds up: with 100 columns, 512 outputs need 6 rows.
        const ptrdiff_t fewest = (fewest_in_band - 1) / columns + 1;
        const int height = down.axis.out;
        // As many rows as the budget holds, but no fewer than `fewest`, which is at least 1 and so
        // keeps the loop moving when a single row exceeds the budget. For floats with 16 channels,
        // 2 column phases and 64 columns, a row has 2048 elements and the budget of 32768 gives 16
        // rows.
        const int band_rows = is_strided() ? int(std::min<ptrdiff_t>(height, std::max(fewest, budget / row_elements)))
                                           : height;
        Areas memory(a.scratch);
        T* const weights = memory.take<T>(weight_count(down));
        BiasOf<T>* const bias = memory.take<BiasOf<T>>(times(a.out_c, across_count));
        T* const band = memory.take<T>(is_strided() ? row_elements * band_rows : 0);
        // Takes nothing, and only marks where the rest of the scratch begins, which is left to
        // convolve().
        void* const staging = memory.take<std::byte>(0);
        T* end = weights;
        // Once for all bands of this row phase, one column phase behind the other.
        for (int x = 0; x < across_count; ++x) end = gather(down, column_phase(x), end, bias + x * a.out_c);

        // The band lies by column phase, channel, row and column. These distances come from the
        // full band and hold for a shorter last one too.
        const ptrdiff_t plane = ptrdiff_t{band_rows} * columns, apart = plane * a.out_c;
        for (int top = 0; top < height; top += band_rows) {
            const int rows = std::min(band_rows, height - top);
            const T* next = weights;
            for (int x = 0; x < across_count; ++x) {
                const Phase across = column_phase(x);
                Convolution<T> c = part_of(convolution(down, across), {top, rows}, {0, across.axis.out});
                c.weights = next, c.bias = bias + x * a.out_c;
                // Rows are as long as those of the widest phase, also for phases with fewer
                // outputs, so that interleave_row finds all phases equally far apart.
                if (is_strided()) c.out = band + x * apart, c.out_plane = plane, c.out_row = columns;
                else c.out = out, c.out_plane = a.out_chan_stride, c.out_row = out_pitch;
                convolve(c, staging);
                // Must advance by exactly what gather() wrote for this phase.
                next += ptrdiff_t{a.out_c} * inputs * down.axis.taps * across.axis.taps;
            }
            // A row of the phase lands stride_h rows after the one before: at stride 2, row 19 of
            // phase 1 is row 39 of the output.
            for (ptrdiff_t o = 0; o < a.out_c && is_strided(); ++o)
                for (ptrdiff_t y = 0; y < rows; ++y)
                    interleave_row(band + o * plane + y * columns, apart, w.stride_w,
                                   out + o * a.out_chan_stride + (top + y) * w.stride_h * out_pitch, a.out_w);
        }
    }

    const DeconvKernelArgs<T>& a;
    const ConvWindow w;
    const bool scatters;
    // Declared ahead of row_elements, whose initialiser reads them: members are initialised in the
    // order of their declaration.
    const int inputs, across_count, columns;      // that an output sees; phases of a row; outputs of the widest
    const ptrdiff_t row_elements;                 // of a band: one row of all channels and phases
    const ptrdiff_t in_pitch, out_pitch;
    // convolution() hands out its address, so the object must live until the convolution has run.
    const int32_t weight_zero_point;
};

constexpr ConvWindow square(int kernel, int stride) { return {kernel, kernel, stride, stride, 1, 1}; }
}

template <class T> size_t deconv_scratch_bytes(const DeconvKernelArgs<T>& args, const ConvWindow& window) {
    return Phases<T>(args, window, false).bytes();
}

// These pass false for halves too; generic() is where halves are summed by the order of the
// samples.
#define DECONV_DEFINE(kernel, stride, type, T) \
    void deconv_k##kernel##s##stride##_##type(const DeconvKernelArgs<T>* args) { \
        Phases<T>(*args, square(kernel, stride), false).run(); \
    }
DECONV_F32_KERNELS(DECONV_DEFINE)
DECONV_F16_KERNELS(DECONV_DEFINE)
DECONV_U8_KERNELS(DECONV_DEFINE)

namespace {
template <class T> struct DeconvKernel {
    ConvWindow window;
    void (*run)(const DeconvKernelArgs<T>*);
};
#define DECONV_ROW(kernel, stride, type, T) {square(kernel, stride), deconv_k##kernel##s##stride##_##type},
constexpr DeconvKernel<float> float_kernels[] = {DECONV_F32_KERNELS(DECONV_ROW)};
constexpr DeconvKernel<Half> half_kernels[] = {DECONV_F16_KERNELS(DECONV_ROW)};
constexpr DeconvKernel<uint8_t> byte_kernels[] = {DECONV_U8_KERNELS(DECONV_ROW)};

template <class T> std::span<const DeconvKernel<T>> kernels() {
    if constexpr (is_byte<T>) return byte_kernels;
    else if constexpr (std::is_same_v<T, Half>) return half_kernels;
    else return float_kernels;
}

// Groups of one channel go several at a time.
template <class T> DeconvKernelArgs<T> first_group(DeconvKernelArgs<T> a, int groups) {
    // Divides by `groups`, which must be at least 1. Ten groups of one channel are taken as 4, 4
    // and 2; each_group shortens the last pass.
    a.depthwise = groups > 1 && groups == a.in_c && groups == a.out_c;
    if (a.depthwise) a.in_c = a.out_c = std::min(groups, depthwise_channels);
    else a.in_c /= groups, a.out_c /= groups;
    return a;
}

// Calls run(group's arguments) for each group of an item.
template <class T, class Run>
int each_group(const DeconvKernelArgs<T>& item, const ConvWindow& w, int groups, Run&& run) {
    if (groups < 1 || item.in_c % groups != 0 || item.out_c % groups != 0) return tarn_bad_argument;
    DeconvKernelArgs<T> a = first_group(item, groups);
    // Enough for every pass, as none has more channels than the first. Only an area allocated here
    // is freed below.
    if (!item.scratch) a.scratch = tarn_aligned_malloc(deconv_scratch_bytes(a, w));
    if (!a.scratch) return tarn_no_room;
    // Weights per output. If weight_row is set, this takes it to be a single window, as
    // take_weights in deconvolution.cpp sets it; a group's outputs times its inputs times the
    // window then leads to the next group.
    const ptrdiff_t of_output = times(item.in_c / groups, a.weight_row ? a.weight_row : w.kernel_h * w.kernel_w);
    for (int left = item.out_c; left > 0; left -= a.out_c) {
        if (a.depthwise) a.in_c = a.out_c = std::min(a.out_c, left);
        run(a);
        a.src += ptrdiff_t{a.in_c} * a.in_chan_stride;
        a.dst += ptrdiff_t{a.out_c} * a.out_chan_stride;
        a.weights += a.out_c * of_output;
        if (a.bias) a.bias += a.out_c;
    }
    if (!item.scratch) tarn_aligned_free(a.scratch);
    return tarn_ok;
}

template <class T> int generic(const DeconvKernelArgs<T>& item, const ConvWindow& w, int groups) {
    return each_group(item, w, groups, [&](const auto& a) { Phases<T>(a, w, std::is_same_v<T, Half>).run(); });
}
}

int deconv_generic_f32(const TarnDeconvKernelArgs* args, const ConvWindow& w, int groups) {
    return generic(*args, w, groups);
}
int deconv_generic_f16(const DeconvKernelArgs<Half>* args, const ConvWindow& w, int groups) {
    return generic(*args, w, groups);
}
int deconv_generic_u8(const TarnDeconvKernelArgsU8* args, const ConvWindow& w, int groups) {
    return generic(*args, w, groups);
}

template <class T> int deconvolve(const DeconvKernelArgs<T>& item, const ConvWindow& w, int groups) {
    // The whole window must match, dilations included, so a dilated layer goes to generic().
    for (const DeconvKernel<T>& kernel : kernels<T>())
        if (kernel.window == w) return each_group(item, w, groups, [&](const auto& a) { kernel.run(&a); });
    return generic(item, w, groups);
}

template <class T> size_t deconvolve_scratch_bytes(const DeconvKernelArgs<T>& item, const ConvWindow& w, int groups) {
    // Unlike each_group, this doesn't check `groups` first: the caller must.
    return deconv_scratch_bytes(first_group(item, groups), w);
}

#define DECONV_INSTANTIATE(T) \
    template size_t deconv_scratch_bytes(const DeconvKernelArgs<T>&, const ConvWindow&); \
    template size_t deconvolve_scratch_bytes(const DeconvKernelArgs<T>&, const ConvWindow&, int); \
    template int deconvolve(const DeconvKernelArgs<T>&, const ConvWindow&, int);
// The templates are defined in this file alone, so callers elsewhere link against these instances.
DECONV_INSTANTIATE(float)
DECONV_INSTANTIATE(Half)
DECONV_INSTANTIATE(uint8_t)
}
