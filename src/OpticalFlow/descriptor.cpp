#include "OpticalFlow/descriptor.h"

#include <algorithm>

#include "common/descriptor_pairs.h"

Descriptor calcBinaryDescriptor(In8 image, cv::Point at) {
    constexpr int box = 3, reach = 15 + box, side = 2 * reach + 1;   // px: a box of 7 x 7 stands around each place
    int column[side];
    for (int x = 0; x < side; ++x) column[x] = std::clamp(at.x + x - reach, 0, image.cols - 1);
    int32_t sums[side + 1][side + 1] = {};                           // of all that lies above and to the left
    for (int y = 0; y < side; ++y) {
        const uint8_t* const row = &image(std::clamp(at.y + y - reach, 0, image.rows - 1), 0);
        int32_t sum = 0;
        for (int x = 0; x < side; ++x) sums[y + 1][x + 1] = sums[y][x + 1] + (sum += row[column[x]]);
    }
    const auto box_at = [&](int x, int y) {
        const int left = x + reach - box, top = y + reach - box;
        const int right = x + reach + box + 1, bottom = y + reach + box + 1;
        return sums[bottom][right] - sums[bottom][left] - sums[top][right] + sums[top][left];
    };
    Descriptor descriptor;
    for (size_t first = 0; first < descriptor.size(); first += 64) {
        uint64_t bits = 0;   // the bitset would branch on each of them, and nobody can foretell the way
        for (size_t i = 0; i < 64; ++i) {
            const DescriptorPair& pair = descriptor_pairs[first + i];
            bits |= uint64_t{box_at(pair.a, pair.b) > box_at(pair.c, pair.d)} << i;
        }
        descriptor |= Descriptor(bits) << first;
    }
    return descriptor;
}
