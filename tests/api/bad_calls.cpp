/*
 * Spoils one thing at a time in an otherwise good burst and checks the status, the logged reason
 * and the memory still held. A table entry changes a fresh Calls, whose make() adds the frames and
 * then processes them. One camera serves the whole table, so an entry that left something behind
 * would show in those after it. The second test needs no table: it passes null arguments and calls
 * the functions out of order, following a handle from Init to Uninit.
 */
#include <limits>

#include "api/camera.h"
#include "support/property.h"

namespace {
// NaN makes every ordered comparison false, so a check written as gain <= 0 would let it through.
constexpr float not_a_number = std::numeric_limits<float>::quiet_NaN();

// All that goes into a run, for one thing to be spoiled in it.
struct Calls {
    // Copying a burst copies its info, but the cv::Mat frames still share their samples. A spoiler
    // may therefore change info freely, but must not write into the frames. It is declared first
    // because images is built from it.
    NightBurst burst;
    // The output starts as a copy of the input's description, so size and format agree until a
    // spoiler changes one of them.
    VrlInputImages images, output;
    // Index of the frame that make() skips; -1 skips none.
    int left_out = -1;
    // valid points into this very object, so a copied Calls would still report into the crop of
    // the first. A spoiler sets it to null to leave the rectangle out.
    __tag_rect crop = {}, *valid = &crop;

    // The output's samples are set in the body because picture is declared last and has no memory
    // before then.
    explicit Calls(const NightBurst& from)
        : burst(from), images(burst.images()), output(images), picture(burst.options.size) {
        output.images[0].pu8Plane[0] = picture.data;
    }
    // Counts each refused call, process() included, to be compared with the number of error lines.
    int refusals = 0;

    // The first status that isn't 0. A run ends the burst even when a frame was refused.
    int make(VrlContext* handle) {
        int refused = ok;
        for (int i = 0; i < int(burst.frames.size()); ++i) {
            images.frame_index = i;
            if (i == left_out) continue;
            const int status = NOR_VRL_AddOneInputInfo(handle, &burst.info[size_t(i)], &images);
            // Only the first refusal is kept, while the line below counts them all.
            if (refused == ok) refused = status;
            refusals += status != ok;
        }
        const int status = process(handle);
        refusals += status != ok;
        // When all the frames were accepted, the answer is that of process(), which is how a fault
        // in the output alone gets reported.
        return refused == ok ? status : refused;
    }
    int process(VrlContext* handle) {
        return NOR_VRL_Process(handle, nullptr, &output, nullptr, 0, valid, nullptr, nullptr);
    }

    cv::Mat1w picture;
};

// The spoilers are lambdas without captures, so they convert to a plain function pointer and can
// stand in a constant table.
struct BadCalls {
    const char* name;
    int status;
    const char* reason;            // part of the log's line
    void (*spoil)(Calls&);
};
// Some values sit just past a limit. A 640-pixel row takes 1280 bytes, so a pitch of 1278 is too
// short. A black level of 4095 equals white at 12 bits. A shutter and a gain of 1e30 are both
// finite, but their product overflows a float.
const BadCalls bad_bursts[] = {
    {"25 frames", bad_argument, "frame_count is out of range", [](Calls& c) { c.images.frame_count = 25; }},
    {"fewer frames than are added", bad_argument, "frame_count is out of range",
     [](Calls& c) { c.images.frame_count = 5; }},
    {"no frame count", bad_argument, "frame_count is out of range", [](Calls& c) { c.images.frame_count = 0; }},
    {"a frame is missing", bad_argument, "a frame of the burst is missing", [](Calls& c) { c.left_out = 3; }},
    {"another size", bad_argument, "size given to NOR_VRL_Init", [](Calls& c) { c.images.images[2].i32Width -= 2; }},
    {"a height below 0", bad_argument, "",    // with a copy the sides are looked at first
     [](Calls& c) { c.images.images[3].i32Height = std::numeric_limits<int>::min(); --c.images.images[3].i32Width; }},
    {"an output of another size", bad_argument, "size given to NOR_VRL_Init",
     [](Calls& c) { c.output.images[0].i32Height += 2; }},
    {"another pattern", bad_argument, "one format", [](Calls& c) { c.images.images[4].u32PixelArrayFormat += 1; }},
    {"an output of another depth", bad_argument, "one format",
     [](Calls& c) { c.output.images[0].u32PixelArrayFormat = 3337; }},
    {"16 bits", unsupported_format, "10, 12 or 14 bits",
     [](Calls& c) { c.images.images[0].u32PixelArrayFormat = 3361; }},
    {"an output of 16 bits", unsupported_format, "10, 12 or 14 bits",
     [](Calls& c) { c.output.images[0].u32PixelArrayFormat = 3361; }},
    {"an unknown format", unsupported_format, "10, 12 or 14 bits",
     [](Calls& c) { c.images.images[1].u32PixelArrayFormat = 3341; }},
    {"nowhere to report the crop", bad_argument, "api/api.cpp", [](Calls& c) { c.valid = nullptr; }},
    {"no samples", bad_argument, "no samples", [](Calls& c) { c.images.images[5].pu8Plane[0] = nullptr; }},
    {"an output without samples", bad_argument, "no samples",
     [](Calls& c) { c.output.images[0].pu8Plane[0] = nullptr; }},
    {"rows shorter than the width", bad_argument, "shorter than a row",
     [](Calls& c) { c.images.images[1].i32Pitch[0] = 2 * c.images.images[1].i32Width - 2; }},
    {"rows that go backwards", bad_argument, "shorter than a row",
     [](Calls& c) { c.output.images[0].i32Pitch[0] = -4096; }},
    {"a shutter of 0", bad_argument, "must be positive", [](Calls& c) { c.burst.info[0].shutter = 0; }},
    {"no sensor gain", bad_argument, "must be positive", [](Calls& c) { c.burst.info[1].sensorGain = not_a_number; }},
    {"an infinite ISP gain", bad_argument, "must be positive", [](Calls& c) { c.burst.info[2].ispGain = 1 / 0.0f; }},
    {"exposures beyond all numbers", bad_argument, "must be positive",
     [](Calls& c) { c.burst.info[0].shutter = c.burst.info[0].sensorGain = 1e30f; }},
    {"a white balance of 0", bad_argument, "white-balance gain", [](Calls& c) { c.burst.info[5].channelGain[3] = 0; }},
    {"black above white", bad_argument, "black level is out of range",
     [](Calls& c) { c.burst.info[3].blackLevel[2] = 4095; }},
    {"black below 0", bad_argument, "black level is out of range",
     [](Calls& c) { c.burst.info[3].blackLevel[0] = std::numeric_limits<int>::min(); }},
    {"a hole in the lens shading", bad_argument, "lens-shading gain",
     [](Calls& c) { c.burst.info[0].flscTable[2][288] = -1; }},
    {"no lens shading, but a black level", bad_argument, "bEnableLSC has to be 1",
     [](Calls& c) { c.burst.info[0].bEnableLSC = 0; }},
    {"two exposures", bad_argument, "three different ev",
     [](Calls& c) { c.burst.info[5].shutter = c.burst.info[4].shutter; }},
    {"one frame at the brightest exposure", bad_argument, "two frames at the brightest",
     [](Calls& c) { for (int i = 1; i < 4; ++i) c.burst.info[size_t(i)].shutter = 25; }},
};
}

TEST(BadCalls, ABurstIsRefusedWithItsStatusAndTheNextOneRuns) {
    const NightBurst burst = shoot({.size = {640, 480}, .depth = 12});
    for (const char* const hard_copy : {"0", "1"}) {
        // Set before the camera exists and kept until after it is gone, so the whole life of the
        // handle sees one value.
        const Property copies("vendor.norvale.vrl_isHardCopy", hard_copy);
        Camera camera(burst.options.size);
        // Taken after the set-up, so the pipeline's own blocks are part of the baseline and only
        // those of a burst count as left over.
        const int held = host::blocks_held();
        for (const BadCalls& bad : bad_bursts) {
            Calls calls(burst);
            bad.spoil(calls);
            const std::vector<std::string> errors = errors_of([&] {
                EXPECT_EQ(calls.make(camera.handle), bad.status) << bad.name << ", hard copy " << hard_copy;
            });
            // A refused call logs exactly one error line. The assertion also keeps errors[0] from
            // being read out of a list of the wrong length.
            ASSERT_EQ(int(errors.size()), calls.refusals) << bad.name;
            // make() returns the first refusal, so its reason is in the first line.
            EXPECT_NE(errors[0].find(bad.reason), std::string::npos) << bad.name << ": " << errors[0];
            EXPECT_EQ(host::blocks_held(), held) << bad.name;
            // The new Calls adds no frames and only supplies an output. Any other status would
            // mean that frames of the refused burst are still waiting.
            EXPECT_EQ(Calls(burst).process(camera.handle), nothing_to_do) << bad.name;   // the frames may be gone
        }
        // After all those refusals the same handle still takes a good burst, which leaves no
        // frames behind either.
        EXPECT_EQ(camera.take(burst).status, ok);
        EXPECT_EQ(Calls(burst).process(camera.handle), nothing_to_do);
    }
}

TEST(BadCalls, EachFunctionSaysWhatItMisses) {
    Calls calls(shoot({.size = {64, 48}, .depth = 12}));
    VrlInputInfo& info = calls.burst.info[0];
    VrlInputImages& images = calls.images;
    const auto process = [&](VrlContext* handle, VrlInputImages* output, __tag_rect* crop) {
        return NOR_VRL_Process(handle, nullptr, output, nullptr, 0, crop, nullptr, nullptr);
    };
    const std::vector<std::string> errors = errors_of([&] {
        EXPECT_EQ(NOR_VRL_Init(nullptr, 1, 64, 48), bad_argument);
        EXPECT_EQ(NOR_VRL_PreProcess(nullptr), bad_argument);
        EXPECT_EQ(NOR_VRL_AddOneInputInfo(nullptr, &info, &images), bad_argument);
        EXPECT_EQ(process(nullptr, &images, &calls.crop), bad_argument);
        EXPECT_EQ(NOR_VRL_CorrectImage(nullptr, nullptr, &images), bad_argument);
        // With the handle as the only null argument the status is not_set_up, although the log
        // line reads like that of the call above.
        EXPECT_EQ(NOR_VRL_CorrectImage(nullptr, &info, &images), not_set_up);
        EXPECT_EQ(NOR_VRL_PostProcess(nullptr), bad_argument);
        EXPECT_EQ(NOR_VRL_Uninit(nullptr), bad_argument);
    });
    // In the order of the calls above, since the lines are matched by index; CorrectImage was
    // called twice.
    const char* const functions[] = {"Init", "PreProcess", "AddOneInputInfo", "Process",
                                     "CorrectImage", "CorrectImage", "PostProcess", "Uninit"};
    ASSERT_EQ(errors.size(), std::size(functions));
    for (size_t i = 0; i < errors.size(); ++i)
        EXPECT_NE(errors[i].find(std::string("an argument is null (NOR_VRL_") + functions[i]), std::string::npos)
            << errors[i];

    VrlContext* handle = nullptr;
    // A refused Init still hands out a handle: PreProcess answers not_set_up below, where a null
    // one gives bad_argument. It has to be given back with Uninit like any other.
    EXPECT_EQ(NOR_VRL_Init(&handle, 1, 64, 0), bad_argument);
    EXPECT_EQ(NOR_VRL_PreProcess(handle), not_set_up);
    EXPECT_EQ(NOR_VRL_Uninit(&handle), ok);
    // The first Uninit has set the handle to null, and giving back a null handle is no error.
    EXPECT_EQ(NOR_VRL_Uninit(&handle), ok);
    EXPECT_EQ(NOR_VRL_Init(&handle, 0, 64, 48), ok);     // such a camera mode has no working buffer
    EXPECT_EQ(NOR_VRL_PreProcess(handle), not_set_up);
    EXPECT_EQ(NOR_VRL_Uninit(&handle), ok);
    // Init accepts a width of 3, and only PreProcess refuses it. No pipeline comes of it, so
    // PostProcess has nothing to do.
    EXPECT_EQ(NOR_VRL_Init(&handle, 1, 3, 48), ok);
    EXPECT_EQ(NOR_VRL_PreProcess(handle), bad_argument);
    EXPECT_EQ(NOR_VRL_PostProcess(handle), nothing_to_do);
    EXPECT_EQ(NOR_VRL_Uninit(&handle), ok);

    EXPECT_EQ(NOR_VRL_Init(&handle, 1, 64, 48), ok);
    // Between Init and PreProcess neither a frame nor a run is accepted.
    EXPECT_EQ(NOR_VRL_AddOneInputInfo(handle, &info, &images), not_set_up);
    EXPECT_EQ(process(handle, &images, &calls.crop), not_set_up);
    // The crop covers the full width although the run was refused.
    EXPECT_EQ(calls.crop.right, 64);
    EXPECT_EQ(NOR_VRL_PreProcess(handle), ok);
    // A second PreProcess succeeds and keeps the pipeline instead of building another.
    TenebraState* const pipeline = handle->pipeline;
    EXPECT_EQ(NOR_VRL_PreProcess(handle), ok);
    EXPECT_EQ(handle->pipeline, pipeline);
    EXPECT_EQ(NOR_VRL_AddOneInputInfo(handle, nullptr, &images), bad_argument);
    EXPECT_EQ(NOR_VRL_AddOneInputInfo(handle, &info, nullptr), bad_argument);
    EXPECT_EQ(process(handle, nullptr, &calls.crop), bad_argument);
    EXPECT_EQ(process(handle, &images, nullptr), bad_argument);
    // The first PostProcess takes the pipeline down, so the second finds none.
    EXPECT_EQ(NOR_VRL_PostProcess(handle), ok);
    EXPECT_EQ(NOR_VRL_PostProcess(handle), nothing_to_do);
    EXPECT_EQ(NOR_VRL_Uninit(&handle), ok);
    EXPECT_EQ(handle, nullptr);
}
