#include "dkr/portrait_mask.h"

#include <gtest/gtest.h>

#include "platform/memory.h"
#include "support/photograph.h"
#include "support/sweep.h"

namespace {
struct OneFace : faceInfo {
    explicit OneFace(int32_t given) : faceInfo{1, &rect, &angle}, angle(given) {}
    __tag_rect rect = {0, 0, 4, 4};
    int32_t angle;
};

NightBurst one_frame(cv::Size size) { return shoot({.size = size, .ev = {0}}); }
}

TEST(PortraitMask, IsTurnedBackLikeThePicture) {
    SWEEP();
    cv::Mat picture = photograph(), expected, mask;
    ASSERT_EQ(get_portrait_mask(picture, expected, OneFace(0)), ok);
    for (const int angle : {90, 180, 270}) {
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
        EXPECT_EQ(mask.size(), count && status == ok ? cv::Size(80, 60) : cv::Size());
        EXPECT_EQ(host::blocks_held(), held);
    }
}
