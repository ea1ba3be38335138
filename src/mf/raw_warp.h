// Warps a Bayer frame onto the reference of its burst.
//
//     get_homo_offset(homography, offset_x, offset_y);            // CV_32FC1, a quarter as wide and high as the frame
//     warp_rawimage_by_maps(frame, warped, offset_x, offset_y);   // CV_16UC1, both of even size
//
// Offsets lead from a place of the reference to the same thing in the frame. The frame moves by whole cells, so that
// colours stay where they belong, and fades from one offset to the next between the centres of blocks of 16 x 16.
#pragma once
#include "common/homography.h"
#include "common/view.h"

// In px of the small image. Behind the horizon the offsets stay as they are.
void get_homo_offset(const Homography& homo, cv::Mat& offsetX, cv::Mat& offsetY);

// Places in the frame instead of offsets, none outside: for pmx::warpBilinear.
void convert2Maps(const cv::Mat& offsetX, const cv::Mat& offsetY, cv::Mat& mapX, cv::Mat& mapY);

void warp_rawimage_by_maps(const cv::Mat& src, cv::Mat& dst, const cv::Mat& offsetX, const cv::Mat& offsetY);

// One even offset for the centre of each block, in px of the frame: CV_32SC1, rows / 16 x cols / 16.
void warp_rawimage(In16 src, Out16 dst, const cv::Mat& gridX, const cv::Mat& gridY);
