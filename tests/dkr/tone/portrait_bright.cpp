/*
 * Checks the brightening that estimate_portrait_bright derives from the grey level inside a face:
 * darker faces get more, from 0 up to 100.
 */
#include <gtest/gtest.h>

#include "dkr/tone/portrait_bright.h"
#include "support/night_burst.h"

TEST(PortraitBright, DarkFacesAreLiftedMore) {
    NightBurst burst = shoot({.size = {640, 480}, .ev = {-2, 0}});
    RAW_HDR hdr({burst.raw(0), burst.raw(1)}, 2, 0, true, nullptr, 2, {});
    // Edges, not sizes: a quarter of them is the patch from (10, 20) to (50, 70) that is filled
    // below. none has no width and yields 100.
    __tag_rect face = {40, 80, 200, 280}, none = {40, 80, 40, 280};
    const struct { int level, mode; __tag_rect* rect; int bright; } cases[] = {
        {200, 515, &face, 0}, {159, 515, &face, 0}, {158, 515, &face, 10}, {150, 2312, &face, 10}, {148, 2319, &face, 20}, {69, 2329, &face, 90},
        {68, 515, &face, 100}, {0, 515, &face, 100}, {200, 515, &none, 100}, {150, 0, &face, -1}, {150, 515, nullptr, -1},
    };
    for (const auto& c : cases) {
        hdr.gray_plain = {cv::Mat(), cv::Mat1b(120, 160, uint8_t(0))};
        hdr.gray_plain[1](cv::Rect(10, 20, 40, 50)).setTo(c.level);
        // Still -1 afterwards means that the call left it alone.
        int32_t bright = -1;
        estimate_portrait_bright(hdr, &bright, {.count = c.rect != nullptr, .rects = c.rect, .rotation = nullptr},
                                 c.mode);
        EXPECT_EQ(bright, c.bright) << c.level << ' ' << c.mode;
    }
}
