/*
 * Makes public calls and then looks at what they left in the handle, in host memory or on disk.
 * The tests follow a burst's intake: Init picks the working buffer, AddOneInputInfo files each
 * frame under its index, and PostProcess drops whatever was never processed. The last test writes
 * the description of such frames to text files and reads them back.
 */
#include <filesystem>
#include <fstream>

#include "api/burst.h"
#include "api/camera.h"
#include "api/raw_info.h"
#include "support/data_folder.h"
#include "support/property.h"

TEST(Handle, SizesOfTheWorkingBuffer) {
    // A height of 3008 is stored as 3000. The value 200 is taken as it is, while 20, 4096 and a
    // word leave the size that the picture would get anyway.
    struct { int width, height; const char *property, *value; int picture_height; size_t mib; } cases[] = {
        {4000, 3008, "vendor.norvale.vrl_12MBWorkingbuffer", "20", 3000, 350}, {4000, 3000, "x", "", 3000, 350},
        {4096, 3072, "x", "", 3072, 250}, {4096, 3072, "vendor.norvale.vrl_16MBWorkingbuffer", "4096", 3072, 250},
        {3264, 2448, "vendor.norvale.vrl_8MBWorkingbuffer", "200", 2448, 200},
        {3264, 2448, "vendor.norvale.vrl_8MBWorkingbuffer", "much", 2448, 350},
        {12000, 9000, "x", "", 9000, 413}};                        // room for two of its frames
    for (const auto& [width, height, property, value, picture_height, mib] : cases) {
        // Has to be set before Init, which already picks the size of the buffer.
        const Property set(property, value);
        VrlContext* handle = nullptr;
        EXPECT_EQ(NOR_VRL_Init(&handle, 1, width, height), ok);
        EXPECT_EQ(handle->height, picture_height);
        // The shift turns MiB into bytes: 350 becomes 367001600.
        EXPECT_EQ(handle->work_buffer.size(), mib << 20) << width << ' ' << value;
        NOR_VRL_Uninit(&handle);
    }
    const Property mode("vendor.norvale.vrl_cameramode", "515");
    // Camera asks for mode 1, but the property wins.
    EXPECT_EQ(Camera({64, 48}).handle->camera_mode, 515);
}

TEST(Intake, DescribesFramesForThePipeline) {
    NightBurst burst = shoot({.size = {64, 48}, .pattern = QBP_GBRG, .depth = 12});
    Camera camera(burst.options.size);
    VrlInputImages images = burst.images();
    images.ev[5] = -1.7f;
    std::ranges::fill(burst.info[5].blackLevel, 0);
    burst.info[5].ispGain = 2;
    // frame_index and not the order of the calls decides the place, so the frame added first is
    // found at 5.
    for (int i = 5; i >= 0; --i) {        // in any order
        images.frame_index = i;
        ASSERT_EQ(NOR_VRL_AddOneInputInfo(camera.handle, &burst.info[size_t(i)], &images), ok);
    }
    const _tag_RAWImage frame = raw_frames(*camera.handle)[5];
    // -1.7 is cut towards zero; rounding down would give -2.
    EXPECT_EQ(frame.ev, -1);
    // A black level of 0 stands for the usual one, which is 256 at 12 bits.
    EXPECT_EQ(frame.blackLevel[3], 256);
    EXPECT_EQ(frame.totalGain, 32);
    EXPECT_EQ(frame.bayer, QBP_GBRG);
    EXPECT_FLOAT_EQ(frame.awbGain[0], 1.9f);
    EXPECT_FLOAT_EQ(frame.awbGain[2], 1.6f);

    VrlInputInfo info = burst.info[0];
    EXPECT_GT(lens_shading(info).flscTable[0][0], 1.5f);
    // A first cell this small marks the whole table as absent, so even a far cell then reads as a
    // gain of 1.
    info.flscTable[0][0] = 0.05f;
    EXPECT_EQ(lens_shading(info).flscTable[2][288], 1);
    _tag_RAWImage raw;
    EXPECT_EQ(make_raw_image(nullptr, 0, 3337, &info, &raw), bad_argument);
}

TEST(Intake, AFrameAddedTwiceIsCopiedOnce) {
    const Property copies("vendor.norvale.vrl_isHardCopy", "1");
    NightBurst burst = shoot({.size = {64, 48}});
    const int held = host::blocks_held();
    {
        Camera camera(burst.options.size);
        // Counted after the set-up, so that only the copy of the frame is added to it.
        const int before = host::blocks_held();
        const VrlInputImages images = burst.images();
        // The index stays the same, so the later calls must not hold a second copy.
        for (int i = 0; i < 3; ++i) EXPECT_EQ(NOR_VRL_AddOneInputInfo(camera.handle, &burst.info[0], &images), ok);
        EXPECT_EQ(host::blocks_held(), before + 1);
    }
    // The camera's end frees the copy although the burst was never processed.
    EXPECT_EQ(host::blocks_held(), held);
}

TEST(Intake, FramesOfAnAbandonedBurstAreForgotten) {
    NightBurst burst = shoot({.size = {64, 48}});
    Camera camera(burst.options.size);
    VrlInputImages images = burst.images();
    // The loop counts in the field that the call reads, so three different places are filled, all
    // with the info of frame 0.
    for (images.frame_index = 0; images.frame_index < 3; ++images.frame_index)
        EXPECT_EQ(NOR_VRL_AddOneInputInfo(camera.handle, &burst.info[0], &images), ok);
    EXPECT_EQ(NOR_VRL_PostProcess(camera.handle), ok);       // the caller's frames may be gone from here on
    // Without this, Process would answer not_set_up, and the test couldn't tell whether the frames
    // were forgotten.
    EXPECT_EQ(NOR_VRL_PreProcess(camera.handle), ok);
    __tag_rect crop;
    EXPECT_EQ(NOR_VRL_Process(camera.handle, nullptr, &images, nullptr, 0, &crop, nullptr, nullptr), nothing_to_do);
}

TEST(RawInfo, IsWrittenWhenThePropertyNamesThisVersion) {
    const DataFolder folder("/data/vendor/camera");
    NightBurst burst = shoot({.size = {64, 48}, .depth = 12});
    // Lengths that don't fit the table: the text must still list VRL_LSC_CELLS values, as the
    // count of commas at the end shows.
    for (int32_t& length : burst.info[0].nLscChannelLength) length = 5000;
    burst.info[0].nLscChannelLength[1] = -1;
    Camera camera(burst.options.size);
    VrlInputImages images = burst.images();
    NOR_VRL_AddOneInputInfo(camera.handle, &burst.info[0], &images);
    __tag_rect face = {1, 2, 3, 4};
    // The second one claims three faces without any rectangles and has to come out as none.
    const VrlFaceInput faces = {1, &face, 90}, broken = {3, nullptr, 0};
    // Only the exact version makes files. Of the six calls two write, one for each set of faces.
    for (const char* const value : {"1", "v6.12523x", "v6.12523"}) {
        const Property on("persist.vendor.norvale.vrl.dumprawinfo", value);
        dump_raw_info(*camera.handle, &faces, 3);
        dump_raw_info(*camera.handle, &broken, 3);
    }
    std::vector<std::string> texts;
    for (const auto& file : std::filesystem::directory_iterator(folder.path)) {
        EXPECT_TRUE(file.path().string().ends_with("_64x48.txt"));
        std::ifstream in(file.path(), std::ios::binary);
        texts.emplace_back(std::istreambuf_iterator<char>(in), std::istreambuf_iterator<char>());
    }
    ASSERT_EQ(texts.size(), 2u);
    // A folder is listed in no fixed order. The text without faces contains the words and sorts by
    // their position; the other gives npos, the largest value, and comes last.
    std::ranges::sort(texts, {}, [](const std::string& text) { return text.find("face_cnt:0"); });
    EXPECT_TRUE(texts[0].starts_with("Norvale Vesperine Algorithm\r\n[InputFrameIndex:0]\r\nredGain:1.900000\r\n"));
    EXPECT_NE(texts[1].find("face_cnt:1\r\nleft:1\r\ntop:2\r\nright:3\r\nbottom:4\r\nrotation:90\r\n"),
              std::string::npos);
    const size_t table = texts[0].find("Table R"), next = texts[0].find("Table Gr");
    // Commas stand between the values, so there is one fewer than there are cells.
    EXPECT_EQ(std::count(texts[0].begin() + ptrdiff_t(table), texts[0].begin() + ptrdiff_t(next), ','),
              VRL_LSC_CELLS - 1);
}
