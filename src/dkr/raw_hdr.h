// The differently exposed frames of one burst, from their alignment to their fusion: each stage fills in what the
// next ones read.
//
//     RAW_HDR hdr(HDRArray, 3, ai_workmode, camerastate != state_linear, &faces, camerastate, portrait_mask);
//
// Frames are in ascending order of exposure; the last one is the reference. Thumbnails are a quarter as wide and high.
#pragma once
#include <array>
#include <vector>

#include <opencv2/core.hpp>

#include "common/frame_pool.h"
#include "common/homography.h"
#include "common/records.h"

struct RAW_HDR {
    // Borrows the samples of the frames, the faces, and images of the burst's pool; without one they are the heap's.
    RAW_HDR(const std::vector<_tag_RAWImage>& hdrArray, unsigned _fnum, int ai_workmode, bool demosaic_fusion,
            const faceInfo* faces, int camerastate, const cv::Mat& portrait_mask, FramePool* pool = nullptr);

    cv::Mat plane(int type) const { return pool ? pool->plane(type) : cv::Mat(height, width, type); }
    // So many buffers to work in, from raw_mats[fusion_num] on: a short merge leaves too few.
    void provide_spare_frames(int count);

    int bayer, bit_depth;
    int fusion_num, ref_id;
    int width, height;
    static constexpr int thumb_scale = 4;
    int thumb_width, thumb_height;
    float total_gain, ref_total_gain;   // of frame 0, and of the reference
    const std::array<float, 3> thumb_gains = {1, 1, 1};
    int ai_workmode;
    bool demosaic_fusion;
    int camerastate;
    const faceInfo* faces;
    cv::Mat portrait_mask;
    FramePool* pool;

    // For each frame. Beyond them, raw_mats holds buffers of merged frames that are free to write to.
    std::vector<cv::Mat> raw_mats;      // CV_16SC1
    std::vector<float> evs;

    // The alignment, for each frame. Images are CV_8UC1 thumbnails.
    std::vector<cv::Mat> gray_plain;
    std::vector<cv::Mat> max_plain;     // the largest of B, G, R
    std::vector<cv::Mat> gray_track;    // as bright as the reference
    std::vector<Homography> homo_matrix;
    std::vector<cv::Mat> offsetX, offsetY;   // CV_32FC1: from a place of the reference to the same thing in the frame
    std::vector<__tag_rect> valid_rects;

    cv::Mat ghost_map, hl_ghost;        // CV_8UC1 thumbnails: what moved, and what of it is clipped in the reference
    std::vector<cv::Mat> hard_masks;    // CV_8UC1 thumbnails, for the linear fusion: how much it takes of each frame

    // The fusion.
    cv::Mat fusion_out;                 // the burst's output image, 16 bits
    std::vector<cv::Mat> luma_images, ratio_images;   // CV_16SC1, hdr_num of each
    cv::Mat ghost_hl_large, ghost_mask_large;         // CV_8UC1
    float fusion_gamma = 2.3f;
    int hdr_num;
};
