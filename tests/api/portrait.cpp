// Bursts of a person, through the public calls.
#include <fstream>

#include "camera.h"
#include "common/log.h"
#include "support/data_folder.h"
#include "support/opencl.h"
#include "support/photograph.h"
#include "support/sweep.h"

namespace {
// The face is where the photograph has it at this size. The rectangle and the struct around it are
// locals, which suffices because take() finishes the run before it returns.
Shot with_a_face(Camera& camera, const NightBurst& burst, const VrlTuningBlock* tuning = nullptr, int rotation = 0) {
    const cv::Rect face = PhotographPlaces(burst.options.size).face;
    __tag_rect rect = {face.x, face.y, face.br().x, face.br().y};
    const VrlFaceInput faces = {1, &rect, rotation};
    return camera.take(burst, {.faces = &faces, .tuning = tuning});
}

void expect_a_mask_of_the_person(float light) {
    // Has to exist before the run, which writes its mask there.
    const DataFolder dumps("/data/local/tmp/vesperine_console/output");
    const NightBurst burst = shoot(photograph_at_night(light));
    Camera camera(burst.options.size);
    // At this level the run writes its mask to a file. The level is put back before the assertion,
    // so a failure doesn't leave it on for later tests.
    set_log_level(4);
    test_opencl::fail_call(0);
    const int status = with_a_face(camera, burst).status;
    set_log_level(0);
    ASSERT_EQ(status, ok);
    EXPECT_EQ(test_opencl::fail_call(0), 0);               // no burst waits for a GPU's compiler
    // A quarter of each side, so one byte of the mask stands for 4 x 4 pixels.
    cv::Mat1b mask(burst.options.size / 4);
    std::ifstream dump(dumps.path / "seg_portrait_resize.raw", std::ios::binary);
    // A missing file and one that is too short both fail here, before the mask is looked at.
    ASSERT_TRUE(dump.read(mask.ptr<char>(), std::streamsize(mask.total())));
    // Laid out again for the small size, so the rectangles fit the mask without scaling.
    const PhotographPlaces places(mask.size());
    for (const cv::Rect& person : {places.face, places.chest}) EXPECT_GT(cv::mean(mask(person))[0], 240);
    for (const cv::Rect& wall : {places.left_of_head, places.right_of_head}) EXPECT_LT(cv::mean(mask(wall))[0], 15);
}
}

TEST(Portrait, TheMaskCoversThePersonAlsoInTheDark) {
    SWEEP();
    // The second is four stops darker than the first.
    for (const float light : {1.0f / 2, 1.0f / 32}) expect_a_mask_of_the_person(light);
}

// Mode 516 merges all bursts as mode 1 does those with faces, and differs in nothing else.
TEST(Portrait, AFaceChoosesTheMerge) {
    const NightBurst burst = shoot({.size = {320, 240}});
    Camera usual(burst.options.size), by_mode(burst.options.size, 516);
    EXPECT_TRUE(same_pixels(with_a_face(usual, burst).picture, with_a_face(by_mode, burst).picture));
}

TEST(Portrait, PeopleGetAGrainOfTheirOwn) {
    NEEDS_DENOISE();
    const NightBurst burst = shoot(photograph_at_night(1.0f / 2));
    Camera camera(burst.options.size);
    const auto picture = [&](int intensity, int portrait_intensity) {      // 100: no grain
        // All other fields stay zero, so the pictures differ in nothing but the two intensities.
        VrlTuningBlock tuning = {};
        tuning.magic = VRL_TUNING_MAGIC;
        tuning.ai_intensity = intensity;
        tuning.ai_portrait_intensity = portrait_intensity;
        const Shot shot = with_a_face(camera, burst, &tuning);
        EXPECT_EQ(shot.status, ok);
        return shot.picture;
    };
    // The order is walls, then people: (100, 0) leaves the walls smooth and gives people the most
    // grain.
    const cv::Mat1w smooth = picture(100, 100), grainy_people = picture(100, 0), grainy_walls = picture(0, 100);
    const PhotographPlaces places(burst.options.size);
    // Between neighbours of one colour, against the brightness, which the fusion may choose a little otherwise.
    const auto roughness = [](const cv::Mat1w& raw, cv::Rect part) {
        // A step of two columns stays on one colour of the Bayer pattern. Dividing by the sum
        // cancels a change of scale: twice the brightness with twice the differences gives the
        // same roughness.
        return cv::norm(raw(part), raw(part + cv::Point(2, 0)), cv::NORM_L1) / cv::sum(raw(part))[0];
    };
    // 1 means as rough as in the picture without grain, so noise that was there already cancels
    // out.
    const auto gained = [&](const cv::Mat1w& grainy, cv::Rect at) {
        return roughness(grainy, at) / roughness(smooth, at);
    };
    EXPECT_GT(gained(grainy_people, places.face), 1.05);      // most of its roughness is its own
    // Each setting must leave the other's area alone, within 2 percent.
    EXPECT_NEAR(gained(grainy_walls, places.face), 1, 0.02);
    for (const cv::Rect& wall : {places.left_of_head, places.right_of_head}) {
        EXPECT_NEAR(gained(grainy_people, wall), 1, 0.02);
        EXPECT_GT(gained(grainy_walls, wall), 1.1);
    }
    // The burst is the one that has just succeeded three times, so the refusal comes from the
    // rotation of 45.
    EXPECT_EQ(with_a_face(camera, burst, nullptr, 45).status, bad_argument);
}
