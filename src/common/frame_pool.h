// Images as large as a frame, whose memory goes from one stage to the next: a new one would first have to be cleared by
// the system, page by page.
//
//     FramePool frames({width, height});             // its owner; outlives its images
//     const cv::Mat plane = frames.plane(CV_16SC1);  // borrowed until its last cv::Mat has gone
//     copy.allocator = &frames;                      // so that a stage that creates it borrows it too
//
// Images of more than 16 bits for each pixel come from the heap. One thread borrows and gives back.
#pragma once
#include <vector>

#include <opencv2/core.hpp>

#include "common/mapping.h"

class FramePool : public cv::MatAllocator {
public:
    explicit FramePool(cv::Size frame) : frame_(frame) {}
    FramePool(const FramePool&) = delete;

    cv::Mat plane(int type);

private:
    cv::UMatData* allocate(int dims, const int* sizes, int type, void* data, size_t* step, cv::AccessFlag,
                           cv::UMatUsageFlags) const override;
    bool allocate(cv::UMatData*, cv::AccessFlag, cv::UMatUsageFlags) const override { return false; }
    void deallocate(cv::UMatData* image) const override;

    const cv::Size frame_;
    mutable std::vector<Mapping> free_;
};
