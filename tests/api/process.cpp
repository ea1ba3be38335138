/*
 * Runs whole night bursts through the NOR_VRL_ functions and checks the status, the picture, the
 * log lines and what is left over. A burst comes from shoot(); a Camera takes it in one go, or
 * lends its handle to a test that calls NOR_VRL_AddOneInputInfo for each frame and then
 * NOR_VRL_Process. The tests of cancelling, memory and threads let the n-th question, allocation
 * or thread start go wrong and raise n until a run no longer gets that far.
 */
#include <atomic>
#include <filesystem>
#include <fstream>
#include <functional>
#include <future>

#include "api/camera.h"
#include "common/log.h"
#include "dkr/camera_mode.h"
#include "support/data_folder.h"
#include "support/property.h"
#include "support/threads.h"

namespace {
// Made at the first call and shared by the tests from then on. A copy of a NightBurst copies
// cv::Mat headers that still point to the same samples, so a test that writes into frames must
// clone them.
const NightBurst& burst() {
    static const NightBurst shot = shoot({.size = {640, 480}, .depth = 12});
    return shot;
}

// The user data of a caller who cancels at one of the questions.
struct Canceller {
    // The question to cancel at, counted from 1. With 0 no question matches, because the count is
    // raised before it is compared.
    int at;
    std::atomic<int> asked = 0;
    void* own = nullptr;
    int32_t* reference = nullptr;   // when this isn't null, the library puts the place of the reference's index here
};
// The library finds the pointer by its offset alone: 4 bytes for at, 4 for asked and 8 for own
// make 16. A new or reordered field before it would break that.
static_assert(offsetof(Canceller, reference) == 16);

// Cancels at exactly one question: with at = 3 the answers are ok, ok, cancelled and then ok
// again. The count goes on after that, so asked >= at tells that the cancel took place.
int answer(int32_t, void*, void* user_data) {
    Canceller& caller = *static_cast<Canceller*>(user_data);
    return ++caller.asked == caller.at ? cancelled : ok;
}
}

TEST(Process, ABurstBecomesOneFrame) {
    const Shot shot = Camera(burst().options.size).take(burst());
    EXPECT_EQ(shot.status, ok);
    EXPECT_GT(shot.crop.right - shot.crop.left, 500);
    EXPECT_GT(cv::mean(shot.picture)[0], 100);

    // The middle of the lamp is darker than the rest; the brightest exposures don't show it.
    const cv::Rect lamp = burst().scene.lamp;
    const cv::Rect middle(lamp.x + lamp.width * 3 / 8, lamp.y + lamp.height * 3 / 8, lamp.width / 4, lamp.height / 4);
    const cv::Rect side(lamp.x + lamp.width / 10, middle.y, lamp.width / 10, middle.height);
    // Makes sure that this clean frame is no help: its middle has at least 98% of the side's
    // brightness. The darker middle wanted below, under 85%, then has to come from other frames.
    ASSERT_GT(cv::mean(burst().clean[0](middle))[0], 0.98 * cv::mean(burst().clean[0](side))[0]);
    EXPECT_LT(cv::mean(shot.picture(middle))[0], 0.85 * cv::mean(shot.picture(side))[0]);
}

TEST(Process, TheLinearFusionTakesTheWholeRoadToo) {
    SWEEP();
    const cv::Rect patch = burst().scene.patches[1];
    const cv::Rect inside(patch.tl() + cv::Point(12, 12), patch.br() - cv::Point(12, 12));
    const Shot ordinary = Camera(burst().options.size).take(burst());
    const Shot linear = Camera(burst().options.size, 1, 3).take(burst());
    ASSERT_EQ(linear.status, ok);
    // The same patch in both pictures, so the ratio compares just the fusions: 1.40 to 1.70
    // passes, and a choice of fusion that had no effect would give 1.
    EXPECT_NEAR(cv::mean(linear.picture(inside))[0] / cv::mean(ordinary.picture(inside))[0], 1.55, 0.15);
}

TEST(Process, CancelledAtAnyQuestionLeavesNothingBehind) {
    SWEEP();
    const Shot expected = Camera(burst().options.size).take(burst());
    ASSERT_EQ(expected.status, ok);
    Camera camera(burst().options.size);
    // Counted after the camera exists, so the handle's own memory and threads belong to the
    // baseline and only leftovers of a run show up.
    const int running = threads_not_joined();
    const int held = host::blocks_held();
    bool refused = true;
    int n = 0;
    while (refused) {
        ++n;
        Canceller caller{n};
        const Shot shot = camera.take(burst(), {.cancel = answer, .user_data = &caller});
        // True if the n-th question was really asked. If a run asks five, n = 1 to 5 are refused,
        // while n = 6 isn't reached: that run succeeds and ends the loop.
        refused = caller.asked >= n;
        EXPECT_EQ(shot.status, refused ? cancelled : ok) << n;
        EXPECT_EQ(shot.crop.right, refused ? burst().options.size.width : expected.crop.right) << n;
        EXPECT_EQ(host::blocks_held(), held) << n;
        EXPECT_EQ(threads_not_joined(), running) << n;
        EXPECT_TRUE(same_pixels(camera.take(burst()).picture, expected.picture)) << n;
    }
    EXPECT_GT(n, 5);   // the driver alone asks five times
}

TEST(Process, WithoutMemoryAnywhereItFailsCleanly) {
    SWEEP();
    const Property orders("neuron_orders", "identity");                 // quicker than the network
    const Property hard_copy("vendor.norvale.vrl_isHardCopy", "1");     // more to allocate
    const cv::Size size = {320, 240};
    const NightBurst burst = shoot({.size = size, .depth = 12, .shift = 0, .rotation = 0});
    const Shot expected = Camera(size).take(burst);
    const int held = host::blocks_held();
    const int running = threads_not_joined();
    int asked = 0, n = 0;
    // Each round lets the n-th allocation fail. fail_allocation(0) switches that off and tells how
    // many were asked for, so the loop ends after the first round whose n lies beyond that number,
    // which is a round without a failure.
    do {
        int status = ok;
        const std::vector<std::string> errors = errors_of([&] {
            host::fail_allocation(++n);
            VrlContext* handle = nullptr;
            status = NOR_VRL_Init(&handle, 1, size.width, size.height);
            if (status == ok) status = NOR_VRL_PreProcess(handle);
            NOR_VRL_Uninit(&handle);
            asked = host::fail_allocation(0);
        });
        if (status != ok) {                             // it can do with fewer workers
            EXPECT_TRUE(asked >= n && (status == no_memory || status == 1001)) << n << ": " << status;
        }
        // A failure is logged once, not again by each caller on the way up, and a set-up that gets
        // by with less logs nothing.
        EXPECT_EQ(errors.size(), status == ok ? 0 : 1) << n;
    } while (n <= asked);

    {
        Camera camera(size);
        n = 0;
        do {
            Shot shot;
            const std::vector<std::string> errors = errors_of([&] {
                host::fail_allocation(++n);
                shot = camera.take(burst);
                asked = host::fail_allocation(0);
            });
            // A lost allocation may cost quality without ending the run, but then the log has to
            // say so, in one line.
            if (shot.status != ok || !same_pixels(shot.picture, expected.picture)) {
                EXPECT_EQ(errors.size(), 1u) << n << ": " << shot.status;
            }
            if (shot.status == ok)   // perhaps with more noise
                for (const cv::Rect& patch : burst.scene.patches) {
                    const cv::Rect inside(patch.tl() + cv::Point(8, 8), patch.br() - cv::Point(8, 8));
                    const double level = cv::mean(expected.picture(inside))[0];
                    // At a level of 1000 the mean may be off by 130. The fixed 30 keeps dark
                    // patches from failing over small differences.
                    EXPECT_NEAR(cv::mean(shot.picture(inside))[0], level, 30 + 0.1 * level) << n;
                }
        } while (n <= asked);
    }
    EXPECT_EQ(host::blocks_held(), held);
    EXPECT_EQ(threads_not_joined(), running);
}

TEST(Process, TheLogSaysWhyItFailsOrWhatIsMissing) {
    const auto run = [](cv::Size size, const Wishes& wishes = {}) {
        Camera camera(size);
        return camera.take(shoot({.size = size, .depth = 12, .shift = 0, .rotation = 0}), wishes).status;
    };
    const auto set_up = [](int camera_mode) {
        VrlContext* handle = nullptr;
        NOR_VRL_Init(&handle, camera_mode, 640, 480);
        const int status = NOR_VRL_PreProcess(handle);
        NOR_VRL_Uninit(&handle);
        return status;
    };
    // Its count goes on from run to run, so it cancels at the first question it ever gets and at
    // no other. A second case would need its own.
    Canceller canceller{1};
    // Each case sets one property, makes one call and gives the status and parts of the one error
    // line. The 1572864 bytes in the first are 1024 · 768 · 2, a frame of 16-bit samples. At
    // 640x480 the same property lets the run finish, with its noise left in. A cancel is the
    // caller's own wish and logs nothing.
    const struct {
        const char *property, *value;
        int status;
        std::vector<const char*> line;         // parts of it; none: no line
        std::function<int()> call;
    } cases[] = {
        {"vendor.norvale.vrl_8MBWorkingbuffer", "1", no_memory,
         {"NOR_VRL_Process", "tenebra_run_main.cpp", "1572864 bytes"}, [&] { return run({1024, 768}); }},
        {"vendor.norvale.vrl_8MBWorkingbuffer", "1", ok, {"keeps its noise", "ai/denoise_burst.cpp", " bytes"},
         [&] { return run({640, 480}); }},
        {"neuron_orders", "identity fail=2", ok, {"keeps its noise"}, [&] { return run({640, 480}); }},
        {"neuron_orders", "identity", cancelled, {},
         [&] { return run({640, 480}, {.cancel = answer, .user_data = &canceller}); }},
        {"neuron_orders", "refuse", 1001, {"NOR_VRL_PreProcess", "status 1001"}, [&] { return set_up(1); }},
        {"neuron_orders", "identity", not_set_up, {"NOR_VRL_PreProcess", "mode has to be"}, [&] { return set_up(0); }},
        {"neuron_orders", "identity", no_memory, {"NOR_VRL_PreProcess", "no room"}, [&] {
            host::fail_allocation(2);          // the handle has the first one
            return set_up(1);
        }},
    };
    for (const auto& c : cases) {
        const Property set(c.property, c.value);
        const std::vector<std::string> errors = errors_of([&] { EXPECT_EQ(c.call(), c.status) << c.value; });
        // Has to stop the test when the line is absent, since the loop below reads errors[0].
        ASSERT_EQ(errors.size(), c.line.empty() ? 0 : 1) << c.value << ' ' << c.status;
        for (const char* const part : c.line) EXPECT_NE(errors[0].find(part), std::string::npos) << errors[0];
    }
}

TEST(Process, WithoutAThreadItDoesTheWorkItselfOrSaysSo) {
    SWEEP();
    const Property orders("neuron_orders", "identity");   // the network's threads start in any order with the merge's
    const cv::Size size = {320, 240};
    const int running = threads_not_joined(), held = host::blocks_held();
    int asked = 0, n = 0, refusals = 0;
    do {
        VrlContext* handle = nullptr;
        ASSERT_EQ(NOR_VRL_Init(&handle, 1, size.width, size.height), ok);
        // Set after NOR_VRL_Init, so that n counts the thread starts of NOR_VRL_PreProcess alone.
        fail_thread(++n);
        const int status = NOR_VRL_PreProcess(handle);
        asked = fail_thread(0);
        EXPECT_TRUE(status == ok || (status == 1001 && n <= asked)) << n << ": " << status;
        refusals += status != ok;
        NOR_VRL_Uninit(&handle);
    } while (n <= asked);
    EXPECT_EQ(refusals, 9);      // the network's strips do with fewer threads; those that feed it are needed

    {
        const NightBurst burst = shoot({.size = size, .depth = 12});
        Camera camera(size);
        const Shot expected = camera.take(burst);
        int refused = 0;
        n = 0;
        do {
            fail_thread(++n);
            const Shot shot = camera.take(burst);
            asked = fail_thread(0);
            // Two outcomes are right: no_thread, or exactly the picture made with all threads.
            // Status ok with other pixels is an error.
            if (shot.status == no_thread) ++refused;
            else
                EXPECT_TRUE(shot.status == ok && same_pixels(shot.picture, expected.picture))
                    << n << ": " << shot.status;
        } while (n <= asked);
        EXPECT_EQ(refused, 8);   // the tile merge needs each of its workers; registration and the AI passes do without
    }
    EXPECT_EQ(threads_not_joined(), running);
    EXPECT_EQ(host::blocks_held(), held);
}

TEST(Process, TheResultMayGoIntoOneOfTheFrames) {
    SWEEP();
    Camera camera(burst().options.size);
    const Shot expected = camera.take(burst());
    for (const size_t target : {size_t{0}, burst().frames.size() - 1}) {
        NightBurst own = burst();
        // The run writes into one of these frames, and burst() must stay as it is for the other
        // tests. Cloning comes before images(), whose descriptors have to point to the copies.
        for (cv::Mat1w& frame : own.frames) frame = frame.clone();
        VrlInputImages images = own.images();
        // The field itself is the loop counter, because NOR_VRL_AddOneInputInfo has to find in it
        // which frame it is given.
        for (images.frame_index = 0; images.frame_index < images.frame_count; ++images.frame_index)
            ASSERT_EQ(NOR_VRL_AddOneInputInfo(camera.handle, &own.info[size_t(images.frame_index)], &images), ok);
        images.images[0] = images.images[target];
        __tag_rect crop;
        ASSERT_EQ(NOR_VRL_Process(camera.handle, nullptr, &images, nullptr, 0, &crop, nullptr, nullptr), ok);
        EXPECT_TRUE(same_pixels(own.frames[target], expected.picture)) << target;
    }
}

TEST(Process, PaddedRowsAndHardCopiesGiveTheSamePicture) {
    const Shot expected = Camera(burst().options.size).take(burst());
    for (const char* const hard_copy : {"0", "1"}) {
        const Property copies("vendor.norvale.vrl_isHardCopy", hard_copy);
        Camera camera(burst().options.size);
        for (const int padding : {0, 32}) {
            NightBurst padded = burst();
            VrlInputImages images = padded.images();
            // One more than there are frames: the last takes the result. The value 7 beside the
            // picture shows later whether a row was written past its width.
            std::vector<cv::Mat1w> wide(padded.frames.size() + 1);
            for (size_t i = 0; i < wide.size(); ++i) {
                wide[i] = cv::Mat1w(padded.options.size + cv::Size(padding, 0), uint16_t(7));
                if (i < padded.frames.size()) padded.frames[i].copyTo(wide[i](cv::Rect({}, padded.options.size)));
            }
            // Without padding the pitch is given as 0, which has to work for rows that follow one
            // another directly. With 32 more samples it is (640 + 32) · 2 = 1344 bytes.
            const auto describe = [&](KVIMOFFSCREEN& image, cv::Mat1w& frame) {
                image.pu8Plane[0] = frame.data;
                image.i32Pitch[0] = padding ? int32_t(frame.step[0]) : 0;
            };
            for (int i = 0; i < images.frame_count; ++i) {
                describe(images.images[i], wide[size_t(i)]);
                images.frame_index = i;
                ASSERT_EQ(NOR_VRL_AddOneInputInfo(camera.handle, &padded.info[size_t(i)], &images), ok);
            }
            VrlInputImages output = images;
            describe(output.images[0], wide.back());
            __tag_rect crop;
            ASSERT_EQ(NOR_VRL_Process(camera.handle, nullptr, &output, nullptr, 0, &crop, nullptr, nullptr), ok);
            EXPECT_TRUE(same_pixels(wide.back()(cv::Rect({}, padded.options.size)), expected.picture))
                << hard_copy << ' ' << padding;
            if (padding) {
                EXPECT_EQ(cv::countNonZero(wide.back().colRange(padded.options.size.width, wide.back().cols) != 7), 0);
            }
        }
    }
}

TEST(Process, EveryCameraModeAndFacesInAnyPlaceGiveAPicture) {
    SWEEP();
    const Property orders("neuron_orders", "identity");   // quicker than the network
    const NightBurst burst =
        shoot({.size = {640, 480}, .depth = 10, .ev = {0, 0, 0, -2, -2, -4}, .isp_gain = 2, .face = true});
    const cv::Rect face = burst.scene.face;
    __tag_rect rects[] = {{face.x, face.y, face.br().x, face.br().y},
                          {600, 400, 640, 480},
                          {50, 50, 20, 20},
                          {0, 0, 1, 1},
                          {9, 9, 99, 99}};
    __tag_rect outside = {-5, 0, 40, 4000};
    // The three take turns over the modes: no faces, five rectangles of which one has its right
    // edge left of its left edge, and one that leaves the frame on the left and below. None may
    // make a run fail.
    const VrlFaceInput faces[] = {{0, nullptr, 0}, {5, rects, 1}, {1, &outside, 90}};
    for (size_t i = 0; const CameraMode& mode : camera_modes) {
        const Shot shot = Camera(burst.options.size, mode.mode).take(burst, {.faces = &faces[i++ % 3]});
        EXPECT_EQ(shot.status, ok) << mode.mode;
        const cv::Rect gray = burst.scene.patches[4];
        const cv::Rect inside(gray.tl() + cv::Point(12, 12), gray.br() - cv::Point(12, 12));
        // Two of the four colour sites have 0.32 of the 10-bit full scale, the others 1/1.9 and
        // 1/1.6 of that. The mean is 327.4 · 3.151 / 4, about 258, so 218 to 298 passes.
        EXPECT_NEAR(cv::mean(shot.picture(inside))[0], 1023 * 0.32 * (1 + 1 / 1.9 + 1 + 1 / 1.6) / 4, 40) << mode.mode;
    }
}

TEST(Process, LeavesTheStagesInTheDumpFolderAtLevelFour) {
    const DataFolder dumps("/data/local/tmp/vesperine_console/output");
    NightBurst burst = shoot({.size = {320, 240}});
    const std::vector<cv::Mat1w> before = {burst.frames[1].clone(), burst.frames[2].clone()};
    Camera camera(burst.options.size);
    // Until the level is set back, the checks are EXPECT and not ASSERT: an early return would
    // leave level 4 on for the tests that follow.
    set_log_level(4);
    VrlInputImages images = burst.images();
    for (images.frame_index = 0; images.frame_index < images.frame_count; ++images.frame_index)
        EXPECT_EQ(NOR_VRL_AddOneInputInfo(camera.handle, &burst.info[size_t(images.frame_index)], &images), ok);
    cv::Mat1w picture(burst.options.size);
    images.images[0].pu8Plane[0] = picture.data;
    __tag_rect crop;
    EXPECT_EQ(NOR_VRL_Process(camera.handle, nullptr, &images, nullptr, 0, &crop, nullptr, nullptr), ok);
    set_log_level(0);
    for (const char* const name :
         {"hdr_frames_beforelsc_2", "hdr_frames_afterlsc_0", "hdr_mfnr", "AI_denoise_Out", "fusion_out3_awb_320x240"})
        EXPECT_EQ(std::filesystem::file_size(dumps.path / (std::string(name) + ".raw")), 320u * 240 * 2) << name;

    // The merge before and after the AI denoise lie in the caller's frames 1 and 2.
    NEEDS_DENOISE();
    const cv::Rect patch(burst.scene.patches[4].tl() + cv::Point(6, 6), cv::Size(10, 20));
    const auto noise = [&](const cv::Mat1w& frame) {
        // Two columns further lies the same colour, so in an even patch the difference is noise.
        // Dividing by the level makes frames of different brightness comparable.
        return cv::norm(frame(patch), frame(patch + cv::Point(2, 0))) / cv::norm(frame(patch));
    };
    EXPECT_LT(noise(burst.frames[1]), noise(before[0]));
    EXPECT_LT(noise(burst.frames[2]), noise(burst.frames[1]));
}

TEST(Process, TellsTheCallerWhichFrameIsTheReference) {
    int32_t somewhere = -1;
    Canceller caller{0, 0, nullptr, &somewhere};
    Camera camera(burst().options.size);
    EXPECT_EQ(camera.take(burst(), {.cancel = answer, .user_data = &caller}).status, ok);
    EXPECT_EQ(caller.reference, &camera.handle->init_param.ref_idx);
    EXPECT_GE(*caller.reference, 0);
    EXPECT_LT(*caller.reference, 4);
}

TEST(Handle, AHundredOfThemLeaveNoMemoryAndNoThread) {
    // The first number in statm is the size of the address space in pages. With pages of 4 KB the
    // limit below is about 8 GB, and at 0.35 GB for each handle some 23 leaked working buffers
    // would exceed it.
    const auto mapped = [] {
        long pages = 0;
        std::ifstream("/proc/self/statm") >> pages;
        return pages;
    };
    const auto use = [](int count) { for (int i = 0; i < count; ++i) Camera camera({4000, 3000}); };
    // What is set up once for the whole process is there after these and doesn't count as growth.
    use(3);
    const long before = mapped();
    const int running = threads_not_joined();
    const int held = host::blocks_held();
    use(100);
    // 8 GB: their working buffers have 35 together, heaps of new threads a few.
    EXPECT_LT(mapped() - before, 2'000'000);
    EXPECT_EQ(threads_not_joined(), running);
    EXPECT_EQ(host::blocks_held(), held);
}

TEST(Handle, TwoAtOnceDontDisturbOneAnother) {
    const Shot expected = Camera(burst().options.size).take(burst());
    std::vector<std::future<Shot>> shots;
    for (int i = 0; i < 2; ++i)
        shots.push_back(std::async(std::launch::async, [] { return Camera(burst().options.size).take(burst()); }));
    for (std::future<Shot>& shot : shots) EXPECT_TRUE(same_pixels(shot.get().picture, expected.picture));
}

TEST(Handle, OthersWaitForTheOneAtWork) {
    struct Other {
        Camera camera{{64, 48}};
        NightBurst burst = shoot({.size = {64, 48}});
        VrlInputImages images = burst.images();
        std::atomic<bool> begun = false, done = false;
        std::future<int> status = {};
    } other;
    // At the first question another thread begins a call that takes no time. At the last one it still waits.
    const auto ask = [](int32_t, void*, void* user_data) {
        Other& it = **static_cast<Other**>(user_data);
        EXPECT_FALSE(it.done);
        // The exchange lets one question alone start the call, even if several were asked at the
        // same time.
        if (!it.begun.exchange(true))
            it.status = std::async(std::launch::async, [&it] {
                const int status = NOR_VRL_CorrectImage(it.camera.handle, &it.burst.info[0], &it.images);
                it.done = true;
                return status;
            });
        return 0;
    };
    // The first entry leads the callback to other. The third lies at offset 16, where the library
    // looks for the pointer to the reference's index, and is null so that nothing is written
    // there.
    void* user_data[3] = {&other, nullptr, nullptr};
    Camera camera(burst().options.size);
    EXPECT_EQ(camera.take(burst(), {.cancel = ask, .user_data = user_data}).status, ok);
    EXPECT_EQ(other.status.get(), ok);
}

TEST(Process, AFaceAtTheLowerEdgeCountsWhereRowsAreLeftOut) {
    Camera camera({720, 512});
    ASSERT_EQ(camera.handle->height, 504);
    const NightBurst burst = shoot({.size = {720, 512}});
    // The handle works on 504 of the 512 rows, but a face is measured against the whole frame: a
    // bottom of 512 still counts, and 513 is outside and dropped.
    for (const auto& [bottom, faces] : {std::pair(512, 1), {513, 0}}) {
        __tag_rect rect = {300, 400, 400, bottom};
        const VrlFaceInput input = {1, &rect, 0};
        EXPECT_EQ(camera.take(burst, {.faces = &input}).status, ok);
        EXPECT_EQ(camera.handle->init_param.faces.count, faces) << bottom;
    }
}

TEST(Process, TheCallersSharpnessMakesEdgesSteeper) {
    // Without noise, shift and rotation the differences between columns come from the texture
    // itself, so a change in them is due to the sharpness.
    const NightBurst burst = shoot({.size = {640, 480}, .shift = 0, .rotation = 0, .noise = false});
    double steepness[2];
    for (const int i : {0, 1}) {
        VrlTuningBlock tuning = {};
        tuning.magic = VRL_TUNING_MAGIC;
        tuning.sharpness = 100 * i;
        const Shot shot = Camera(burst.options.size).take(burst, {.tuning = &tuning});
        EXPECT_EQ(shot.status, ok);
        const cv::Rect texture = burst.scene.texture;      // two columns away lies the same colour
        steepness[i] =
            cv::norm(shot.picture(texture), shot.picture(texture + cv::Point(2, 0)), cv::NORM_L1) / texture.area();
    }
    EXPECT_GT(steepness[1], 1.05 * steepness[0]);
}
