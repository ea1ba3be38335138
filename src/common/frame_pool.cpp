/*
 * Lends page mappings to cv::Mat through OpenCV's allocator interface. Creating a matrix leads to
 * allocate, which reuses the mapping given back last or makes a new one; releasing its last
 * reference leads to deallocate, which puts the mapping back on the free list.
 */
#include "common/frame_pool.h"

#include <memory>
#include <new>
#include <utility>

namespace {
struct Plane : cv::UMatData {
    Plane(const cv::MatAllocator* pool, Mapping pixels) : UMatData(pool), memory(std::move(pixels)) {
        data = origdata = static_cast<uchar*>(memory.data());
        size = memory.size();
    }
    Mapping memory;
};
}

cv::Mat FramePool::plane(int type) {
    cv::Mat made;
    made.allocator = this;
    made.create(frame_, type);
    return made;
}

cv::UMatData* FramePool::allocate(int dims, const int* sizes, int type, void* data, size_t* step, cv::AccessFlag access,
                                  cv::UMatUsageFlags usage) const {
    // Each mapping has this full size, whatever was asked for, so any free one fits any request
    // that passes the check below.
    const size_t largest = sizeof(uint16_t) * size_t(frame_.width) * size_t(frame_.height);
    size_t size = CV_ELEM_SIZE(type);
    // From the last dimension to the first: 100 rows of 200 CV_16SC1 samples give steps of 2 and
    // 400 and a size of 40000.
    for (int i = dims; i-- > 0; size *= size_t(sizes[i])) step[i] = size;
    if (data || size > largest)
        return cv::Mat::getStdAllocator()->allocate(dims, sizes, type, data, step, access, usage);
    if (free_.empty()) return new Plane(this, Mapping(largest));
    Mapping memory = std::move(free_.back());
    free_.pop_back();
    return new Plane(this, std::move(memory));
}

void FramePool::deallocate(cv::UMatData* image) const {
    const std::unique_ptr<Plane> plane(static_cast<Plane*>(image));
    try {
        free_.push_back(std::move(plane->memory));
    } catch (const std::bad_alloc&) {
        // then the system gets it back
    }
}
