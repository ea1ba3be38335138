/*
 * Finds what moved between the reference and the frames before it, on thumbnails. These frames are
 * first warped onto the reference; their largest difference per pixel is then thresholded at half
 * size, and sure regions grow into less sure ones. The result goes back to thumbnail size as a map
 * of ghosts and a map of those ghosts that touch clipped highlights. Both live in the RAW_HDR,
 * where the hard masks take them from, unless the demosaic fusion is in use.
 */
#include "dkr/deghost/deghost.h"

#include <algorithm>

#include <opencv2/imgproc.hpp>

#include "common/dump.h"
#include "common/fixed_point.h"
#include "common/gaussian_weights.h"
#include "common/parallel.h"
#include "dkr/camera_mode.h"
#include "dkr/deghost/hard_masks.h"
#include "dkr/deghost/mask_regions.h"
#include "mf/raw_warp.h"
#include "mf/warp_bilinear.h"
#include "OpticalFlow/OpticalFlow.h"

namespace {
constexpr float darkest = -4;                      // EV: below it a frame shows too little
constexpr int least_area = 64;                     // px, of a region that counts
constexpr float clipped_share = 0.005f;            // of a region, from which on it is one of highlights

// How far two thumbnails are apart, less so in highlights, which clip differently. Black is what the frame
// doesn't show.
cv::Mat1b calc_ghost_diff(In8 frame, In8 reference, const __tag_rect& rect) {
    static const std::array<float, 256> weights = gaussian_weights(164, Flat::below);
    const bool in_full = camera_mode(GlobalCameraMode).ghosts_in_highlights;
    cv::Mat1b difference = cv::Mat1b::zeros(frame.size());
    const Out8 out = difference;
    // Leaves out the outermost pixels of the valid rectangle. They and all outside it stay 0 and
    // so never count as ghosts.
    parallel_rows(rect.bottom - rect.top - 2, [&](int row) {
        const int y = rect.top + 1 + row;
        for (int x = rect.left + 1; x < rect.right - 1; ++x) {
            const int a = frame(y, x), b = reference(y, x), d = std::abs(b - a);
            // The reference decides whether a pixel is bright, but the weight goes by the frame's
            // own level.
            out(y, x) = uint8_t(a == 0 ? 0 : in_full || b < 129 ? d : int(weights[a] * float(d)));
        }
    });
    return difference;
}

// What noise can do at this gain, in levels.
int calc_ghost_threshold(float gain) {
    // The threshold jumps at this gain: 120 gives 15, but 150 gives 59. Where ghosts in highlights
    // count, 150 still belongs to the low range. From 256 on the result is always 100.
    const float medium = camera_mode(GlobalCameraMode).ghosts_in_highlights ? 160 : 128;
    if (gain < medium) return std::min(to_int(gain / 40 + 12), 20);
    if (gain < 256) return std::min(to_int(gain / 30 + 54), 60);
    return std::min(to_int(gain / 30 + 94), 100);
}

cv::Mat1b calc_diff_mask(const cv::Mat1b& difference, const cv::Mat1b& reference, int threshold) {
    cv::Mat1b mask(difference.size());
    std::transform(difference.begin(), difference.end(), reference.begin(), mask.begin(), [&](int d, int level) {
        // Bright pixels need a larger difference. With a threshold of 15, a level of 100 takes
        // more than 23 and a level of 240 more than 30.
        return uint8_t(d > threshold + (level < 128 ? 8 : level >> 4) ? 255 : 0);
    });
    return mask;
}

// Erosion first: specks that vanish in it don't come back, while larger regions regain about their
// size.
void open_mask(cv::Mat1b& mask, int passes) {
    mask_erode(mask, passes);
    mask_dilate(mask, passes);
}
// The other way round, which closes small gaps and holes.
void close_mask(cv::Mat1b& mask, int passes) {
    mask_dilate(mask, passes);
    mask_erode(mask, passes);
}

// From what differs beyond doubt to all of the thing that it belongs to.
cv::Mat1b find_ghosts(const cv::Mat1b& difference, const cv::Mat1b& reference, int threshold) {
    // Three masks from the same difference, each lower threshold including what the higher one
    // found. Only the strict one starts a ghost; the others say how far it may reach.
    cv::Mat1b strict = calc_diff_mask(difference, reference, threshold);
    cv::Mat1b medium = calc_diff_mask(difference, reference, threshold - 3);
    cv::Mat1b large = calc_diff_mask(difference, reference, threshold - 6);
    open_mask(strict, 1);
    open_mask(medium, 1);
    if (!camera_mode(GlobalCameraMode).finds_fine_ghosts) open_mask(large, 1);
    save_mat_dump(strict, "%s/deghost_diffmask1.jpg", dump_prefix);
    save_mat_dump(medium, "%s/deghost_diffmask2.jpg", dump_prefix);
    save_mat_dump(large, "%s/deghost_difflarge.jpg", dump_prefix);

    // Copied before large itself is widened below.
    cv::Mat1b closed = large.clone();
    close_mask(closed, 2);
    mask_dilate(large, 3);
    mask_erode(large, 2);
    // Three dilations and two erosions bridge wider gaps but leave an extra rim; the closed copy
    // limits the result to what it covers itself.
    large &= closed;
    close_mask(strict, 1);
    close_mask(medium, 1);

    region_remove_small(region_label(strict, 8), strict, 16);
    // Labelled anew after the small regions are gone, and before strict grows: both calls below
    // start from the same regions, not from what the first one has added.
    const _tag_RegionLabels beyond_doubt = region_label(strict, 8);
    region_grow_overlap(beyond_doubt, strict, region_label(large, 8), least_area);
    region_grow_overlap(beyond_doubt, strict, region_label(medium, 8), 0);

    mask_erode(strict, 1);
    // More passes than the erosion before, which removes thin remains: what is left ends up about
    // two pixels wider all round, to cover soft edges.
    mask_dilate(strict, 3);
    region_remove_small(region_label(strict, 8), strict, least_area);
    // Holes up to an eighth of the image belong to the ghost around them.
    region_fill_holes(strict, int(strict.total()) / 8);
    return strict;
}

cv::Mat1b highlights_of(const cv::Mat1b& ghosts, const cv::Mat1b& reference) {
    const _tag_RegionLabels regions = region_label(ghosts, 8);
    // Label 0 is the background, hence one entry more; its count is never used.
    std::vector<int> clipped(regions.regions.size() + 1);
    for (int y = 0; y < ghosts.rows; ++y)
        for (int x = 0; x < ghosts.cols; ++x) clipped[regions.labels(y, x)] += reference(y, x) == 255;
    cv::Mat1b highlights(ghosts.size());
    std::transform(regions.labels.begin(), regions.labels.end(), highlights.begin(), [&](int label) {
        // A few pixels suffice: one in a region of 64, six in one of 1000. The test of the label
        // comes first, as the background has no region.
        const bool mostly_clipped = label && float(clipped[label]) / float(regions.region(label).area) > clipped_share;
        return uint8_t(mostly_clipped ? 255 : 0);
    });
    return highlights;
}
}

void calc_ghost_area(const std::vector<cv::Mat>& grays, const std::vector<float>& evs,
                     const std::vector<__tag_rect>& rects, cv::Mat& ghost_map, cv::Mat& hl_ghost, int ref_id,
                     float gain) {
    INVARIANT(ref_id >= 0);
    const cv::Size size = grays[0].size(), half = size / 2;
    cv::Mat1b difference = cv::Mat1b::zeros(half), reference, smaller;
    // With the reference at 0 no frame is compared, and both maps come out empty.
    for (int i = ref_id - 1; i >= 0; --i) {
        if (evs[i] < darkest) continue;
        cv::resize(calc_ghost_diff(grays[i], grays[ref_id], rects[i]), smaller, half, 0, 0, cv::INTER_AREA);
        // The maximum lets a ghost in a single frame count in full.
        difference = cv::max(difference, smaller);
    }
    cv::resize(grays[ref_id], reference, half, 0, 0, cv::INTER_AREA);
    save_mat_dump(difference, "%s/deghost_%dx%d.jpg", dump_prefix, half.width, half.height);
    save_mat_dump(reference, "%s/deghost_ref_gray8.jpg", dump_prefix);

    const cv::Mat1b ghosts = find_ghosts(difference, reference, calc_ghost_threshold(gain));
    const cv::Mat1b highlights = highlights_of(ghosts, reference);
    // Interpolation leaves values between 0 and 255 along the edges, so the maps are soft there,
    // not binary.
    cv::resize(ghosts, ghost_map, size, 0, 0, cv::INTER_LINEAR);
    cv::resize(highlights, hl_ghost, size, 0, 0, cv::INTER_LINEAR);
    save_mat_dump(ghosts, "%s/deghost_ghost_map_thumb.jpg", dump_prefix);
    save_mat_dump(highlights, "%s/deghost_hl_ghost_thumb.jpg", dump_prefix);
    save_mat_dump(ghost_map, "%s/deghost_ghost_map.jpg", dump_prefix);
    save_mat_dump(hl_ghost, "%s/deghost_hl_ghost.jpg", dump_prefix);
}

void deghost_hardmask(RAW_HDR& hdr) {
    const cv::Size size(hdr.thumb_width, hdr.thumb_height);
    for (int i = 0; i < hdr.ref_id; ++i) {
        cv::Mat map_x, map_y;
        // One pair of maps serves all three planes of a frame, which keeps them aligned with each
        // other.
        convert2Maps(hdr.offsetX[i], hdr.offsetY[i], map_x, map_y);
        // Read by calc_ghost_area, which must not compare pixels that the warp couldn't fill.
        hdr.valid_rects[i] = calcWarpValidRect(size, size, hdr.homo_matrix[i]);
        // The warped planes replace their sources, so a second call on the same RAW_HDR would warp
        // them twice. The reference and the frames after it stay as they are.
        for (std::vector<cv::Mat>* const images : {&hdr.gray_plain, &hdr.max_plain, &hdr.gray_track})
            pmx::warpBilinear((*images)[i], (*images)[i], map_x, map_y);
    }
    for (int i = 0; i < hdr.fusion_num; ++i)
        save_mat_dump(hdr.gray_track[i], "%s/w_gray_adjust_warp_%d.jpg", dump_prefix, i);
    calc_ghost_area(hdr.gray_track, hdr.evs, hdr.valid_rects, hdr.ghost_map, hdr.hl_ghost, hdr.ref_id,
                    hdr.ref_total_gain);
    if (!hdr.demosaic_fusion)
        calc_hard_masks(hdr.gray_plain, hdr.max_plain, hdr.hard_masks, hdr.raw_mats[hdr.ref_id],
                        _tag_NOR_BAYER_PATITEMN(hdr.bayer), hdr.bit_depth, hdr.ghost_map, hdr.hl_ghost);
    // Comes after the hard masks, which have been made with the maps as found; clearing them
    // earlier would change those masks.
    if (hdr.camerastate == state_tripod) {         // nothing is expected to move before a tripod
        hdr.ghost_map.setTo(0);
        hdr.hl_ghost.setTo(0);
    }
}
