#include "dkr/preprocess.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "common/bayer.h"
#include "common/bit_depth.h"
#include "common/fixed_point.h"
#include "common/log.h"
#include "common/parallel.h"
#include "common/settings.h"
#include "common/sort.h"
#include "common/view.h"
#include "dkr/camera_mode.h"
#include "dkr/merge/merge.h"
#include "dkr/merge/run_brivex.h"
#include "mf/select_frames.h"

namespace {
using Frames = std::vector<_tag_RAWImage>;

constexpr float same_exposure = 0.25f;   // EV

bool next_level(const _tag_RAWImage& frame, const _tag_RAWImage& next) { return next.ev - frame.ev > same_exposure; }

void log_order(const char* title, const Frames& frames) {
    log_at(1, "%s", title);
    for (size_t i = 0; i < frames.size(); ++i)
        log_at(1, "input[%02d] EV:%9.6f Data:%p", int(i), double(frames[i].ev), static_cast<void*>(frames[i].data));
}

// By the caller's EV. Frames of one EV begin with those that were taken next to the second-darkest one.
void sort_by_exposure(Frames& frames) {
    if (frames.front().ev > frames.back().ev) std::ranges::reverse(frames);
    const auto darker = [&](int a, int b) { return frames[size_t(a)].ev < frames[size_t(b)].ev; };
    std::vector<int> order(frames.size());
    std::iota(order.begin(), order.end(), 0);
    const int darkest = *std::ranges::min_element(order, darker);
    int second = darkest;
    for (const int i : order)
        if (i != darkest && (second == darkest || darker(i, second))) second = i;

    sort_keeping_order(order, [&](int a, int b) {
        if (frames[size_t(a)].ev != frames[size_t(b)].ev) return darker(a, b);
        return std::abs(a - second) < std::abs(b - second);
    });
    Frames sorted;
    for (const int i : order) sorted.push_back(frames[size_t(i)]);
    frames = sorted;
}

void ev_from_exposure(Frames& frames) {
    float most = 0;
    for (const _tag_RAWImage& frame : frames) most = std::max(most, exposure(frame));
    for (size_t i = 0; i < frames.size(); ++i) {
        frames[i].ev = std::log2(exposure(frames[i]) / most);
        log_at(1, "input[%02d] EV:%9.6f", int(i), double(frames[i].ev));
    }
    // The caller's EVs are whole numbers here, and exposures within a step of one another aren't in order yet.
    const auto falls = [](const _tag_RAWImage& a, const _tag_RAWImage& b) { return a.ev - b.ev > same_exposure; };
    if (std::ranges::adjacent_find(frames, falls) != frames.end())
        sort_keeping_order(frames, [](const _tag_RAWImage& a, const _tag_RAWImage& b) { return a.ev < b.ev; });
}

int count_levels(const Frames& frames) {
    int levels = 1;
    for (size_t i = 1; i < frames.size(); ++i) levels += next_level(frames[i - 1], frames[i]);
    return levels;
}

// Of three levels, frame 1 is to be the middle one, and nothing merges the darkest.
void keep_one_darkest(Frames& frames) {
    frames.erase(frames.begin() + 1, std::ranges::adjacent_find(frames, next_level) + 1);
}

void drop_faces_outside(faceInfo& faces, cv::Size frame) {
    for (int i = 0; i < faces.count; ++i) {
        const __tag_rect& face = faces.rects[i];
        if (face.left < 0 || face.top < 0 || face.right > frame.width || face.bottom > frame.height) {
            faces.count = 0;
            return;
        }
    }
}

std::span<float> grid(_tag_NOR_LenshadingTable& lsc, Channel c) {
    return {lsc.flscTable[c], size_t(lsc.i32LSCWidth * lsc.i32LSCHeight)};
}

// The merge knows one black level, that of its first frame's red. With a digital gain any other one would tint the
// shadows: all colours and frames get the same. White stays where it is.
void even_out_black_levels(Frames& frames) {
    const int black = frames[0].blackLevel[0], white = (1 << frames[0].bitDepth) - 1;
    for (_tag_RAWImage& frame : frames) {
        if (std::ranges::count(frame.blackLevel, black) == 4) continue;
        int from[4], stretch_q15[4];   // of each site
        for (int site = 0; site < 4; ++site) {
            from[site] = frame.blackLevel[channel_at(frame.bayer, site)];
            stretch_q15[site] = ((white - black) << 15) / std::max(white - from[site], 1);
        }
        const Out16 raw = samples(frame);
        parallel_rows(raw.rows, [&](int y) {
            for (int x = 0; x < raw.cols; ++x) {
                const int site = 2 * (y & 1) + (x & 1);
                const int light = mul_q<15>(raw(y, x) - from[site], stretch_q15[site]);
                raw(y, x) = uint16_t(std::clamp(black + light, 0, white));
            }
        });
        std::ranges::fill(frame.blackLevel, black);
    }
}

// The merges know one digital gain, too. Frames of one exposure get the lowest of theirs, but no less than 1, which would
// clip the others: their samples get the rest.
void even_out_isp_gains(Frames& frames) {
    for (auto from = frames.begin(), to = from; from != frames.end(); from = to) {
        to = std::adjacent_find(from, frames.end(), next_level);
        if (to != frames.end()) ++to;
        const auto [darker, brighter] = std::ranges::minmax_element(from, to, {}, &_tag_RAWImage::ispGain);
        if (darker->ispGain == brighter->ispGain) continue;
        const float least = std::max(darker->ispGain, 1.0f);
        for (_tag_RAWImage& frame : std::span(from, to)) {
            if (frame.ispGain == least) continue;
            const float rest = frame.ispGain / least;
            copy_brightened(frame, frame, rest);
            frame.sensorGain *= rest;
            frame.ispGain = least;
        }
    }
}

void shift_black_levels(Frames& frames, const BlackShift& shift, float isp_gain) {
    if (isp_gain < shift.from) return;
    const bool full = isp_gain >= shift.to;
    const int by = full ? shift.most : to_int(shift.offset + shift.slope * isp_gain);
    for (size_t i = 0; i < frames.size(); ++i) {
        if (i == 1 && !shift.second_frame) continue;
        for (int level = shift.first_level; level < 4; ++level)
            frames[i].blackLevel[level] += i == 1 && level == 3 && !full ? std::max(4 * by, -8) : by;
    }
}

// A bright frame that has drifted away from the others isn't one of them, and is left out.
Frames middle_exposure(const Frames& working, int levels, int merged) {
    Frames middle(working.begin() + levels - 2, working.end() - merged);
    if (const auto gap = std::ranges::adjacent_find(middle, next_level); gap != middle.end())
        middle.erase(gap + 1, middle.end());
    return middle;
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

// Tells the caller, through his own data, which frame is the reference; he may cancel here.
int report_reference(TenebraInitParam& setup, const Cancel& cancel) {
    if (!cancel.callback) return ok;
    if (!cancel.user_data) log_at(1, "user_data is nullptr");
    else if (void*& third = static_cast<void**>(cancel.user_data)[2]) {
        third = &setup.ref_idx;
        log_at(1, "user_data->ref_idx=%d", setup.ref_idx);
    }
    return cancel() == cancelled ? cancelled : ok;
}
}

int preprocess(const TenebraState& state, BurstFrames& burst, TenebraInitParam& setup, effect_param* effect,
               const Cancel& cancel) {
    PerfTimer timer("preprocess");
    Frames& working = burst.working;
    const int width = working[0].width, height = working[0].height;
    const CameraMode& mode = camera_mode(GlobalCameraMode);
    setup.croprect = {0, 0, width, height};

    log_order("reverse and sort begin", working);
    sort_by_exposure(working);
    log_order("reverse and sort end", working);
    perf_timer_step(&timer, "reverse and sort");
    log_at(1, "real ev");
    ev_from_exposure(working);
    perf_timer_step(&timer, "calculateEV");

    const int levels = count_levels(working);
    if (levels == 3) keep_one_darkest(working);
    const int n = int(working.size());
    const _tag_RAWImage& last = working.back();
    const int merged = int(std::ranges::count_if(working, [&](const _tag_RAWImage& frame) {
        return std::abs(frame.ev - last.ev) <= same_exposure;
    }));
    log_at(1, "mf_denoise frames=%d,raw_hdr_fusion frames=%d", merged, levels);
    // Frames of one exposure that vary by about a step can look like levels, and would be used twice.
    if (merged < 2 || levels < 2 || levels > 3 || levels - 1 + merged > n)
        return keep_reason(bad_argument, "incorrect input array setting!");
    if (levels == 2 && setup.camerastate != state_linear)
        return keep_reason(bad_argument, "input array must have three different ev!");

    // Without lens shading the samples have their digital gain already, and no black level.
    _tag_NOR_LenshadingTable& lsc = setup.lsc;
    const int black = working[0].blackLevel[0];
    if (lsc.bEnableLSC ? black <= 0 || !(lsc.flscTable[0][0] > 0) : black != 0)
        return keep_reason(bad_argument, "lens shading and black level don't go together!");
    if (!lsc.bEnableLSC)
        for (_tag_RAWImage& frame : working) {
            frame.sensorGain = frame.totalGain;
            frame.ispGain = 1;
        }
    drop_faces_outside(setup.faces, {width, height});

    ColourRatio ratio;
    if (lsc.bEnableLSC)
        ratio.most = std::max(std::ranges::max(grid(lsc, channel_r)), std::ranges::max(grid(lsc, channel_b)));
    config_sn_param(state, setup, effect, &ratio, last.totalGain);
    perf_timer_step(&timer, "config_sn_param");
    batchConvertRawBits(working, working_bits);
    perf_timer_step(&timer, "batchConvertRawBits");
    if (lsc.bEnableLSC)
        for (const Channel c : {channel_r, channel_gr, channel_gb, channel_b})
            for (float& gain : grid(lsc, c)) gain *= ratio.lsc_color_ratio[c];
    even_out_black_levels(working);
    even_out_isp_gains(working);
    shift_black_levels(working, mode.black_shift, GlobalIspGain);
    perf_timer_step(&timer, "AdjustBlackLevel");

    // Several frames of the middle exposure become one. When that is bright enough, it joins the brightest ones.
    std::optional<_tag_RAWImage> joining;
    if (Frames middle = middle_exposure(working, levels, merged); middle.size() >= 2) {
        // Without memory all frames but the first are lost. A refusal leaves them alone, and the burst goes on.
        const int status = fuse(middle, setup);
        if (status == no_memory) return no_memory;
        tell("the middle exposure keeps its noise", status);
        // The result is in both of the first two frames, exposed like the sharper one.
        const _tag_RAWImage& fused = middle[0];
        if (status == ok) copy_exposure(fused, working[size_t(levels - 2)]);
        if (fused.shutter > 0.75f * working[size_t(n - merged)].shutter || fused.totalGain < mode.bright_enough)
            joining = expose_like(fused, last, working[size_t(n - merged - 1)]);
    }

    Frames& MFArray = burst.MFArray;
    MFArray.assign(working.end() - merged, working.end());
    const int range = std::min(merged, mode.reference_range), keep = mode.keeps_blurred ? merged : merged - 2;
    log_at(2, "frame selec_range=%d", range);
    log_at(2, "kick off min blur frame num=%d", keep);
    const bool selects = !mode.selects_by_faces || setup.faces.count < 2;
    const int reference = selects ? select_frames(MFArray, range, keep, setup.faces) : 0;
    // Last, since it is the noisiest: never the reference, and the first to go when there are too many.
    if (joining) MFArray.push_back(*joining);
    MFArray.resize(std::min(MFArray.size(), most_merged));
    perf_timer_step(&timer, "select_frames");
    log_at(2, "valid_mf_frames=%d", int(MFArray.size()));

    setup.ref_idx = reference + 2;
    log_at(2, "pRnharam->ref_idx=%d", setup.ref_idx);
    for (size_t i = 0; i < burst.input.size(); ++i)
        if (burst.input[i].data == MFArray[0].data) setup.ref_idx = int32_t(i);
    log_at(2, "pRnharam->ref_idx=%d", setup.ref_idx);
    if (const int status = report_reference(setup, cancel)) return status;

    // Copies: the merge writes to the one frame, the AI denoise to the other.
    Frames& HDRArray = burst.HDRArray;
    HDRArray.assign(working.begin(), working.begin() + levels - 1);
    HDRArray.push_back(MFArray[0]);
    for (int i = 0; i < (setup.ai_workmode == 1 ? 2 : 1); ++i) {
        _tag_RAWImage &frame = HDRArray[size_t(levels - 1 - i)], original = frame;
        cv::Mat& copy = burst.copies[i];
        copy.create(height, width, CV_16UC1);
        frame.data = copy.ptr<uint16_t>();
        frame.pitch = int32_t(copy.step[0]);
        copy_samples(original, frame);
    }
    return ok;
}

void copy_exposure(const _tag_RAWImage& from, _tag_RAWImage& to) {
    to.ev = from.ev;
    to.sensorGain = from.sensorGain;
    to.ispGain = from.ispGain;
    to.totalGain = from.totalGain;
    to.adrcGain = from.adrcGain;
    to.shutter = from.shutter;
}

void batchConvertRawBits(Frames& frames, int depth) {
    if (const int black = camera_mode(GlobalCameraMode).black_level)
        for (_tag_RAWImage& frame : frames) std::ranges::fill(frame.blackLevel, black);
    const bool convert_black = frames[0].blackLevel[0] <= 960;   // else it is one of 14 bits already
    for (_tag_RAWImage& frame : frames) {
        unsigned char* const bytes = reinterpret_cast<unsigned char*>(frame.data);
        CovertRawToCertainBit(bytes, bytes, frame.width, frame.height, frame.pitch, frame.bitDepth, depth);
        const int shift = depth - frame.bitDepth;
        if (convert_black)
            for (int32_t& black : frame.blackLevel) black = shift >= 0 ? black << shift : black >> -shift;
        frame.bitDepth = depth;
    }
}
