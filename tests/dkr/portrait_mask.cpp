/*
 * Looks for the person of a photograph in the picture itself and in dark raw frames made from it.
 * in_light dims the photograph, merged turns it into 14-bit raw samples, and mask_of gives these
 * to getportraitmask together with one face. Masks are compared by how far their parts above 127
 * overlap. The last two tests cover the turning of pixels alone and the face counts and angles
 * that are accepted.
 */
#include "dkr/portrait_mask.h"

#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

#include "mf/thumbnails.h"
#include "platform/memory.h"
#include "support/photograph.h"
#include "support/raw_over.h"
#include "support/sweep.h"

namespace {
// Its base points to its own rect and angle, so a changed angle can be read back here. A copy
// would still point into the original.
struct OneFace : faceInfo {
    explicit OneFace(int32_t given) : faceInfo{1, &rect, &angle}, angle(given) {}
    __tag_rect rect = {0, 0, 4, 4};
    int32_t angle;
};

NightBurst one_frame(cv::Size size) { return shoot({.size = size, .ev = {0}}); }

// The photograph; its white is that part of the full scale.
cv::Mat3f in_light(float light) {
    const ShootOptions scene = photograph_at_night(light);
    return scene.picture(cv::Rect(cv::Point(scene_margin, scene_margin), scene.size));
}

// What the merge would give of it, without noise.
cv::Mat1w merged(const cv::Mat3f& scene) {
    cv::Mat1w frame(scene.size());
    // The sum picks the channel of an RGGB cell: 0 at even row and column, 1 at the two mixed
    // places, 2 where both are odd. Channel 0 of the scene is thus red.
    for (int y = 0; y < frame.rows; ++y)
        for (int x = 0; x < frame.cols; ++x) frame(y, x) = uint16_t(16383 * scene(y, x)[(y & 1) + (x & 1)]);
    return frame;
}

cv::Mat mask_of(cv::Mat1w frame, const __tag_rect& place = {0, 0, 4, 4}) {
    OneFace face(0);
    face.rect = place;
    cv::Mat mask;
    EXPECT_EQ(getportraitmask(raw_over(frame, QBP_RGGB, 14), mask, face), ok);
    return mask;
}
}

TEST(PortraitMask, IsThatOfDaylightHoweverDarkTheScene) {
    SWEEP();
    const cv::Mat1w bright = merged(in_light(1));
    cv::Mat3b thumbnail(bright.size() / 4), same(thumbnail.size());
    const float neutral[] = {1, 1, 1};
    spit_raw_bgr_down4(retyped(bright, CV_16SC1), thumbnail, same, neutral, QBP_RGGB, 1, 0, 14, false);
    cv::Mat daylight;
    ASSERT_EQ(get_portrait_mask(thumbnail, daylight, OneFace(0)), ok);
    EXPECT_EQ(cv::norm(mask_of(bright), daylight, cv::NORM_INF), 0);
    for (const float light : {1.0f / 32, 1.0f / 256}) {
        cv::Mat1w dark = merged(in_light(light));
        // At 1/256 the photograph's white is only about 64 of 16383, so brightening by the highest
        // sample alone would leave the person dark.
        cv::circle(dark, {dark.cols - 80, 80}, 60, 16383, cv::FILLED);         // a lamp
        const cv::Mat found = mask_of(dark) > 127, person = daylight > 127;
        // Shared area over joint area: masks of 95 and 100 pixels that share 93 cover 102
        // together, and 93 / 102 = 0.91 passes.
        EXPECT_GE(cv::countNonZero(found & person), 0.9 * cv::countNonZero(found | person)) << light;
    }
}

TEST(PortraitMask, FindsALitPersonBeforeTheNight) {
    SWEEP();
    cv::Mat3f scene = in_light(1.0f / 256);
    const cv::Rect lit(scene.cols / 3, scene.rows / 3, scene.cols * 3 / 10, scene.rows * 3 / 10);
    scene.setTo(cv::Scalar::all(1.0 / 256));
    // Size and type already match, so resize writes into this part of the scene instead of
    // allocating a new image.
    cv::resize(in_light(1), scene(lit), lit.size(), 0, 0, cv::INTER_AREA);
    const cv::Rect face = PhotographPlaces(lit.size()).face + lit.tl();
    const cv::Mat found = mask_of(merged(scene), {face.x, face.y, face.br().x, face.br().y}) > 127;
    const cv::Rect in_mask(face.tl() / 4, face.size() / 4);
    EXPECT_GT(cv::countNonZero(found(in_mask)), 0.8 * in_mask.area());
}

TEST(PortraitMask, IsTurnedBackLikeThePicture) {
    SWEEP();
    cv::Mat picture = photograph(), expected, mask;
    ASSERT_EQ(get_portrait_mask(picture, expected, OneFace(0)), ok);
    for (const int angle : {90, 180, 270}) {
        // Turns add up over the rounds, so picture and expected mask always stand at the angle
        // being tested.
        for (cv::Mat* image : {&picture, &expected}) cv::rotate(image->clone(), *image, cv::ROTATE_90_COUNTERCLOCKWISE);
        ASSERT_EQ(get_portrait_mask(picture, mask, OneFace(angle)), ok);
        ASSERT_EQ(mask.size(), picture.size());
        const cv::Mat found = mask > 127, person = expected > 127;
        EXPECT_GE(cv::countNonZero(found & person), 0.9 * cv::countNonZero(found | person)) << angle;
    }
}

TEST(PortraitMask, TurnsBackAMaskThatIsNotSquare) {
    const std::pair<int, std::vector<uint8_t>> rows[] = {
        {90, {2, 4, 6, 1, 3, 5}}, {180, {6, 5, 4, 3, 2, 1}}, {270, {5, 3, 1, 6, 4, 2}}, {45, {1, 2, 3, 4, 5, 6}}};
    for (const auto& [angle, expected] : rows) {
        std::vector<uint8_t> pixels = {1, 2, 3, 4, 5, 6};
        // 3 and 2 are the sides after turning. For 90 the pixels are read as the rows 12, 34, 56
        // and turned anticlockwise into 246, 135; 45 leaves them alone.
        rotate_image_u8(pixels.data(), 3, 2, angle);
        EXPECT_EQ(pixels, expected) << angle;
    }
}

TEST(PortraitMask, NeedsAFaceThatStandsSquare) {
    NightBurst burst = one_frame({320, 240});
    const struct { int count, rotation, status, then; } rows[] = {
        {0, 4, ok, 4}, {1, 45, bad_argument, 45}, {1, 8, ok, 270}};
    for (const auto [count, rotation, status, then] : rows) {
        OneFace face(rotation);
        face.count = count;
        cv::Mat mask;
        const int held = host::blocks_held();
        EXPECT_EQ(getportraitmask(burst.raw(0), mask, face), status);
        EXPECT_EQ(face.angle, then);
        // No face is no error, but gives no mask either. Otherwise the mask has a quarter of the
        // frame's sides.
        EXPECT_EQ(mask.size(), count && status == ok ? cv::Size(80, 60) : cv::Size());
        EXPECT_EQ(host::blocks_held(), held);
    }
}
