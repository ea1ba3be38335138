/*
 * Sizes the scratch memory of a Winograd convolution and transforms windows of weights. A plane's
 * window is transformed down its columns and then along its rows; a volume's goes through that
 * slice by slice, and then along the depth at each of the 16 positions. All of this is done in
 * double, so rounding to the type of the products is left to the caller.
 */
#include "ops/convolution/winograd.h"

#include "ops/convolution/tiles.h"

namespace ops {
template <class T> size_t winograd_bytes(const Convolution<T>& c) {
    const int positions = c.slices.taps > 1 ? volume_positions : winograd_positions;
    const auto batch = [&](int channels) {
        return Areas::bytes<std::byte>(times(position_pitch(channels), positions * batch_bytes));
    };
    // One term for each area that the constructor of Winograd takes: staging, channel offsets,
    // transformed samples and products.
    return Staging<T, WinogradNumber<T>>::bytes(tile_windows(c)) + Areas::bytes<int32_t>(c.in_channels) +
           batch(c.in_channels) + batch(c.out_channels);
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

std::array<double, volume_positions> winograd_weights(std::span<const double, 27> window) {
    const auto front = winograd_weights(window.first<9>()), middle = winograd_weights(window.subspan<9, 9>()),
               back = winograd_weights(window.last<9>());
    std::array<double, volume_positions> all;
    for (size_t p = 0; p < winograd_positions; ++p) {
        const std::array<double, winograd_window> line = winograd_weights(front[p], middle[p], back[p]);
        // Positions are numbered z * 16 + y * 4 + x: p = 5 at z = 2 lands at 37.
        for (size_t z = 0; z < winograd_window; ++z) all[z * winograd_positions + p] = line[z];
    }
    return all;
}
}
