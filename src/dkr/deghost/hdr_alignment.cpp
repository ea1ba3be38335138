/*
 * Finds how each darker exposure lies on the reference and then warps the raw frames accordingly.
 * get_warp_martix makes thumbnails, brightens them to the reference's level for the tracker, and
 * leaves homographies and offset maps in the RAW_HDR. raw_warp reads those offsets and also
 * valid_rects, so both must be filled before it runs. Neither step moves the reference.
 */
#include "dkr/deghost/hdr_alignment.h"

#include <algorithm>
#include <cmath>

#include <opencv2/imgproc.hpp>

#include "common/dump.h"
#include "common/log.h"
#include "dkr/camera_mode.h"
#include "mf/raw_warp.h"
#include "mf/thumbnails.h"
#include "OpticalFlow/OpticalFlow.h"

namespace {
// As if the frame had been exposed longer by the gain; the plain ones stay as dark as it is.
void make_thumbnails(RAW_HDR& hdr, int i, float gain) {
    cv::Mat bright(hdr.thumb_height, hdr.thumb_width, CV_8UC3), plain(bright.size(), CV_8UC3);
    spit_raw_bgr_down4(hdr.raw_mats[i], bright, plain, hdr.thumb_gains.data(), _tag_NOR_BAYER_PATITEMN(hdr.bayer),
                       gain, 0, hdr.bit_depth, false);
    cv::cvtColor(bright, hdr.gray_track[i], cv::COLOR_BGR2GRAY);
    cv::cvtColor(plain, hdr.gray_plain[i], cv::COLOR_BGR2GRAY);
    // The largest channel shows clipping even where a single color is clipped, which the weighted
    // gray would hide.
    pmx::cvtColorBGR2Max(plain, hdr.max_plain[i]);
    save_mat_dump(bright, "%s/w_bgr_adjust_color_%d.jpg", dump_prefix, i);
    save_mat_dump(plain, "%s/w_bgr4_color_%d.jpg", dump_prefix, i);
    save_mat_dump(hdr.max_plain[i], "%s/w_gray_max_%d.jpg", dump_prefix, i);
    save_mat_dump(hdr.gray_plain[i], "%s/w_gray_%d.jpg", dump_prefix, i);
}

void log_homography(int i, const Homography& homography) {
    const cv::Matx33d h = homography.matrix();
    log_at(2, "homo_matrix[%d]#{%.6f,%.6f,%.6f,%.6f,%.6f,%.6f,%.6f,%.6f,%.6f}", i,
           h(0, 0), h(0, 1), h(0, 2), h(1, 0), h(1, 1), h(1, 2), h(2, 0), h(2, 1), h(2, 2));
}
}

void get_warp_martix(RAW_HDR& hdr) {
    // The reference gets thumbnails like the others, but its entries in offsetX and offsetY aren't
    // filled below.
    for (auto* const images : {&hdr.gray_track, &hdr.gray_plain, &hdr.max_plain, &hdr.offsetX, &hdr.offsetY})
        images->resize(size_t(hdr.fusion_num));
    // The reference comes first, because the tracker is set up on its gray and the darker frames
    // are compared with it. Its gain is 1, so it is tracked as bright as it was taken.
    make_thumbnails(hdr, hdr.ref_id, 1);
    const cv::Mat& reference = hdr.gray_track[hdr.ref_id];
    // Failing to get a tracker is reported but doesn't end the work: the loop still makes the
    // thumbnails and offsets that later steps read.
    const auto tracker = initTracker(nullptr, reference, hdr.fusion_num);
    if (!tracker) tell("exposures are fused as they lie", no_memory);
    log_at(2, "ref img valid point =%d ", tracker ? tracker->pointCount() : 0);

    for (int i = 0; i < hdr.ref_id; ++i) {
        // One EV is a factor of two: a frame at -4 against a reference at 0 gets a gain of 16.
        const float gain = std::exp2(hdr.evs[hdr.ref_id] - hdr.evs[i]);
        log_at(2, "img id %d scale_gain=%f,black[0]=%d,depth=%d, bayer=%d", i, gain, 0, hdr.bit_depth, hdr.bayer);
        make_thumbnails(hdr, i, gain);
        save_mat_dump(hdr.gray_track[i], "%s/w_gray_adjust_before_%d.jpg", dump_prefix, i);
        const Alignment found =
            alignGray(tracker.get(), i, hdr.gray_track[i], reference, camera_mode(GlobalCameraMode).tone_segments);
        log_at(2, "cur img %d valid point =%d count=%d", i, found.pairs, found.tracked);
        hdr.homo_matrix[i] = found.homography;
        // The maps have the size of a thumbnail, not of the frame, and raw_warp hands them on at
        // that size.
        hdr.offsetX[i] = cv::Mat::zeros(reference.size(), CV_32FC1);
        hdr.offsetY[i] = cv::Mat::zeros(reference.size(), CV_32FC1);
        get_homo_offset(found.homography, hdr.offsetX[i], hdr.offsetY[i]);
    }
    for (int i = 0; i < hdr.fusion_num; ++i) {
        log_homography(i, hdr.homo_matrix[i]);
        save_mat_dump(hdr.gray_track[i], "%s/w_gray_adjust_%d.jpg", dump_prefix, i);
    }
}

void raw_warp(RAW_HDR& hdr, const std::vector<_tag_RAWImage>& working, const std::vector<_tag_RAWImage>& MFArray,
              __tag_rect& croprect) {
    const int fusion_num = hdr.fusion_num;
    INVARIANT(fusion_num >= 2);
    const auto raw_of = [](const _tag_RAWImage& frame) { return retyped(samples(frame), CV_16SC1); };
    // Darker exposures go below ref_id, and the merged frames from MFArray[1] on go above it as
    // buffers. The slot at ref_id stays empty, as the reference isn't warped. With fusion_num 3
    // and ref_id 2, raw_mats[3] is MFArray[1].
    hdr.raw_mats.assign(std::min(working.size(), size_t(fusion_num) + MFArray.size() - 1), {});
    for (int i = 0; i < int(hdr.raw_mats.size()); ++i)
        if (i != hdr.ref_id) hdr.raw_mats[i] = i < hdr.ref_id ? raw_of(working[i]) : raw_of(MFArray[i - hdr.ref_id]);

    // The loop below writes to raw_mats[fusion_num + i] for each i under ref_id, so it needs that
    // many buffers.
    hdr.provide_spare_frames(hdr.ref_id);
    for (int i = 0; i < hdr.ref_id; ++i) {
        cv::Mat &frame = hdr.raw_mats[i], &spare = hdr.raw_mats[fusion_num + i];
        warp_rawimage_by_maps(frame, spare, hdr.offsetX[i], hdr.offsetY[i]);
        // Exchanges the headers, not the samples: the slot of the frame now has the warped
        // picture, and the memory of the unwarped one becomes the buffer.
        std::swap(frame, spare);
    }

    constexpr int scale = RAW_HDR::thumb_scale;
    // The rectangles count thumbnail pixels, so they are scaled up to the frame first. A further 8
    // columns and 2 rows are then cut off at each side.
    for (const __tag_rect& valid : hdr.valid_rects)
        narrow(croprect,
               {scale * valid.left + 8, scale * valid.top + 2, scale * valid.right - 8, scale * valid.bottom - 2});
    log_at(2, "output crop_rect={%d,%d,%d,%d}", croprect.left, croprect.top, croprect.right, croprect.bottom);
}
