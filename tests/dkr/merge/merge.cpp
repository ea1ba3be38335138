#include "dkr/merge/merge.h"

#include <gtest/gtest.h>

#include "support/run_settings.h"

TEST(Merge, ModuleByCameraModeFacesAndGain) {
    struct { int mode, faces; float total_gain, isp_gain; int module; } cases[] = {
        {515, 0, 16, 9, 1}, {8208, 0, 16, 9, 1}, {2324, 0, 16, 1, 0}, {2324, 1, 900, 9, 1},
        {1391, 1, 255, 9, 1}, {1391, 1, 256, 1, 0},
        {1428, 1, 900, 1.4f, 1}, {1428, 1, 16, 1.5f, 0}, {1, 0, 16, 1, 0}};
    for (const auto& [mode, faces, total_gain, isp_gain, module] : cases)
        EXPECT_EQ(chooseMFModule(faces, mode, total_gain, isp_gain), module) << mode;
}

TEST(Merge, TooMuchDigitalGainComesAfterwards) {
    struct { int mode; float isp_gain, missing; } cases[] = {{2324, 0.5f, 8}, {0, 4, 1}, {515, 2, 2}, {530, 1, 4}};
    for (const auto& [mode, isp_gain, missing] : cases) {
        const RunSettings settings(mode);
        _tag_RAWImage frame = {};
        frame.sensorGain = 32;
        frame.ispGain = 4;
        EXPECT_FLOAT_EQ(refine_digital_gain(frame), missing) << mode;
        EXPECT_FLOAT_EQ(frame.ispGain, isp_gain) << mode;
    }
}

TEST(Merge, BrighteningGoesFromBlackInBothDirections) {
    std::vector<uint16_t> samples = {1014, 1024, 1034, 0, 16000}, result(5);
    _tag_RAWImage from = {}, to = {};
    for (_tag_RAWImage* const frame : {&from, &to}) {
        frame->width = 5, frame->height = 1, frame->bitDepth = 14;
        std::ranges::fill(frame->blackLevel, 1024);
    }
    from.data = samples.data(), to.data = result.data();
    copy_brightened(from, to, 2);
    EXPECT_EQ(result, (std::vector<uint16_t>{1004, 1024, 1044, 0, 16383}));
}
