#include "dkr/middle_exposure.h"

#include <algorithm>
#include <utility>

#include "common/check.h"
#include "dkr/camera_mode.h"
#include "dkr/merge/merge.h"
#include "dkr/merge/run_brivex.h"
#include "mf/select_frames.h"

namespace {
using Frames = std::vector<_tag_RAWImage>;

// A bright frame that has drifted away from the others isn't one of them, and is left out.
Frames without_drifted(std::span<const _tag_RAWImage> middle) {
    const auto gap = std::ranges::adjacent_find(middle, next_level);
    return {middle.begin(), gap == middle.end() ? gap : gap + 1};
}

// Into the sharper one of the first two, which is frame 0 then. The digital gain is left for later.
int fuse(Frames& middle, TenebraInitParam& setup) {
    const int count = int(middle.size());
    select_frames(middle, std::min(count, 2), count, setup.faces);
    middle.resize(std::min(middle.size(), most_merged));
    const float isp_gain = std::exchange(middle[0].ispGain, 1);
    const int status = brivex_fuse_frames(middle, true, setup);
    middle[0].ispGain = isp_gain;
    return status;
}

// Brings a frame to the exposure of another one, in the samples of a third, which then counts as taken like it.
_tag_RAWImage expose_like(const _tag_RAWImage& from, const _tag_RAWImage& like, _tag_RAWImage to) {
    copy_brightened(from, to, like.shutter * like.sensorGain / (from.sensorGain * from.shutter));
    copy_exposure(like, to);
    return to;
}
}

int fuse_middle_exposure(const ExposureLevels& levels, TenebraInitParam& setup, std::optional<_tag_RAWImage>& joining) {
    Frames middle = without_drifted(levels.middle);
    if (middle.size() < 2) return ok;
    const int status = fuse(middle, setup);
    if (status == no_memory) return no_memory;
    tell("the middle exposure keeps its noise", status);

    // The result is in both of the first two frames, exposed like the sharper one.
    const _tag_RAWImage& fused = middle[0];
    if (status == ok) copy_exposure(fused, levels.middle.front());
    if (fused.shutter > 0.75f * levels.brightest.front().shutter ||
        fused.totalGain < camera_mode(GlobalCameraMode).bright_enough)
        joining = expose_like(fused, levels.brightest.back(), levels.middle.back());
    return ok;
}
