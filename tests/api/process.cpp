#include <gtest/gtest.h>

#include "api/context.h"
#include "support/night_burst.h"

namespace {
// A handle that is set up for frames of one size.
struct Camera {
    VrlContext* handle = nullptr;
    explicit Camera(cv::Size size, int mode = 1) {
        EXPECT_EQ(NOR_VRL_Init(&handle, mode, size.width, size.height), ok);
        EXPECT_EQ(NOR_VRL_PreProcess(handle), ok);
    }
    ~Camera() { NOR_VRL_Uninit(&handle); }

    void add(NightBurst& burst) {
        VrlInputImages images = burst.images();
        for (size_t i = 0; i < burst.frames.size(); ++i) {
            images.frame_index = int32_t(i);
            EXPECT_EQ(NOR_VRL_AddOneInputInfo(handle, &burst.info[i], &images), ok);
        }
    }
};
}

TEST(Process, ABurstBecomesOneFrame) {
    NightBurst burst = shoot({.size = {640, 480}, .depth = 12});
    Camera camera(burst.options.size);
    camera.add(burst);
    cv::Mat1w result(burst.options.size);
    VrlInputImages output = burst.images();
    output.images[0].pu8Plane[0] = result.data;
    __tag_rect crop;
    EXPECT_EQ(NOR_VRL_Process(camera.handle, nullptr, &output, nullptr, 0, &crop, nullptr, nullptr), ok);
    EXPECT_GT(crop.right - crop.left, 500);
    EXPECT_GT(cv::mean(result)[0], 100);

    // The middle of the lamp is darker than the rest; the brightest exposures don't show it.
    const cv::Rect lamp = burst.scene.lamp;
    const cv::Rect middle(lamp.x + lamp.width * 3 / 8, lamp.y + lamp.height * 3 / 8, lamp.width / 4, lamp.height / 4);
    const cv::Rect side(lamp.x + lamp.width / 10, middle.y, lamp.width / 10, middle.height);
    ASSERT_GT(cv::mean(burst.clean[0](middle))[0], 0.98 * cv::mean(burst.clean[0](side))[0]);
    EXPECT_LT(cv::mean(result(middle))[0], 0.85 * cv::mean(result(side))[0]);
}

TEST(Process, TheCallersSharpnessMakesEdgesSteeper) {
    double steepness[2];
    for (const int i : {0, 1}) {
        NightBurst burst = shoot({.size = {640, 480}, .shift = 0, .rotation = 0, .noise = false});
        Camera camera(burst.options.size);
        camera.add(burst);
        cv::Mat1w result(burst.options.size);
        VrlInputImages output = burst.images();
        output.images[0].pu8Plane[0] = result.data;
        VrlTuningBlock tuning = {};
        tuning.magic = VRL_TUNING_MAGIC;
        tuning.sharpness = 100 * i;
        __tag_rect crop;
        EXPECT_EQ(NOR_VRL_Process(camera.handle, nullptr, &output, &tuning, 0, &crop, nullptr, nullptr), ok);
        const cv::Rect texture = burst.scene.texture;      // two columns away lies the same colour
        steepness[i] = cv::norm(result(texture), result(texture + cv::Point(2, 0)), cv::NORM_L1) / texture.area();
    }
    EXPECT_GT(steepness[1], 1.05 * steepness[0]);
}
