// Borrowed pixels: what a stage takes and gives.
//
//     void blend(In16 reference, In16 frame, Out16 out);
//     blend(a, b, c);                                     // a, b and c are cv::Mat, which keep the pixels
//
// A view doesn't ask whether samples are signed: it reads those of a CV_16SC1 image as In16 or as InS16.
#pragma once
#include <span>
#include <type_traits>

#include <opencv2/core.hpp>

#include "common/check.h"

template <class T> struct View {
    T* data = nullptr;
    int rows = 0, cols = 0;
    ptrdiff_t pitch = 0;   // samples from row to row

    View() = default;
    View(T* data, int rows, int cols, ptrdiff_t pitch) : data(data), rows(rows), cols(cols), pitch(pitch) {}
    View(T* data, int rows, int cols) : View(data, rows, cols, cols) {}
    View(const cv::Mat& image)
        : View(reinterpret_cast<T*>(image.data), image.rows, image.cols, ptrdiff_t(image.step[0] / sizeof(T))) {
        INVARIANT(image.dims == 2 && image.elemSize() == sizeof(T));
    }
    template <class U> requires std::is_same_v<const U, T>
    View(const View<U>& other) : View(other.data, other.rows, other.cols, other.pitch) {}

    T& operator()(int y, int x) const { return data[y * pitch + x]; }
    std::span<T> row(int y) const { return {data + y * pitch, size_t(cols)}; }
    View part(cv::Rect r) const { return {data + r.y * pitch + r.x, r.height, r.width, pitch}; }
    cv::Size size() const { return {cols, rows}; }
};

using In8 = View<const uint8_t>;
using Out8 = View<uint8_t>;
using In16 = View<const uint16_t>;
using Out16 = View<uint16_t>;
using InS16 = View<const int16_t>;
using OutS16 = View<int16_t>;
using InF = View<const float>;
using OutF = View<float>;

// The same pixels under another type of the same size, say CV_16SC1 for CV_16UC1. OpenCV's own functions would
// give the image a new buffer instead, and leave the old one unwritten.
inline cv::Mat retyped(const cv::Mat& image, int type) {
    INVARIANT(size_t(CV_ELEM_SIZE(type)) == image.elemSize());
    cv::Mat other = image;
    other.flags = (other.flags & ~CV_MAT_TYPE_MASK) | CV_MAT_TYPE(type);
    return other;
}
