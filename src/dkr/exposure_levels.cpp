/*
 * Puts a burst in order from dark to bright, replaces its EVs by measured ones and cuts it into
 * levels. The order of calls matters: find_levels compares neighbors, so it needs frames that
 * ascend but for small variations. The sorting needs at least one frame.
 */
#include "dkr/exposure_levels.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "common/log.h"
#include "common/sort.h"
#include "common/view.h"

namespace {
using Frames = std::vector<_tag_RAWImage>;

void log_order(const char* title, const Frames& frames) {
    log_at(1, "%s", title);
    for (size_t i = 0; i < frames.size(); ++i)
        log_at(1, "input[%02d] EV:%9.6f Data:%p", int(i), double(frames[i].ev), static_cast<void*>(frames[i].data));
}
}

void sort_by_exposure(Frames& frames) {
    log_order("reverse and sort begin", frames);
    // A burst taken from bright to dark is turned around first, so that the distances and ties
    // below count from its dark end.
    if (frames.front().ev > frames.back().ev) std::ranges::reverse(frames);
    const auto darker = [&](int a, int b) { return frames[size_t(a)].ev < frames[size_t(b)].ev; };
    std::vector<int> order(frames.size());
    std::iota(order.begin(), order.end(), 0);
    const int darkest = *std::ranges::min_element(order, darker);
    // Stays at the darkest for a single frame. Otherwise it is the lowest EV among the others,
    // which may equal that of the darkest.
    int second = darkest;
    for (const int i : order)
        if (i != darkest && (second == darkest || darker(i, second))) second = i;

    // With EVs 0, 0, -4, -2, 0, 0 the second is index 3, and the order becomes 2, 3, 4, 1, 5, 0.
    // Indices 1 and 5 are equally far away and keep their order. The frames must not move
    // meanwhile, since the comparison looks them up by index.
    sort_keeping_order(order, [&](int a, int b) {
        if (frames[size_t(a)].ev != frames[size_t(b)].ev) return darker(a, b);
        return std::abs(a - second) < std::abs(b - second);
    });
    Frames sorted;
    for (const int i : order) sorted.push_back(frames[size_t(i)]);
    frames = sorted;
    log_order("reverse and sort end", frames);
}

void ev_from_exposure(Frames& frames) {
    log_at(1, "real ev");
    float most = 0;
    for (const _tag_RAWImage& frame : frames) most = std::max(most, exposure(frame));
    for (size_t i = 0; i < frames.size(); ++i) {
        // The brightest gets 0, and a frame with a quarter of its exposure gets -2.
        frames[i].ev = std::log2(exposure(frames[i]) / most);
        log_at(1, "input[%02d] EV:%9.6f", int(i), double(frames[i].ev));
    }
    // The caller's EVs are whole numbers here, and exposures within a step of one another aren't in order yet.
    const auto falls = [](const _tag_RAWImage& a, const _tag_RAWImage& b) { return a.ev - b.ev > same_exposure; };
    if (std::ranges::adjacent_find(frames, falls) != frames.end())
        sort_keeping_order(frames, [](const _tag_RAWImage& a, const _tag_RAWImage& b) { return a.ev < b.ev; });
}

std::optional<ExposureLevels> find_levels(Frames& frames) {
    int levels = 1;
    for (size_t i = 1; i < frames.size(); ++i) levels += next_level(frames[i - 1], frames[i]);
    // Nothing merges the darkest.
    if (levels == 3) frames.erase(frames.begin() + 1, std::ranges::adjacent_find(frames, next_level) + 1);
    const auto merged = std::ranges::count_if(frames, [&](const _tag_RAWImage& frame) {
        return std::abs(frame.ev - frames.back().ev) <= same_exposure;
    });
    log_at(1, "mf_denoise frames=%d,raw_hdr_fusion frames=%d", int(merged), levels);

    // Frames of one exposure that vary by about a step can look like levels, and would be used twice.
    const int darkest = levels - 2, middle = int(frames.size()) - darkest - int(merged);
    if (merged < 2 || levels < 2 || levels > 3 || middle < 1) return {};
    const std::span all = frames;
    return ExposureLevels{.darkest = all.first(size_t(darkest)),
                          .middle = all.subspan(size_t(darkest), size_t(middle)),
                          .brightest = all.last(size_t(merged))};
}

void copy_exposure(const _tag_RAWImage& from, _tag_RAWImage& to) {
    to.ev = from.ev;
    to.sensorGain = from.sensorGain;
    to.ispGain = from.ispGain;
    to.totalGain = from.totalGain;
    to.adrcGain = from.adrcGain;
    to.shutter = from.shutter;
}
