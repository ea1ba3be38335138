/*
 * Checks that the pool hands a block out again once the last matrix using it is gone, and that a
 * matrix too large for the pool still gets memory elsewhere.
 */
#include "common/frame_pool.h"

#include <gtest/gtest.h>

TEST(FramePool, LendsItsMemoryToOneImageAfterAnother) {
    FramePool frames({640, 480});
    cv::Mat first = frames.plane(CV_16SC1), second = frames.plane(CV_8UC1), later;
    const uchar* const memory = first.data;
    EXPECT_NE(second.data, memory);
    // A second header on the same samples: releasing first alone must not free the block.
    cv::Mat still_used = first;
    first.release();
    EXPECT_NE(frames.plane(CV_16UC1).data, memory);
    still_used.release();
    later.allocator = &frames;
    later.create(480, 640, CV_16UC1);
    EXPECT_EQ(later.data, memory);
    later = 7;
    EXPECT_EQ(cv::countNonZero(later == 7), 640 * 480);

    cv::Mat larger;
    larger.allocator = &frames;
    larger.create(480, 640, CV_32FC1);
    larger = 1;                                   // not the pool's, which has no room for it
    EXPECT_EQ(cv::countNonZero(later == 7), 640 * 480);
}
