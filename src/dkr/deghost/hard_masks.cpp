/*
 * Builds the fusion masks at thumbnail size: thresholds the brights, softens the rims, then
 * overwrites whatever has moved. Ghosts are handed out after the softening, so that erosion can't
 * alter that decision, and before the halving and the blur, so that their borders become smooth
 * too. Masks hold up to 255 before the halving and up to 128 after it. The reference's mask is
 * then fitted to the edges of the picture, with green from its Bayer samples.
 */
#include "dkr/deghost/hard_masks.h"

#include <algorithm>

#include <opencv2/imgproc.hpp>

#include "common/dump.h"
#include "common/fixed_point.h"
#include "dkr/camera_mode.h"
#include "dkr/deghost/mask_regions.h"
#include "dkr/tone/guided_filter.h"
#include "mf/thumbnails.h"

namespace {
constexpr int nearly_clipped = 230;   // of 255 on a display
constexpr int rim_width = 2;          // px

void smooth(cv::Mat& image) { cv::boxFilter(image, image, -1, {9, 9}); }

// Takes specks out, then lowers the inner rim where the frame comes close to being clipped.
void soften(cv::Mat1b mask, In8 bright, int frame) {
    // Level 181 gives 4 * (230 - 181) = 196, and 229 gives 4. The start can't go below 167 with
    // this slope: 166 would give 256, which wraps to 0 in a byte.
    constexpr int close_to_clipped = 181, slope = 4;
    cv::Mat1b transition(mask.size());
    for (int y = 0; y < mask.rows; ++y)
        std::ranges::transform(bright.row(y), transition[y], [](int level) {
            return uint8_t(level >= close_to_clipped && level < nearly_clipped ? slope * (nearly_clipped - level) : 0);
        });
    save_mat_dump(mask, "%s/hard_mask1_%d.jpg", dump_prefix, frame);
    save_mat_dump(transition, "%s/hard_trans_mask_%d.jpg", dump_prefix, frame);

    mask_erode(mask, rim_width);
    mask_dilate(mask, rim_width);
    save_mat_dump(mask, "%s/hard_mask2_Er_Di_%d.jpg", dump_prefix, frame);

    // The rim is what a further erosion takes away. It is 255 there, so the & leaves the
    // transition itself as the copy mask: a rim pixel of level 200 becomes 120, while one below
    // 181 has a transition of 0 and stays 255.
    cv::Mat1b inside = mask.clone();
    mask_erode(inside, rim_width);
    transition.copyTo(mask, (mask - inside) & transition);
    save_mat_dump(mask, "%s/hard_mask3_add_tran_%d.jpg", dump_prefix, frame);
}

// What has moved comes from the reference, or from the frame before it where the reference is clipped.
void hand_out_ghosts(std::vector<cv::Mat>& masks, const cv::Mat& ghost_map, const cv::Mat& hl_ghost) {
    // Anything but 0 counts in both maps, blurred or not. Inside the ghost map exactly one of the
    // last two masks becomes 255 and the other 0. With two frames the loop does nothing, and frame
    // 0 is the one that fills the highlights.
    const cv::Mat in_highlights = hl_ghost != 0, elsewhere = hl_ghost == 0;
    const size_t ref_id = masks.size() - 1;
    for (size_t i = 0; i + 1 < ref_id; ++i) masks[i].setTo(0, ghost_map);
    in_highlights.copyTo(masks[ref_id - 1], ghost_map);
    elsewhere.copyTo(masks[ref_id], ghost_map);
}

// Linear green of 12 bits.
void downsample4_G(In16 src, OutS16 dst, _tag_NOR_BAYER_PATITEMN pattern, int bits) {
    const int src_h = src.rows, src_w = src.cols, dst_h = dst.rows, dst_w = dst.cols;
    INVARIANT(src_h >= (4 * dst_h));
    INVARIANT(src_w >= (4 * dst_w));
    // A block of 4 x 4 has 8 greens, which add 3 bits to the sum. With 14 bits, 8 * 16383 >> 5 is
    // 4095. Fewer than 9 bits would make the shift negative.
    each_block<Green::sum>(src, dst.size(), pattern,
                           [&](int y, int x, const BlockSums& sums) { dst(y, x) = int16_t(sums.g >> (bits - 9)); });
}

// The mask follows the edges of the picture, and is lower in the upper half of green. Its lines are fitted to gray as a
// display shows it, but applied to linear green.
void refine(cv::Mat1b mask, const cv::Mat& guide, InS16 green) {
    constexpr int radius = 8, half_of_green = 2048, green_per_step = 64;
    constexpr float epsilon = 1;
    cv::Mat slopes(mask.size(), CV_16SC1), offsets(mask.size(), CV_32SC1);
    kvim_guided_filter_coef(guide, mask, radius, slopes, offsets, epsilon);
    const InS16 slope = slopes;
    const View<const int32_t> offset = offsets;
    parallel_rows(mask.rows, [&](int y) {
        for (int x = 0; x < mask.cols; ++x) {
            // Green goes from 12 to 8 bits here, the range of the guide that the slopes were
            // fitted to. The slope and offset carry 10 fractional bits, which the rounding shift
            // removes.
            const int fitted = round_shift<10>(int64_t{slope(y, x) * (green(y, x) >> 4)} + offset(y, x));
            // Takes off nothing up to 2048 and at most 2047 / 64 = 31 of 128 at full green.
            const int lowered_by = std::max(green(y, x) - half_of_green, 0) / green_per_step;
            mask(y, x) = uint8_t(std::clamp(fitted - lowered_by, 0, whole_hard_mask));
        }
    });
}
}

void calc_hard_masks(const std::vector<cv::Mat>& guides, const std::vector<cv::Mat>& brights,
                     std::vector<cv::Mat>& masks, In16 reference, _tag_NOR_BAYER_PATITEMN pattern, int bits,
                     cv::Mat& ghost_map, cv::Mat& hl_ghost) {
    const int frame_count = int(brights.size()), ref_id = frame_count - 1;
    INVARIANT(frame_count >= 2);
    // The blur widens the regions by up to 4 px, since hand_out_ghosts takes faint values as moved
    // too.
    if (camera_mode(GlobalCameraMode).twenty_bits) {
        smooth(hl_ghost);
        smooth(ghost_map);
        save_mat_dump(hl_ghost, "%s/ghost_hl_boxblur.jpg", dump_prefix);
        save_mat_dump(ghost_map, "%s/ghost_map_boxblur.jpg", dump_prefix);
    }

    masks.clear();
    for (const cv::Mat& bright : brights) masks.emplace_back(bright < nearly_clipped);
    for (int i = 1; i < frame_count; ++i) soften(masks[size_t(i)], brights[size_t(i)], i);
    hand_out_ghosts(masks, ghost_map, hl_ghost);

    for (int i = 1; i < frame_count; ++i) {
        cv::Mat& mask = masks[size_t(i)];
        save_mat_dump(mask, "%s/hard_mask4_deghost_%d.jpg", dump_prefix, i);
        // Maps 255 to 128, 196 to 98 and 0 to 0, so that a whole share is a power of two. The span
        // runs over the pixels in one go and needs a mask without gaps between its rows.
        for (uint8_t& share : std::span(mask.data, mask.total())) share = uint8_t((share + 1) >> 1);
        save_mat_dump(mask, "%s/hard_mask5_half_%d.jpg", dump_prefix, i);
        smooth(mask);
        save_mat_dump(mask, "%s/hard_mask6_boxblur_%d.jpg", dump_prefix, i);
        if (i == ref_id) {
            const cv::Mat green(mask.size(), CV_16SC1);
            downsample4_G(reference, green, pattern, bits);
            refine(mask, guides[size_t(i)], green);
        }
        save_mat_dump(mask, "%s/hard_mask6_final_%d.jpg", dump_prefix, i);
    }
}
