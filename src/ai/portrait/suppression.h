// Lowers the scores of instances that cover what a better one of their label covers already.
//
//     QSEG_MaskSoftNms(scores, labels, masks, 0.5f);         // a twin keeps e^-2 of its score
#pragma once
#include <cstdint>
#include <span>
#include <vector>

// A bit for each pixel: whether it is above the threshold.
class HardMask {
public:
    HardMask(std::span<const float> values, float threshold);

    // Intersection over union; 0 when both are empty.
    float overlap(const HardMask& other) const;

private:
    std::vector<uint64_t> words_;
    int32_t area_ = 0;
};

// The best one left lowers the others, in turn.
void QSEG_MaskSoftNms(std::span<float> scores, std::span<const int32_t> labels, std::span<const HardMask> masks,
                      float sigma);

// All at once, for instances that come best first: one that is covered itself lowers the others less.
enum class Decay { gaussian, linear };
void QSEG_MatrixNms(std::span<float> scores, std::span<const int32_t> labels, std::span<const HardMask> masks,
                    Decay decay, float sigma);

// Of a matrix that lies row by row.
void QSEG_TransposeInPlace(std::span<float> matrix, size_t rows);
