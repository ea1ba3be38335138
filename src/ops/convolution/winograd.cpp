#include "ops/convolution/winograd.h"

#include "ops/convolution/tiles.h"

namespace ops {
template <class T> size_t winograd_bytes(const Convolution<T>& c) {
    using Sample = std::conditional_t<is_byte<T>, int16_t, T>;
    const auto batch = [](int channels) {
        return Areas::bytes<std::byte>(times(position_pitch(channels), winograd_positions * batch_bytes));
    };
    return Staging<T, Sample>::bytes(tile_windows(c)) + Areas::bytes<int32_t>(c.in_channels) + batch(c.in_channels) +
           batch(c.out_channels);
}
template size_t winograd_bytes(const Convolution<float>&);
template size_t winograd_bytes(const Convolution<Half>&);
template size_t winograd_bytes(const Convolution<uint8_t>&);

std::array<double, winograd_positions> winograd_weights(std::span<const double, 9> window) {
    std::array<double, winograd_window> columns[3];
    for (size_t x = 0; x < 3; ++x) columns[x] = winograd_weights(window[x], window[3 + x], window[6 + x]);
    std::array<double, winograd_positions> all;
    for (size_t y = 0; y < winograd_window; ++y)
        std::ranges::copy(winograd_weights(columns[0][y], columns[1][y], columns[2][y]), &all[y * winograd_window]);
    return all;
}
}
