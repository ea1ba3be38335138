#include "burst/extra/mask_distance.h"

#include <algorithm>

namespace {
constexpr int far = 255, most_steps = 253;

// Gives `level` to every pixel within so many steps of one that has it, and its opposite to the others. On the way
// the mask holds the distances.
int spread(Out8 mask, int steps, uint8_t level) {
    if (steps < 1 || steps > most_steps) return 0;
    const auto distance = [&](int y, int x) -> int {
        const bool inside = y >= 0 && y < mask.rows && x >= 0 && x < mask.cols;
        return inside ? mask(y, x) : level ? far : 0;
    };
    for (int y = 0; y < mask.rows; ++y)
        for (int x = 0; x < mask.cols; ++x) {
            const bool has_it = (mask(y, x) != 0) == (level != 0);
            mask(y, x) = uint8_t(has_it ? 0 : std::min({distance(y - 1, x) + 1, distance(y, x - 1) + 1, far}));
        }
    for (int y = mask.rows - 1; y >= 0; --y)
        for (int x = mask.cols - 1; x >= 0; --x)
            mask(y, x) = uint8_t(std::min({distance(y + 1, x) + 1, distance(y, x + 1) + 1, distance(y, x)}));

    int changed = 0;
    for (int y = 0; y < mask.rows; ++y)
        for (uint8_t& pixel : mask.row(y)) {
            changed += pixel > 0 && pixel <= steps;
            pixel = pixel <= steps ? level : uint8_t(~level);
        }
    return changed;
}
}

int QHDRP_MaskErode(Out8 mask, int steps) { return spread(mask, steps, 0); }
int QHDRP_MaskDilate(Out8 mask, int steps) { return spread(mask, steps, 255); }
