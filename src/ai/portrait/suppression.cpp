/*
 * Compares instances by the bits of their masks and multiplies their scores by factors that depend
 * on the overlap. QSEG_MaskSoftNms works in rounds, each choosing by the scores that the last one
 * left. QSEG_MatrixNms gathers all overlaps first and then gives each instance a single factor.
 * Scores, labels and masks go by the same index.
 */
#include "ai/portrait/suppression.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <numeric>

namespace {
constexpr size_t word_bits = 64;
}

HardMask::HardMask(std::span<const float> values, float threshold)
    : words_((values.size() + word_bits - 1) / word_bits) {
    // Bits behind the last value stay 0, so they add nothing to the counts.
    for (size_t i = 0; i < values.size(); ++i)
        words_[i / word_bits] |= uint64_t{values[i] > threshold} << i % word_bits;
    for (const uint64_t word : words_) area_ += std::popcount(word);
}

// Both masks must have the same number of values, as the loop goes by this one's words. Areas of 6
// and 4 that share 2 pixels give 2 / (6 - 2 + 4) = 0.25.
float HardMask::overlap(const HardMask& other) const {
    int32_t both = 0;
    for (size_t i = 0; i < words_.size(); ++i) both += std::popcount(words_[i] & other.words_[i]);
    return both ? float(both) / float(area_ - both + other.area_) : 0;
}

void QSEG_MaskSoftNms(std::span<float> scores, std::span<const int32_t> labels, std::span<const HardMask> masks,
                      float sigma) {
    std::vector<size_t> left(scores.size());
    std::iota(left.begin(), left.end(), size_t{0});
    while (left.size() > 1) {
        const auto place = std::ranges::max_element(left, {}, [&](size_t i) { return scores[i]; });
        // Copied out first, because the erase makes place invalid.
        const size_t best = *place;
        left.erase(place);
        for (const size_t i : left) {
            if (labels[i] != labels[best]) continue;
            const float overlap = masks[best].overlap(masks[i]);
            scores[i] *= std::exp(-(overlap * overlap) / sigma);
        }
    }
}

void QSEG_MatrixNms(std::span<float> scores, std::span<const int32_t> labels, std::span<const HardMask> masks,
                    Decay decay, float sigma) {
    const size_t count = scores.size();
    std::vector<float> overlaps(count * count);
    for (size_t better = 0; better < count; ++better)
        for (size_t i = better + 1; i < count; ++i)
            if (labels[i] == labels[better]) overlaps[better * count + i] = masks[better].overlap(masks[i]);
    // Now row i holds how far each better instance overlaps i, in one stretch that covering can
    // hand out.
    QSEG_TransposeInPlace(overlaps, count);
    const auto covering = [&](size_t i) { return std::span(overlaps).subspan(i * count, count); };

    std::vector<float> covered(count);
    for (size_t i = 0; i < count; ++i) covered[i] = std::ranges::max(covering(i));
    // Nothing covers instance 0, so its excuse is 0 and its factor at most 1: with a positive
    // sigma no score rises. Linear, an overlap of 0.8 with an excuse of 0.5 gives 0.2 / 0.5 = 0.4.
    // An excuse of 1 is passed over there, as it would divide by 0.
    for (size_t i = 0; i < count; ++i) {
        float least = std::numeric_limits<float>::infinity();
        for (size_t other = 0; other < count; ++other) {
            const float overlap = covering(i)[other], excuse = covered[other];
            const double excess = double(overlap) * overlap - double(excuse) * excuse;
            if (decay == Decay::gaussian) least = std::min(least, float(std::exp(-excess / sigma)));
            else if (excuse < 1) least = std::min(least, (1 - overlap) / (1 - excuse));
        }
        scores[i] *= least;
    }
}

// Follows each cycle of moves until it closes: the value at p belongs at p * rows % last, while
// the first and the last value stay. A 2 x 3 matrix has one cycle: 1, 2, 4, 3 and back to 1.
void QSEG_TransposeInPlace(std::span<float> matrix, size_t rows) {
    if (matrix.size() < 3) return;
    const size_t last = matrix.size() - 1;
    std::vector<bool> moved(last);
    for (size_t start = 1; start < last; ++start) {
        float carried = matrix[start];
        for (size_t place = start; !moved[start]; moved[place] = true) {
            place = place * rows % last;
            std::swap(carried, matrix[place]);
        }
    }
}
