// A view that owns its pixels, in the memory of a manager or of the heap.
//
//     const PlaneBuffer<uint8_t> gray(memory, {500, 374});       // throws Fault(no_memory); not cleared
//     fill(gray, 0);
#pragma once
#include <algorithm>

#include "common/buffer.h"
#include "common/view.h"

template <class T> class PlaneBuffer : public View<T> {
public:
    PlaneBuffer(MemMgrHandle memory, cv::Size size)
        : View<T>(nullptr, size.height, size.width), pixels_(memory, size_t(size.height) * size_t(size.width)) {
        this->data = pixels_.data();
    }

private:
    Buffer<T> pixels_;
};

template <class T> void fill(View<T> plane, int value) {
    for (int y = 0; y < plane.rows; ++y) std::ranges::fill(plane.row(y), T(value));
}
