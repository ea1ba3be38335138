/*
 * Scores each frame's gray image by the sum of its strongest brightness steps and keeps the index
 * of the best. The frames are drawn one after another into the same buffer. Since a score is a sum
 * and not a mean, only images of equal size can be compared.
 */
#include "burst/sharpest.h"

#include <cstdlib>

#include "burst/frames.h"
#include "burst/plane_buffer.h"
#include "burst/working_image.h"
#include "common/fixed_point.h"
#include "common/strongest_steps.h"

int64_t QHDRP_SharpnessScore(In8 gray) {
    constexpr float strongest_share = 0.05f;
    // Ends early enough for x + 1 and y + 1 to exist: of 12 columns, x runs from 2 to 9.
    const cv::Rect middle(cv::Point(gray.cols / 6, gray.rows / 6), cv::Point(5 * gray.cols / 6, 5 * gray.rows / 6));
    StepHistogram histogram = {};
    for (int y = middle.y; y < middle.br().y; ++y)
        for (int x = middle.x; x < middle.br().x; ++x)
            ++histogram[size_t(std::abs(gray(y, x + 1) - gray(y, x)) + std::abs(gray(y + 1, x) - gray(y, x)))];
    // In an image of 600 x 600 the middle has 160,000 pixels, of which the strongest 8,000 count.
    return sum_of_strongest(histogram, to_int(float(middle.area()) * strongest_share));
}

int QHDRP_ChooseSharpest(MemMgrHandle memory, std::span<const KVIMOFFSCREEN> frames, const QHDRP_Params& params) {
    constexpr int factor = 2;
    const cv::Size size = working_size(frame_size(frames[0]), factor);
    if (size.empty()) return 0;
    const PlaneBuffer<uint8_t> gray(memory, size);
    int sharpest = 0;
    int64_t best = 0;
    for (size_t i = 0; i < frames.size(); ++i) {
        QHDRP_ConvertDownscale(frames[i], {gray}, nullptr, factor, &params);
        if (const int64_t score = QHDRP_SharpnessScore(gray); score > best) {
            best = score;
            sharpest = int(i);
        }
    }
    return sharpest;
}
