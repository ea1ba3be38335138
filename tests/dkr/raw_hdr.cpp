/*
 * Checks that RAW_HDR wraps the pixel buffers it is given and takes its reference values from the
 * last frame.
 */
#include <gtest/gtest.h>

#include "dkr/raw_hdr.h"
#include "support/night_burst.h"

TEST(RawHdr, BorrowsTheFramesAndFollowsTheLastOne) {
    NightBurst burst = shoot({.size = {640, 480}, .ev = {-4, -2, 0}});
    std::vector<_tag_RAWImage> frames = {burst.raw(0), burst.raw(1), burst.raw(2)};
    frames[2].totalGain = 40;
    const RAW_HDR hdr(frames, 3, 1, true, nullptr, 2, {});
    EXPECT_EQ(hdr.ref_id, 2);
    EXPECT_EQ(hdr.ref_total_gain, 40);
    EXPECT_EQ(hdr.evs, burst.options.ev);
    for (size_t i = 0; i < 3; ++i) {
        EXPECT_EQ(hdr.raw_mats[i].type(), CV_16SC1);
        // Equal addresses prove that nothing was copied, so the frames must outlive hdr.
        EXPECT_EQ(hdr.raw_mats[i].data, burst.frames[i].data);
    }
}
