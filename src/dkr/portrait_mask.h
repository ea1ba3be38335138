// Where the people of a burst are: a soft mask at a quarter of the frame's size, 255 for a person.
//
//     cv::Mat mask;
//     if (const int status = getportraitmask(merged, mask, setup.faces)) return status;
//
// The network wants people upright: the first face's rotation says how far the picture is turned clockwise for it. One
// that is no multiple of 90 degrees is a bad argument. The other statuses are those of the segmentation.
#pragma once
#include <opencv2/core.hpp>

#include "ai/ai.h"
#include "common/records.h"

// However dark the frame, the network sees it in ordinary brightness. Without faces the mask stays empty. Rotations
// that are the codes 1, 2, 4 or 8 become 0, 90, 180 or 270 degrees.
int getportraitmask(const _tag_RAWImage& frame, cv::Mat& mask, faceInfo& faces);

// Of an 8-bit B, G, R picture, and of its size. The mode is that of QSEG_PreProcess.
int get_portrait_mask(const cv::Mat& src_bgr, cv::Mat& mask, const faceInfo& faces,
                      uint8_t resize_mode = qseg_bilinear);

// Undoes a turn by 90, 180 or 270 degrees, in place; the size is that of the result.
void rotate_image_u8(uint8_t* pixels, int width, int height, int angle);
