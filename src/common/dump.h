// Images of the stages in between, for debugging: raw bytes, written into the dump folder at log level 4.
//
//     save_mat_dump(gray, "%s/gray_%d.jpg", dump_prefix, i);        // writes GlobalDumpPath/gray_0.raw
#pragma once
#include <cstdint>

#include <opencv2/core.hpp>

// What dump names begin with. The file goes to GlobalDumpPath: only the last part of the name counts.
constexpr const char* dump_prefix = "F:/Tmp/RAWHDR";

// Nothing happens unless bit 0 of the flags is set. 0 when the file can't be written, else 1.
int DumpDataAsRaw(uint32_t flags, const char* folder, const char* name, const void* data, int32_t bytes);
int SaveData(const void* data, int32_t bytes, const char* format, ...) __attribute__((format(printf, 3, 4)));
void save_mat_dump(const cv::Mat& image, const char* format, ...) __attribute__((format(printf, 2, 3)));
// The scale isn't used: the file holds the image as it is.
void save_mat_dump_scaled(const cv::Mat& image, float scale, const char* format, ...)
    __attribute__((format(printf, 3, 4)));

// Draws a square of 3 x 3 white pixels at each point, at log level 4.
void draw_feature_points(uint8_t* image, int width, int height, int pitch, const float* x, const float* y, int count);
// The same at every log level.
void QHDRP_MarkPoints(uint8_t* image, int width, int height, int pitch, const float* x, const float* y, int count);
