/*
 * Joins a picture with its guides for the network, and turns the scores that come back into
 * guide_a for the next run. Scores lie plane by plane, all of channel 0 before channel 1, while
 * the joined picture goes pixel by pixel. update_guide picks the way by the model's rule.
 */
#include "ai/portrait/guides.h"

#include <algorithm>

#include "ai/portrait/probability.h"
#include "common/fixed_point.h"

namespace {
void mark_where_second_wins(const float* scores, size_t pixels, uint8_t mark, uint8_t* guide) {
    // A tie goes to the second channel.
    for (size_t i = 0; i < pixels; ++i) guide[i] = scores[i] - scores[pixels + i] <= 0 ? mark : 0;
}

// Where all pixels are alike, all become 0.
void stretch_probability(float* scores, size_t pixels, size_t channel, uint8_t* guide) {
    const float *const own = scores + channel * pixels, *const other = scores + (1 - channel) * pixels;
    // Overwrites channel 0, which is also an input; that works since each value is read before its
    // place is written.
    std::transform(own, own + pixels, other, scores, probability_against);
    const ValueRange range({scores, pixels});
    // With probabilities from 0.2 to 0.7 the gain is 510, and 0.4 becomes 102.
    const float gain = range.width > 0 ? 255 / range.width : 0;
    for (size_t i = 0; i < pixels; ++i) guide[i] = to_int<uint8_t>((scores[i] - range.low) * gain);
}
}

Buffer<uint8_t> with_guides(MemMgrHandle mem, const uint8_t* picture, std::initializer_list<const uint8_t*> guides,
                            size_t pixels) {
    Buffer<uint8_t> joined(mem, pixels * (bgr_bytes + guides.size()));
    uint8_t* out = joined.data();
    // With two guides, pixel 10 begins at byte 50.
    for (size_t i = 0; i < pixels; ++i) {
        out = std::copy_n(picture + bgr_bytes * i, bgr_bytes, out);
        for (const uint8_t* guide : guides) *out++ = guide[i];
    }
    return joined;
}

void update_guide(QSegHandle& handle, float* scores, size_t pixels) {
    uint8_t* const guide = handle.guide_a.data();
    switch (handle.traits().guide_rule(handle.model_kind)) {
    case GuideRule::none: return;
    case GuideRule::full_where_second_wins: return mark_where_second_wins(scores, pixels, 255, guide);
    case GuideRule::half_where_second_wins: return mark_where_second_wins(scores, pixels, 127, guide);
    case GuideRule::stretched_channel_0: return stretch_probability(scores, pixels, 0, guide);
    case GuideRule::stretched_channel_1: return stretch_probability(scores, pixels, 1, guide);
    case GuideRule::sigmoid: return write_sigmoid(scores, pixels, handle.nets[0]->outputs[0].activated, guide);
    }
}
