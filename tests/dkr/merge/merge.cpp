/*
 * Checks three steps around the merge of a burst: which module does it, how much digital gain is
 * held back until afterwards, and how samples are brightened around their black level. The first
 * and the last depend on their arguments; the second also follows the camera mode of the run and
 * rewrites the frame's gain.
 */
#include "dkr/merge/merge.h"

#include <gtest/gtest.h>

#include "support/run_settings.h"

TEST(Merge, ModuleByCameraModeFacesAndGain) {
    // Some cases lie close to a limit: a total gain of 255 or 256 in mode 1391, an isp gain of 1.4
    // or 1.5 in mode 1428.
    const struct { std::vector<int> modes; int faces; float total_gain, isp_gain; int module; } cases[] = {
        {{515, 516, 524, 528, 2312, 2319, 2329, 2337, 8208}, 0, 16, 9, 1},
        {{1651, 1655, 2324, 2341, 2343}, 1, 900, 9, 1}, {{1, 1651, 1655, 2324, 2341, 2343}, 0, 16, 1, 0},
        {{1391}, 1, 255, 9, 1}, {{1391}, 1, 256, 1, 0}, {{1428}, 1, 900, 1.4f, 1}, {{1428}, 1, 16, 1.5f, 0}};
    for (const auto& [modes, faces, total_gain, isp_gain, module] : cases)
        for (const int mode : modes) EXPECT_EQ(chooseMFModule(faces, mode, total_gain, isp_gain), module) << mode;
}

TEST(Merge, TooMuchDigitalGainComesAfterwards) {
    // What is taken off the gain comes back as the missing factor, so the two multiply to the 4
    // set below: 0.5 x 8 = 4.
    struct { int mode; float isp_gain, missing; } cases[] = {
        {0, 4, 1}, {515, 2, 2}, {530, 1, 4}, {2324, 0.5f, 8}, {2329, 2, 2}, {2337, 2, 2}, {8199, 2, 2},
        {8201, 0.5f, 8}};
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
    // 1014 is 10 below black and ends 20 below, at 1004. 0 would fall to -1024 and 16000 rise to
    // 30976; they stop at 0 and 16383.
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
