// Takes each pixel of a gray image from another place in it, between four pixels.
//
//     pmx::warpBilinear(gray, gray, map_x, map_y);       // CV_8UC1; CV_32FC1 maps with the column and the row
#pragma once
#include <opencv2/core.hpp>

namespace pmx {
// Places outside read the nearest pixels inside; all are within the range of an int.
void warpBilinear(const cv::Mat& src, cv::Mat& dst, const cv::Mat& mapX, const cv::Mat& mapY);
}
