/*
 * Runs single frames through NOR_VRL_CorrectImage, which changes the samples where they lie. Wall
 * paints a frame whose vignette matches the lens-shading table of its burst, so a right correction
 * leaves one even level. A Camera has to be set up first, since the call needs its handle.
 */
#include "api/camera.h"

namespace {
// A gray wall behind a vignette, 12 bits with their usual black level.
struct Wall {
    // Only the info and the image description are used; the constructor points the image at frame
    // instead.
    NightBurst burst = shoot({.size = {640, 480}, .depth = 12, .ev = {0}});
    // The 16 columns beyond the picture hold 7, to show any write past the end of a row.
    cv::Mat1w frame{burst.options.size + cv::Size(16, 0), uint16_t{7}};
    VrlInputImages images = burst.images();

    explicit Wall(float light) {
        for (int y = 0; y < 480; ++y)
            for (int x = 0; x < 640; ++x) {
                const float dx = 2 * (float(x) + 0.5f) / 640 - 1, dy = 2 * (float(y) + 0.5f) / 480 - 1;
                // Black is 256 and the added half rounds. With a light of 2000 the centre gets
                // 2256 and the corners 1434.
                frame(y, x) = uint16_t(256.5f + light / (1 + 0.35f * (dx * dx + dy * dy)));
            }
        images.images[0].pu8Plane[0] = frame.data;
        // The pitch counts bytes: 656 samples make 1312.
        images.images[0].i32Pitch[0] = int32_t(frame.step[0]);
    }
    // Shares the samples with frame, so it shows what the call has written.
    cv::Mat1w picture() const { return frame.colRange(0, 640); }
};
}

TEST(CorrectImage, AFlatFrameUnderAVignetteComesBackFlat) {
    // Before that, a camera whose mode leaves much of the shading at such a gain.
    const NightBurst burst = shoot({.size = {640, 480}, .isp_gain = 4});
    // This camera is gone at the end of the statement, and nothing of its mode may carry over to
    // the next one.
    ASSERT_EQ(Camera(burst.options.size, 515).take(burst).status, ok);
    Camera camera({640, 480});
    Wall wall(2000);
    std::ranges::fill(wall.burst.info[0].blackLevel, 0);      // the usual one
    wall.burst.info[0].ispGain = 1.5f;
    ASSERT_EQ(NOR_VRL_CorrectImage(camera.handle, &wall.burst.info[0], &wall.images), ok);
    // Taking off black and stretching 3839 codes to 4095 gives about 3200, low enough not to clip.
    const double level = 1.5 * 2000 * 4095 / (4095 - 256);
    double low, high;
    cv::minMaxLoc(wall.picture(), &low, &high);
    EXPECT_GT(low, 0.99 * level);
    EXPECT_LT(high, 1.01 * level);
    EXPECT_EQ(cv::countNonZero(wall.frame.colRange(640, 656) != 7), 0);
}

TEST(CorrectImage, RefusesWhatItCantRead) {
    Camera camera({640, 480});
    // Each case gets a new wall, because an accepted call has already changed its samples.
    const auto status = [&](auto&& spoil) {
        Wall wall(2000);
        spoil(wall.images.images[0], wall.burst.info[0]);
        return NOR_VRL_CorrectImage(camera.handle, &wall.burst.info[0], &wall.images);
    };
    EXPECT_EQ(status([](KVIMOFFSCREEN& image, VrlInputInfo&) { image.u32PixelArrayFormat = 3361; }), ok);     // 16 bits
    EXPECT_EQ(status([](KVIMOFFSCREEN& image, VrlInputInfo&) { image.u32PixelArrayFormat = 1793; }),
              unsupported_format);
    EXPECT_EQ(status([](KVIMOFFSCREEN& image, VrlInputInfo&) { image.pu8Plane[0] = nullptr; }), bad_argument);
    // 640 bytes are only half a row.
    EXPECT_EQ(status([](KVIMOFFSCREEN& image, VrlInputInfo&) { image.i32Pitch[0] = 640; }), bad_argument);
    EXPECT_EQ(status([](KVIMOFFSCREEN& image, VrlInputInfo&) { image.i32Height = 0; }), bad_argument);
    EXPECT_EQ(status([](KVIMOFFSCREEN&, VrlInputInfo& info) { info.blackLevel[1] = 4095; }), bad_argument);
    EXPECT_EQ(status([](KVIMOFFSCREEN&, VrlInputInfo& info) { info.ispGain = 0; }), bad_argument);
    // A zero inside a table is refused as long as the first cell holds a gain; with that one at 0
    // too, the table isn't used.
    EXPECT_EQ(status([](KVIMOFFSCREEN&, VrlInputInfo& info) { info.flscTable[1][5] = 0; }), bad_argument);
    // No table.
    EXPECT_EQ(status([](KVIMOFFSCREEN&, VrlInputInfo& info) { info.flscTable[0][0] = info.flscTable[1][5] = 0; }), ok);
    EXPECT_EQ(status([](KVIMOFFSCREEN&, VrlInputInfo& info) { info.shutter = 0; }), ok);      // not read here
}
