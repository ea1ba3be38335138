/*
 * Computes a convolution that has one output per channel as a single sum over the whole input.
 * each_output walks the output channels, gathers their samples without gaps where the input has
 * some, and stores what a callback returns; the float and the byte version differ in that
 * callback. Floats start from the bias and add dot_product plane by plane, while bytes sum
 * integers and requantise once at the end.
 */
#include "ops/convolution/whole_window.h"

#include "ops/convolution/staging.h"
#include "ops/frame/requantise.h"
#include "ops/frame/vector.h"

namespace ops {
namespace {
// Some channels of the input, without gaps.
template <class T> const T* dense_planes(const Convolution<T>& c, int first, int count, T* copy) {
    const ptrdiff_t width = c.columns.in, plane = width * c.rows.in;
    const T* const in = c.in + first * c.in_plane;
    // The step between planes matters just when several are read; a single plane with touching
    // rows is used in place.
    if (c.in_pitch() == width && (count == 1 || c.in_plane == plane)) return in;
    for (int channel = 0; channel < count; ++channel)
        for (int y = 0; y < c.rows.in; ++y)
            std::copy_n(in + channel * c.in_plane + y * c.in_pitch(), width, copy + channel * plane + y * width);
    return copy;
}

// Writes output(channel, samples, weights, planes) for each channel.
template <class T, class Output> void each_output(const Convolution<T>& c, void* staging, Output&& output) {
    const int inputs = c.depthwise ? 1 : c.in_channels;
    const ptrdiff_t depth = ptrdiff_t{inputs} * c.rows.in * c.columns.in;
    T* const copy = Areas(staging).take<T>(depth);
    const T* samples = nullptr;
    for (int channel = 0; channel < c.out_channels; ++channel) {
        // A full convolution reads the same planes for every output, so they are gathered once; a
        // depthwise one needs another plane each time, which overwrites the copy.
        if (c.depthwise || channel == 0) samples = dense_planes(c, channel, inputs, copy);
        c.out[channel * c.out_plane] = output(channel, samples, c.weights + channel * depth, inputs);
    }
}
}

float dot_product(const float* a, const float* b, ptrdiff_t count) {
    constexpr int step = 8, vectors = step / lanes<float>;
    Vector<float> sums[vectors] = {};
    ptrdiff_t i = 0;
    for (; i + step <= count; i += step)
        for (int v = 0; v < vectors; ++v)
            sums[v] = fused_add(load(a + i + v * lanes<float>), load(b + i + v * lanes<float>), sums[v]);
    float s[step];
    std::memcpy(s, sums, sizeof s);
    // The eight sums are added in a fixed order, so the result does not depend on how they are
    // spread over vectors. Of 19 values, 16 go through the vectors and 3 through the loop below.
    float sum = ((s[0] + s[4]) + (s[1] + s[5])) + ((s[2] + s[6]) + (s[3] + s[7]));
    for (; i < count; ++i) sum = __builtin_fmaf(a[i], b[i], sum);
    return sum;
}

void convolve_whole_window(const Convolution<float>& c, void* staging) {
    const ptrdiff_t plane = ptrdiff_t{c.rows.in} * c.columns.in;
    each_output(c, staging, [&](int channel, const float* samples, const float* weights, int planes) {
        float sum = c.bias ? c.bias[channel] : 0;
        for (int i = 0; i < planes; ++i) sum += dot_product(samples + i * plane, weights + i * plane, plane);
        return sum;
    });
}

void convolve_whole_window(const Convolution<uint8_t>& c, void* staging) {
    const Requantisation& r = c.requantisation;
    const ptrdiff_t plane = ptrdiff_t{c.rows.in} * c.columns.in;
    each_output(c, staging, [&](int channel, const uint8_t* samples, const uint8_t* weights, int planes) {
        const int16_t zero = r.weight_zero(channel);
        // Unsigned, so that an overflow wraps instead of being undefined; the total is read as
        // signed again before it is scaled.
        uint32_t sum = uint32_t(c.bias ? c.bias[channel] : 0);
        for (ptrdiff_t i = 0; i < planes * plane; ++i)
            sum += uint32_t(int16_t{samples[i]} * int16_t(weights[i] - zero));
        const int entry = r.entry(channel);
        return requantise(int64_t{int32_t(sum)} * r.multiplier[entry], r.shift[entry], r.out_zero_point);
    });
}
}
