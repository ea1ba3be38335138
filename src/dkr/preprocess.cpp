/*
 * Turns a burst as the caller gave it into the two lists that the later stages read. The working
 * frames are sorted by exposure and split into levels, the set-up is checked against them, and
 * then samples, shading table and black levels are brought to a common form. Only after that is
 * the middle exposure fused, the reference chosen and reported to the caller, and HDRArray put
 * together. A refused argument, a failed fusion or a cancel ends it early, with the set-up already
 * partly changed.
 */
#include "dkr/preprocess.h"

#include <algorithm>

#include "common/bayer.h"
#include "common/log.h"
#include "common/settings.h"
#include "common/view.h"
#include "dkr/black_levels.h"
#include "dkr/camera_mode.h"
#include "dkr/middle_exposure.h"
#include "mf/select_frames.h"

namespace {
using Frames = std::vector<_tag_RAWImage>;

// One rectangle that sticks out discards all faces, not just itself. The right and bottom edges
// are exclusive: in a frame 4000 wide, right = 4000 is kept and 4001 empties the list.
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

// Brings the sharpest frame of the merge to its front, and replaces blurred ones. Returns the index that it had.
int select_reference(Frames& MFArray, const faceInfo& faces) {
    // With 6 frames, a reference_range of 3 and keeps_blurred off, range is 3 and keep is 4. Where
    // the mode selects by faces and there are two or more, the order stays as it is and frame 0 is
    // the reference.
    const CameraMode& mode = camera_mode(GlobalCameraMode);
    const int count = int(MFArray.size());
    const int range = std::min(count, mode.reference_range), keep = mode.keeps_blurred ? count : count - 2;
    log_at(2, "frame selec_range=%d", range);
    log_at(2, "kick off min blur frame num=%d", keep);
    return mode.selects_by_faces && faces.count >= 2 ? 0 : select_frames(MFArray, range, keep, faces);
}

// Tells the caller, through his own data, which of his frames is the reference; he may cancel here.
int report_reference(TenebraInitParam& setup, const Cancel& cancel) {
    // The user data is read as an array of pointers. A third entry that isn't null is redirected
    // to setup.ref_idx, so the set-up has to live as long as the caller reads through it. An
    // answer other than cancelled lets the run go on.
    if (!cancel.callback) return ok;
    if (!cancel.user_data) log_at(1, "user_data is nullptr");
    else if (void*& third = static_cast<void**>(cancel.user_data)[2]) {
        third = &setup.ref_idx;
        log_at(1, "user_data->ref_idx=%d", setup.ref_idx);
    }
    return cancel() == cancelled ? cancelled : ok;
}

// The frame then points into the copy, which has to outlive it; the old record is kept to read the
// samples from.
void give_own_samples(_tag_RAWImage& frame, cv::Mat& copy) {
    const _tag_RAWImage original = frame;
    copy.create(frame.height, frame.width, CV_16UC1);
    frame.data = copy.ptr<uint16_t>();
    frame.pitch = int32_t(copy.step[0]);
    copy_samples(original, frame);
}
}

int preprocess(const TenebraState& state, BurstFrames& burst, TenebraInitParam& setup, effect_param* effect,
               const Cancel& cancel) {
    PerfTimer timer("preprocess");
    Frames& working = burst.working;
    const cv::Size size(working[0].width, working[0].height);
    setup.croprect = {0, 0, size.width, size.height};

    sort_by_exposure(working);
    perf_timer_step(&timer, "reverse and sort");
    ev_from_exposure(working);
    perf_timer_step(&timer, "calculateEV");
    const std::optional<ExposureLevels> levels = find_levels(working);
    if (!levels)
        return keep_reason(bad_argument, "incorrect input array setting! A burst needs two frames at the brightest "
                                         "exposure, and three exposures more than 0.25 EV apart");
    if (levels->darkest.empty() && setup.camerastate != state_linear)
        return keep_reason(bad_argument, "input array must have three different ev! They come from shutter and gains");

    // Without lens shading the samples have their digital gain already, and no black level.
    _tag_NOR_LenshadingTable& lsc = setup.lsc;
    // Only the first frame's first black level is tested. Written as !(x > 0), the test refuses a
    // NaN in the table as well.
    const int black = working[0].blackLevel[0];
    if (lsc.bEnableLSC ? black <= 0 || !(lsc.flscTable[0][0] > 0) : black != 0)
        return keep_reason(bad_argument, "lens shading and black level don't go together! bEnableLSC has to be 1; a "
                                         "table that begins with 0 stands for no shading");
    if (!lsc.bEnableLSC)
        for (_tag_RAWImage& frame : working) {
            // The whole gain moves to sensorGain: a total of 8 with an ispGain of 2 becomes 8 and
            // 1. Ratios of shutter times sensorGain, as the middle exposure takes them, then cover
            // the digital gain too.
            frame.sensorGain = frame.totalGain;
            frame.ispGain = 1;
        }
    drop_faces_outside(setup.faces, size);

    ColourRatio ratio;
    // Taken before the table is multiplied by lsc_color_ratio below, so it is the largest red or
    // blue gain of the caller's own table.
    if (lsc.bEnableLSC)
        ratio.most = std::max(std::ranges::max(grid(lsc, channel_r)), std::ranges::max(grid(lsc, channel_b)));
    config_sn_param(state, setup, effect, &ratio, working.back().totalGain);
    perf_timer_step(&timer, "config_sn_param");
    batchConvertRawBits(working, working_bits);
    perf_timer_step(&timer, "batchConvertRawBits");
    if (lsc.bEnableLSC)
        for (const Channel c : {channel_r, channel_gr, channel_gb, channel_b})
            for (float& gain : grid(lsc, c)) gain *= ratio.lsc_color_ratio[c];
    even_out_black_levels(working);
    even_out_isp_gains(working);
    shift_black_levels(working, camera_mode(GlobalCameraMode).black_shift, GlobalIspGain);
    perf_timer_step(&timer, "AdjustBlackLevel");

    // Has to precede both lists: the fused result takes the place of the first middle frame, which
    // HDRArray picks up below.
    std::optional<_tag_RAWImage> joining;
    if (const int status = fuse_middle_exposure(*levels, setup, joining)) return status;

    Frames& MFArray = burst.MFArray;
    MFArray.assign(levels->brightest.begin(), levels->brightest.end());
    // Provisional: it counts past two darker frames, and the search below replaces it by the index
    // in the caller's order.
    setup.ref_idx = select_reference(MFArray, setup.faces) + 2;
    // Last, since it is the noisiest: never the reference, and the first to go when there are too many.
    if (joining) MFArray.push_back(*joining);
    MFArray.resize(std::min(MFArray.size(), most_merged));
    perf_timer_step(&timer, "select_frames");
    log_at(2, "valid_mf_frames=%d", int(MFArray.size()));

    log_at(2, "pRnharam->ref_idx=%d", setup.ref_idx);
    // Sorting has moved the records, but the address of the samples still identifies a frame.
    for (size_t i = 0; i < burst.input.size(); ++i)
        if (burst.input[i].data == burst.reference().data) setup.ref_idx = int32_t(i);
    log_at(2, "pRnharam->ref_idx=%d", setup.ref_idx);
    if (const int status = report_reference(setup, cancel)) return status;

    // Copies: the merge writes to the one frame, the AI denoise to the other.
    Frames& HDRArray = burst.HDRArray;
    HDRArray.assign(levels->darkest.begin(), levels->darkest.end());
    HDRArray.push_back(levels->middle.front());
    HDRArray.push_back(burst.reference());
    give_own_samples(HDRArray.back(), burst.copies[0]);
    // The second-to-last is the middle exposure, with or without a darkest frame before it.
    if (setup.ai_workmode == 1) give_own_samples(HDRArray[HDRArray.size() - 2], burst.copies[1]);
    return ok;
}
