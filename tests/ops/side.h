// A caller's buffer by the formulas for its places, and a passage through a net from one such buffer to another.
//
//     expect_passage(net, shape, {DataType::u8, TarnLayout::nhwc, all_16}, {DataType::f32, TarnLayout::nchw});
#pragma once
#include <cstring>

#include "open_net.h"

using Alignments = std::array<int32_t, 4>;
constexpr Alignments none_aligned = {1, 1, 1, 1}, all_16 = {16, 16, 16, 16};
constexpr uint8_t pad = 0xee;

inline size_t up(size_t n, int32_t step) { return (n + size_t(step) - 1) / size_t(step) * size_t(step); }

// A buffer as its caller describes it.
struct Side {
    DataType type;
    TarnLayout layout;
    Alignments align = none_aligned;
    bool one_by_one = false;          // camera images without room for a second plane of luma, as on Vulkan

    // Where its elements lie, in the order N, C, D, H, W; those of an image item by item, plane by plane.
    std::vector<size_t> places(const Shape& s) const {
        using enum TarnLayout;
        const auto [a0, a1, a2, a3] = align;
        const size_t n = size_t(s.n), c = size_t(s.c), d = size_t(s.d), h = size_t(s.h), w = size_t(s.w);
        std::vector<size_t> all;
        const auto add = [&](size_t start, size_t rows, size_t row, size_t columns, size_t column) {
            for (size_t i = 0; i < rows * columns; ++i) all.push_back(start + i / columns * row + i % columns * column);
        };
        const bool last = layout == nhwc || layout == ndhwc, deep = layout == ncdhw || layout == ndhwc;
        if (last || deep || layout == nchw) {
            const size_t column = last ? up(c, a0) : 1, row = last ? up(column * w, a1) : up(w, a0);
            const size_t plane = up(row * h, last ? a2 : a1), channel = last ? 1 : deep ? up(plane * d, a2) : plane;
            const size_t item = last ? (deep ? up(plane * d, a3) : plane) : up(channel * c, deep ? a3 : a2);
            for (size_t i = 0; i < n * c * d; ++i)
                add(i / d / c * item + i / d % c * channel + i % d * plane, h, row, w, column);
            return all;
        }
        const size_t row = up(w, a0), luma = up(row * h, a1), half_row = up(w / 2, a0),
                     rows = layout == i422 ? h : h / 2;
        for (size_t i = 0; i < n; ++i) {
            const size_t chroma = std::max(up(row * rows, a1), layout == i420 ? 2 * up(half_row * rows, a1) : 0);
            const size_t start = i * up(one_by_one ? luma + chroma : c * luma, a2);
            add(start, h, row, w, 1);
            if (layout == nv21 || layout == nv12) add(start + luma, h / 2, row, w, 1);
            else if (c == 2)
                for (const size_t second : {size_t{0}, up(half_row * rows, a1)})
                    add(start + luma + second, rows, half_row, w / 2, 1);
        }
        return all;
    }

    // Ends with its last element, so that the sanitizer sees a step beyond.
    std::vector<uint8_t> buffer(const Shape& shape, const std::vector<float>& values) const {
        const std::vector<size_t> at = places(shape);
        const size_t size = element_size(type);
        std::vector<uint8_t> bytes((std::ranges::max(at) + 1) * size, pad);
        Constant elements(Role::as_given, values, {});
        elements.store_as(type);
        for (size_t i = 0; i < at.size(); ++i) std::memcpy(&bytes[at[i] * size], &elements.bytes[i * size], size);
        return bytes;
    }
};

inline std::ostream& operator<<(std::ostream& out, const Side& side) {
    return out << "type " << uint32_t(side.type) << ", layout " << uint32_t(side.layout)
               << ", rows of " << side.align[0];
}

inline std::vector<float> counting(size_t count, size_t from = 0) {
    std::vector<float> values(count);
    for (size_t i = 0; i < count; ++i) values[i] = float((from + i * 7) % 233);
    return values;
}

inline int forward(TarnNet* net, const Side& in, void* from, const Side& out, void* to) {
    Tarn_Net_SetInputDataType(net, 0, uint32_t(in.type));
    Tarn_Net_SetInputLayout(net, 0, uint32_t(in.layout));
    Tarn_Net_SetInputParams(net, 0, in.align.data());
    Tarn_Net_SetInputData(net, 0, from);
    Tarn_Net_SetOutputDataType(net, 0, uint32_t(out.type));
    Tarn_Net_SetOutputLayout(net, 0, uint32_t(out.layout));
    Tarn_Net_SetOutputParams(net, 0, out.align.data());
    Tarn_Net_SetOutputData(net, 0, to);
    return Tarn_Net_Forward(net, nullptr);
}

// What goes in comes out, and nothing else is written. Returns the input's buffer.
inline std::vector<uint8_t> expect_passage(TarnNet* net, const Shape& shape, const Side& in, const Side& out,
                                           size_t from = 0) {
    const std::vector<float> values = counting(in.places(shape).size(), from);
    std::vector<uint8_t> given = in.buffer(shape, values);
    const std::vector<uint8_t> wanted = out.buffer(shape, values);
    std::vector<uint8_t> result(wanted.size(), pad);
    EXPECT_EQ(forward(net, in, given.data(), out, result.data()), 0) << in << " to " << out;
    EXPECT_TRUE(result == wanted) << in << " to " << out;
    return given;
}
