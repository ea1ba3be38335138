// One call of a convolution's kernel, in buffers that end with their tensors and hold 0xff in all gaps.
//
//     ConvCall<Half> call({3, 3, 1, 1, 1, 1}, false, {1, 3, 7, 9}, 13, 0, fractions);
//     call.run_direct();                        // or call.run_packed(path)
//     call.out(channel, y, x);
#pragma once
#include <cstring>
#include <vector>

#include "numbers.h"
#include "ops/convolution/kernels.h"
#include "ops/convolution/packed_kernels.h"
#include "ops/convolution/winograd.h"
#include "ops/frame/options.h"
#include "ops/frame/view.h"

using namespace ops;

// Setting all bits makes floats and halves NaN and bytes 255, so a kernel that uses a gap spoils
// its result visibly.
template <class T> std::vector<T> unwritten(size_t count) {
    std::vector<T> values(count);
    std::fill_n(reinterpret_cast<uint8_t*>(values.data()), count * sizeof(T), 0xff);
    return values;
}

// Holds the tensors and parameters of one call. Tests may change the public fields after
// construction; each run then takes a new dst and sets the pointers in a again, so out() and
// outputs() mean something only after a run.
template <class T> struct ConvCall {
    using Numbers = std::vector<float>(size_t count, unsigned seed);

    ConvCall(ConvWindow w, bool depthwise, Shape in, int outputs, Pads pad, Numbers* numbers)
        : window(w), depthwise(depthwise), depth((depthwise ? 1 : in.c) * w.kernel_h * w.kernel_w) {
        a.in_c = in.c, a.in_h = in.h, a.in_w = in.w, a.in_chan_stride = in.h * a.in_pitch();
        a.pad_top = pad.top, a.pad_left = pad.left, a.pad_bottom = pad.bottom, a.pad_right = pad.right;
        a.out_c = outputs;
        // A window spans (kernel - 1) * dilation + 1 rows. Height 7 with pads 1 and 1, three taps
        // and stride 2 gives (9 - 2 - 1) / 2 + 1 = 4; rows that don't fill a stride are dropped.
        a.out_h = (in.h + pad.top + pad.bottom - (w.kernel_h - 1) * w.dilation_h - 1) / w.stride_h + 1;
        a.out_w = (in.w + pad.left + pad.right - (w.kernel_w - 1) * w.dilation_w - 1) / w.stride_w + 1;
        a.out_chan_stride = a.out_h * a.out_pitch();
        // The last row ends without its gap: 2 channels of 3 rows with 7 columns in a pitch of 8
        // take 48 - 8 + 7 = 47 elements.
        src = unwritten<T>(size_t(in.c * a.in_chan_stride - a.in_pitch() + in.w));
        const std::vector<float> samples = numbers(in.elements(), 1);
        for (int i = 0; i < std::ssize(samples); ++i)
            src[size_t(i / in.w * a.in_pitch() + i % in.w)] = T(samples[size_t(i)]);
        for (const float v : numbers(size_t(outputs * depth), 2)) weights.push_back(T(v));
        for (const float v : numbers(size_t(outputs), 3)) bias.push_back(BiasOf<T>(v));
    }
    // After a run, a points into this object's vectors and members, and a copy would go on
    // pointing at the original.
    ConvCall(const ConvCall&) = delete;

    float in(int channel, int y, int x) const {
        return float(src[size_t(channel * a.in_chan_stride + y * a.in_pitch() + x)]);
    }
    T out(int channel, int y, int x) const { return dst[size_t(channel * a.out_chan_stride + y * a.out_pitch() + x)]; }
    std::vector<float> outputs() const {
        std::vector<float> all;
        // Rows are counted on through the channels, which works because a channel stride is
        // exactly out_h pitches.
        for (int i = 0; i < a.out_c * a.out_h * a.out_w; ++i) all.push_back(float(out(0, i / a.out_w, i % a.out_w)));
        return all;
    }

    // The table's kernel, or the generic one.
    std::vector<float> run_direct() {
        auto staging = unwritten<std::byte>(conv_staging_bytes(a, window, depthwise));
        // A window without a kernel in the table goes to the generic one. If that fails, the
        // result is empty and so equals no real output.
        const ConvKernelArgs<T> args = {planes(weights.data()), staging.data()};
        if (const auto* kernel = find_conv_kernel<T>(depthwise, window, a.in_w, a.out_w)) kernel->run(&args);
        else if (tarn_conv_generic(&args, window, depthwise)) return {};
        return outputs();
    }

    // Depthwise weights are passed unpacked. Winograd weights are transformed first and then
    // packed, so weight_zero_point must be set before this call.
    std::vector<float> run_packed(const PackedPath& path) {
        if (path.depthwise) return run_packed(path, weights.data());
        if (path.layout != TarnLayout::winograd_3x3) return run_packed(path, packed(path, weights).data());
        return run_packed(path, packed(path, transformed()).data());
    }
    // Takes weights already in the path's layout. They come as void because Winograd of bytes
    // stores int16_t and not T.
    std::vector<float> run_packed(const PackedPath& path, const void* stored) {
        auto workspace = unwritten<std::byte>(packed_workspace_bytes(a, path));
        const PackedConvArgs<T> args = {planes(stored), int32_t(activation.kind), activation.ceiling, activation.slopes,
                                        workspace.data(), nullptr};
        path.entry<T>()(&args);
        return outputs();
    }

    std::vector<WinogradNumber<T>> transformed() const { return transformed_weights<9, T>(weights, weight_zero_point); }

    const ConvWindow window;
    const bool depthwise;
    const int depth;
    ConvPlanes<T> a = {};
    std::vector<T> src, weights, dst;
    std::vector<BiasOf<T>> bias;
    Activation<T> activation;
    int32_t multiplier = 1, shift = 0, weight_zero_point = 0;
    uint8_t out_zero_point = 0;

private:
    ConvPlanes<T> planes(const void* stored) {
        dst = unwritten<T>(size_t(a.out_c * a.out_chan_stride - a.out_pitch() + a.out_w));
        a.src = src.data(), a.dst = dst.data(), a.weights = static_cast<const T*>(stored);
        a.bias = bias.data(), a.bias_flag = 1;
        a.requantisation = {&multiplier, &shift, &weight_zero_point, false, out_zero_point};
        return a;
    }

    // With fillers of 0xff.
    template <class U> std::vector<U> packed(const PackedPath& path, const std::vector<U>& values) const {
        const WeightBlocks blocks = weight_blocks(type_of<T>, path.layout, a.out_c, a.in_c);
        std::vector<U> all = pack_weights<U>(values, a.out_c, blocks);
        // Packing ones in the same way leaves 0 where no weight goes, and those places get the
        // filler.
        const std::vector<int> used = pack_weights<int>(std::vector(values.size(), 1), a.out_c, blocks);
        for (size_t i = 0; i < all.size(); ++i)
            if (!used[i]) all[i] = unwritten<U>(1)[0];
        return all;
    }
};
