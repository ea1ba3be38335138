// The transforms of winograd() on vectors V, with a tile in each lane. Position p of a volume's tile is
// 16 · slice + 4 · row + column.
#pragma once
#include "ops/convolution/tile.h"
#include "ops/convolution/winograd.h"

namespace ops {
template <class N> using Line = std::array<N, winograd_window>;

// Four samples along one axis, transformed.
template <class N> [[gnu::always_inline]] inline Line<N> winograd_samples(N a, N b, N c, N d) {
    return {a - c, b + c, c - b, b - d};
}

template <class V> using VolumeTile = std::array<V, volume_positions>;

// From the staged copy, where each position lies so many bytes from the first tile's place.
template <class V, class Sample>
[[gnu::always_inline]] inline void tarn_conv3d_wino_tile_load(const Sample* place, const int32_t* taps,
                                                              VolumeTile<V>& tile) {
    _Pragma("GCC unroll 64") for (size_t p = 0; p < volume_positions; ++p) {
        V samples;
        std::memcpy(&samples, at_tap(place, taps[p]), sizeof samples);
        tile[p] = samples;
    }
}
template <class V>
[[gnu::always_inline]] inline void tarn_conv3d_wino_tile_load_int8(const int16_t* place, const int32_t* taps,
                                                                   VolumeTile<V>& tile, int16_t zero_point) {
    tarn_conv3d_wino_tile_load(place, taps, tile);
    _Pragma("GCC unroll 64") for (size_t p = 0; p < volume_positions; ++p) tile[p] -= zero_point;
}

// Calls put(position, transformed samples).
template <class V, class Put> [[gnu::always_inline]] inline void transform_volume(VolumeTile<V>& tile, Put&& put) {
    constexpr size_t side = winograd_window, plane = winograd_positions;
    const auto line = [&](size_t first, size_t step) __attribute__((always_inline)) {
        return winograd_samples(tile[first], tile[first + step], tile[first + 2 * step], tile[first + 3 * step]);
    };
    UNROLLED for (size_t z = 0; z < side; ++z) {
        Line<V> rows[side];
        UNROLLED for (size_t y = 0; y < side; ++y) rows[y] = line(z * plane + y * side, 1);
        UNROLLED for (size_t x = 0; x < side; ++x) {
            const Line<V> column = winograd_samples(rows[0][x], rows[1][x], rows[2][x], rows[3][x]);
            UNROLLED for (size_t y = 0; y < side; ++y) tile[z * plane + y * side + x] = column[y];
        }
    }
    UNROLLED for (size_t p = 0; p < plane; ++p) {
        const Line<V> deep = line(p, plane);
        UNROLLED for (size_t z = 0; z < side; ++z) put(int(z * plane + p), deep[z]);
    }
}

// Transforms sums back, from position `first` on: along the axis whose positions lie `step` apart, and all within it.
template <int step, class Sum> [[gnu::always_inline]] inline auto winograd_outputs(const Sum& sum, int first) {
    if constexpr (step == 0) {
        return std::array{sum(first)};
    } else {
        constexpr int inner = step / winograd_window;
        const auto a = winograd_outputs<inner>(sum, first), b = winograd_outputs<inner>(sum, first + step),
                   c = winograd_outputs<inner>(sum, first + 2 * step),
                   d = winograd_outputs<inner>(sum, first + 3 * step);
        constexpr size_t count = std::tuple_size_v<decltype(a)>;
        std::array<decltype(sum(first)), 2 * count> outputs;
        UNROLLED for (size_t i = 0; i < count; ++i)
            outputs[i] = a[i] + b[i] + c[i], outputs[count + i] = b[i] - c[i] - d[i];
        return outputs;
    }
}

// From sum(position) to outputs at 4 · slice + 2 · row + column. Sums of bytes are unsigned, so that they wrap.
template <class Sum> [[gnu::always_inline]] inline auto tarn_conv3d_wino_output_transform(const Sum& sum) {
    return winograd_outputs<winograd_positions>(sum, 0);
}
template <class Sum> [[gnu::always_inline]] inline auto tarn_conv3d_wino_output_transform_int8(const Sum& sum) {
    return tarn_conv3d_wino_output_transform(sum);
}
}
