// The AI denoise on the GPU, alone and in split mode.
#include <gtest/gtest.h>

#include "ai/denoiser.h"
#include "engine/opencl/entry_points.h"
#include "engine/opencl/opencl.h"
#include "support/needs_denoise.h"
#include "support/night_burst.h"
#include "support/without_opencl.h"

namespace {
constexpr int white = 16383;
// Close to white, neighbouring half floats lie 2^-11 apart, which is 8 codes of 14 bits, so an
// exact return can't be asked for.
constexpr int half_precision = 14;         // codes of 14 bits, there and back
// A tile covers 1088 samples, so a width of 1200 takes two columns of tiles, and the 12 rows
// beyond 1088 add a second row of them.
const cv::Size small = {1000, 800}, two_tiles = {1200, 1088}, four_tiles = {1200, 1100};

// What the set-up never asks for.
void set_up_again(Denoiser& denoiser, bool svm, bool signed_samples = false) {
    // A failed assertion leaves this helper but not the test that called it. It stands first
    // because the next line follows handle->burst.
    ASSERT_EQ(denoiser.prepared, ok);
    AIDenoiseHandle::Burst& burst = *denoiser.handle->burst;
    // The two flags have to be in place when Ocl_Init runs, so the set-up is released, changed and
    // made again with the same net and noise.
    ASSERT_EQ(Ocl_Release(*burst.ocl), ok);
    burst.ocl->svm = svm;
    burst.ocl->signed_samples = signed_samples;
    ASSERT_EQ(Ocl_Init(*burst.ocl, denoiser.handle->gpu_net.net(), burst.noise.data()), ok);
}

cv::Mat1w denoised(Denoiser& denoiser, const cv::Mat1w& frame) {
    cv::Mat1w result = frame.clone();
    EXPECT_EQ(denoiser.run(result), ok);
    return result;
}

// Adds the first input times zero to the second. The result is the second input alone, while the
// first still has a use in the graph.
ops::Blobs net_of_the_second_input() {
    ops::NetBuilder b(ops::DataType::f16);
    const ops::Tensor first = b.input({1, 4, tile_side, tile_side}), second = b.input({1, 4, tile_side, tile_side});
    b.output(ops::eltwise(b, {ops::scale(b, first, std::vector(4, 0.0f)), second}, ops::Combine::sum));
    return b.finish(ops::Backend::opencl);
}

// Counts down the caller's number and cancels on the call that brings it to 0. Starting from 1,
// that is the first call; starting from more than there are calls, it doesn't happen.
int cancel_at_zero(int32_t, void*, void* count) { return --*static_cast<int*>(count) == 0 ? cancelled : ok; }

// Leaves the log of many failures out of the test's.
struct Quiet {
    // Google Test allows one capture of stderr at a time, so a Quiet can't be nested in another or
    // in a test's own capture.
    Quiet() { testing::internal::CaptureStderr(); }
    ~Quiet() { testing::internal::GetCapturedStderr(); }
};
}

TEST(GpuDenoise, AnIdentityNetReturnsTheFrame) {
    NEEDS_OPENCL();
    const ClReference runtime;
    for (const auto& [size, svm] : {std::pair(four_tiles, true), {four_tiles, false}, {small, true}}) {
        Denoiser denoiser(gpu_params(size), scaling_net());
        set_up_again(denoiser, svm);
        for (int bayer = ai_bggr; bayer <= ai_quad_gbrg; ++bayer)
            for (const bool gains : {false, true}) {
                denoiser.param.bayer = bayer;
                denoiser.param.red_gain = gains ? 2 : 1;
                denoiser.param.blue_gain = gains ? 1.5f : 1;
                // With gains the samples stay below 8191, so even red, doubled, isn't clipped and
                // the gain can be taken back in full.
                const cv::Mat1w frame = random_frame(size, gains ? white / 2 : white + 1);
                // A black patch, which has to come back as exact zeros: the tolerance that holds
                // for the other samples isn't granted to it.
                frame(cv::Rect(100, 100, 8, 8)) = 0;
                const cv::Mat1w result = denoised(denoiser, frame);
                EXPECT_LE(largest_difference(result, frame), half_precision) << size << svm << bayer << gains;
                EXPECT_EQ(cv::norm(result, cv::NORM_INF, frame == 0), 0);
            }
    }
}

TEST(GpuDenoise, GainsClipEachColourWhereTheNeuralRuntimeDoes) {
    NEEDS_OPENCL();
    const cv::Mat1w frame = random_frame(small, 65536);   // beyond the depth too
    Denoiser gpu(gpu_params(small), scaling_net()), unit(params(small), "identity");
    const struct { int bayer; uint32_t in, out; } cases[] = {
        {ai_grbg, 14, 14}, {ai_quad_gbrg, 16, 12}, {ai_bggr, 15, 16}};
    for (const auto& [bayer, in, out] : cases) {
        // Both roads get the same parameters, and the neural runtime's result serves as the
        // reference, clipping included.
        for (AIDenoiseParam* const param : {&gpu.param, &unit.param}) {
            param->bayer = bayer;
            param->input_depth = in;
            param->output_depth = out;
            param->red_gain = 2;
            param->blue_gain = 1.5f;
        }
        // The tolerance is 1/1024 of the output's range: 16 codes for 14 bits, 4 for 12 and 64 for
        // 16.
        EXPECT_LE(largest_difference(denoised(gpu, frame), denoised(unit, frame)), 1 << (out - 10)) << bayer;
    }
}

TEST(GpuDenoise, TheNetSeesRedFirst) {
    NEEDS_OPENCL();
    const cv::Mat1w frame = random_frame(four_tiles) * 0.9 + 1000;
    // Multiplies the first channel by zero, so red vanishes from the result just if it's what the
    // net sees first.
    Denoiser denoiser(gpu_params(frame.size()), scaling_net({0, 1, 1, 1}));
    for (int bayer = ai_bggr; bayer <= ai_quad_gbrg; ++bayer) {
        denoiser.param.bayer = bayer;
        const cv::Mat1w result = denoised(denoiser, frame), expected = without_red(frame, bayer);
        EXPECT_LE(largest_difference(result, expected), half_precision) << bayer;
        EXPECT_EQ(cv::norm(result, cv::NORM_INF, expected == 0), 0) << bayer;
    }
}

TEST(GpuDenoise, SomeModelsSeeGreenFirst) {
    NEEDS_OPENCL();
    const ClReference runtime;
    const cv::Mat1w frame = random_frame(two_tiles) * 0.9 + 1000;
    for (const int model : {3451, 3364}) {
        AIDenoiseParam param = gpu_params(frame.size());
        param.iModelindex = model;
        // Both networks clear their second channel, which is red when green comes first. With red
        // first they would clear another colour and the comparison would fail.
        Denoiser gpu(param, scaling_net({1, 0, 1, 1})), unit(params(frame.size()), "identity clear=1");
        // The unit's handle gets its model number after it was made; the order of its channels has
        // to follow that number at the next run.
        unit.handle->model = model;
        gpu.param.blue_gain = unit.param.blue_gain = 2;        // which clips half of the blue samples
        for (const int bayer : bayer_codes) {
            gpu.param.bayer = unit.param.bayer = bayer;
            const int opposite = bayer ^ 1;                    // the order whose red lies where this one's blue does
            cv::Mat1w expected = without_red(frame, bayer);
            // No sample of the frame is below 1000, so the zeros of the opposite order mark where
            // blue lies. Blue samples above 8191 are clipped by the gain of 2 and come back as
            // 8191 when it's taken out again.
            expected.setTo(white / 2, (without_red(frame, opposite) == 0) & (frame > white / 2));
            for (Denoiser* const road : {&gpu, &unit})
                EXPECT_LE(largest_difference(denoised(*road, frame), expected), half_precision) << model << bayer;
        }
    }
}

TEST(GpuDenoise, SignedSamplesKeepTheirSign) {
    NEEDS_OPENCL();
    cv::Mat1s frame(small);
    // Half of the range on either side of zero leaves room for the red gain of 2.
    cv::RNG(7).fill(frame, cv::RNG::UNIFORM, -white / 2, white / 2);
    Denoiser denoiser(gpu_params(small), scaling_net());
    denoiser.param.red_gain = 2;
    set_up_again(denoiser, true, true);
    const cv::Mat result = retyped(denoised(denoiser, retyped(frame, CV_16UC1)), CV_16SC1);
    EXPECT_LE(largest_difference(result, frame), half_precision);
    // The tolerance alone would let a small sample change its sign: -5 that returns as 5 is off by
    // just 10.
    EXPECT_EQ(largest_difference(result < 0, frame < 0), 0);
}

TEST(GpuDenoise, TheNetSeesLightAboveBlack) {
    NEEDS_OPENCL();
    constexpr int black = 1024;
    const cv::Mat1w frame = random_frame(small);
    Denoiser denoiser(gpu_params(small), scaling_net(std::vector(4, 0.5f)));
    ASSERT_EQ(denoiser.prepared, ok);
    // These fields are changed after the set-up and nothing is set up again, so each run has to
    // read them afresh.
    OclParam& ocl = *denoiser.handle->burst->ocl;
    ocl.black = black;
    for (const bool use_pow : {true, false}) {
        ocl.use_pow = use_pow;
        // The net halves what it sees. With the power, that leaves 0.5^2.2 = 0.218 of the light: a
        // sample of 11024 has 10000 above black and returns as 2176 + 1024 = 3200. Samples under
        // black count as no light and are expected at black itself.
        const cv::Mat1w light = frame - black, expected = light * std::pow(0.5, use_pow ? 2.2 : 1) + black;
        EXPECT_LE(largest_difference(denoised(denoiser, frame), expected), half_precision) << use_pow;
    }
}

TEST(GpuDenoise, TheStrengthMapLiesOverTheFrame) {
    NEEDS_OPENCL();
    const ClReference runtime;
    for (const cv::Size size : {four_tiles, small}) {
        // One cell covers 2 x 2 samples. A row of the map has at least tile_side cells, even where
        // half of the frame's width is less.
        cv::Mat1b map(size.height / 2, std::max(size.width / 2, tile_side));
        cv::RNG(3).fill(map, cv::RNG::UNIFORM, 0, 101);
        AIDenoiseParam param = gpu_params(size);
        param.iModelindex = size == small ? 34513 : 34517;
        Denoiser denoiser(param, net_of_the_second_input());
        cv::Mat1w frame = random_frame(size);
        // These models have a second input, and a run without a map to fill it is refused.
        EXPECT_EQ(denoiser.run(frame), bad_argument);
        denoiser.param.strength_map = map.data;
        for (int bayer = ai_bggr; bayer <= ai_quad_gbrg; ++bayer) {
            // Finds the cell of a sample along one axis. In a plain pattern, samples 0 to 3 belong
            // to cells 0, 0, 1, 1. In a quad pattern neighbours of one colour go to different
            // cells, which gives 0, 1, 0, 1, and the next four start at cell 2.
            const auto cell = [&](int at) { return bayer > ai_gbrg ? at / 4 * 2 + at % 2 : at / 2; };
            cv::Mat1f expected(size);
            for (int y = 0; y < size.height; ++y)
                for (int x = 0; x < size.width; ++x) expected(y, x) = map(cell(y), cell(x)) / 100.0f;
            denoiser.param.bayer = bayer;
            const cv::Mat1w shown = denoised(denoiser, frame);
            expected.setTo(0, expected < 0.025);   // less than a few codes
            EXPECT_LT(cv::norm(displayed(shown), expected, cv::NORM_INF, expected > 0), 0.004) << size << bayer;
            // The dark cells are judged in codes instead. The brightest of them is 0.02, and
            // 0.02^2.2 * 16383 is about 3.
            EXPECT_LE(cv::norm(shown, cv::NORM_INF, expected == 0), 3) << size << bayer;
        }
    }
}

TEST(GpuDenoise, AllRoadsGiveTheSameFrame) {
    NEEDS_OPENCL();
    NEEDS_DENOISE();
    const ClReference runtime;
    const cv::Size size = {1600, 1600};    // four tiles, each with a large part of its own
    const cv::Mat1w noisy = shoot({.size = size, .pattern = 1, .ev = {0}, .sensor_gain = 48}).frames[0] - 1024;
    for (const int add_noise : {0, 1}) {
        // Runs the noisy frame on a new denoiser and also checks that `use_hta` led to the
        // expected mode, so that no road is silently compared with itself.
        const auto through = [&](int use_hta, AIDenoiseHandle::WorkMode mode) {
            AIDenoiseParam param = gpu_params(noisy.size(), ai_grbg, use_hta);
            param.iAdd_noise = add_noise;
            Denoiser denoiser(param);
            EXPECT_EQ(denoiser.handle->work_mode, mode);
            return denoised(denoiser, noisy);
        };
        const cv::Mat1w unit = through(2, AIDenoiseHandle::on_npu);
        for (const auto mode : {AIDenoiseHandle::on_gpu, AIDenoiseHandle::split}) {
            const std::string name = "mode_" + std::to_string(mode) + "_noise_" + std::to_string(add_noise);
            SCOPED_TRACE(name);
            // For these two modes the enumerator's value is also the value of iUse_hta that asks
            // for it.
            const cv::Mat1w result = through(mode, mode);
            const double agreement = cv::PSNR(result, unit, white), largest = largest_difference(result, unit);
            RecordProperty(name, std::to_string(agreement) + " dB, " + std::to_string(largest));
            EXPECT_GE(agreement, 68);   // another grain would leave less
            EXPECT_LE(largest, 80);
            // The unit's road has no seams. The frame is flipped from left to right.
            constexpr int seam = 2 * (tile_step + tile_overlap / 2);
            const cv::Mat1f difference = cv::Mat1f(result) - cv::Mat1f(unit);
            // The unit's result is subtracted first, so the picture's own contrast drops out. What
            // remains is the jump in mean level between the two lines before a seam and the two
            // after it, which must stay under one code.
            const auto step = [](const cv::Mat& a, const cv::Mat& b) { return std::abs(cv::mean(a - b)[0]); };
            // Because of the flip, the seam between columns is measured from the right edge.
            const int x = noisy.cols - seam;
            EXPECT_LT(step(difference.rowRange(seam - 2, seam), difference.rowRange(seam, seam + 2)), 1);
            EXPECT_LT(step(difference.colRange(x - 2, x), difference.colRange(x, x + 2)), 1);
        }
    }
}

TEST(GpuDenoise, InSplitModeTheGpuTakesTheLastTiles) {
    NEEDS_OPENCL();
    // The frame itself has no zeros. As the GPU's net clears red and the unit's doesn't, zeros in
    // the result show which of the two made a tile.
    const cv::Mat1w frame = random_frame(four_tiles) * 0.9 + 1000;
    Denoiser denoiser(gpu_params(frame.size(), ai_rggb, 1), "identity");
    const ops::Blobs net = scaling_net({0, 1, 1, 1});
    // Puts a net that clears red in place of the one the denoiser was created with.
    ASSERT_EQ(AIDenoise_CreateGpuNet(net.graph, net.weights, denoiser.handle->gpu_net), ok);
    // The lower tiles start at the middle of the overlap between the two rows of tiles.
    const cv::Range lower(2 * (tile_step + tile_overlap / 2), frame.rows);
    const cv::Mat1w result = denoised(denoiser, frame), expected = without_red(frame, ai_rggb);
    EXPECT_LE(largest_difference(result.rowRange(lower), expected.rowRange(lower)), half_precision);
    EXPECT_EQ(cv::countNonZero(result.rowRange(0, lower.start) == 0), 0);

    // Starts the count of OpenCL calls anew. After one undisturbed run the second fail_call(0)
    // returns how many it made, which is the number of rounds below.
    test_opencl::fail_call(0);
    denoised(denoiser, frame);
    const int calls = test_opencl::fail_call(0);
    const Quiet quiet;
    for (int n = 1; n <= calls; ++n) {
        cv::Mat1w again = frame.clone();
        test_opencl::fail_call(n);
        EXPECT_NE(denoiser.run(again), ok) << n << " of " << calls;
        // One failed call on the GPU voids the whole frame, the unit's tiles included.
        EXPECT_EQ(largest_difference(again, frame), 0) << n << " of " << calls;
    }
    test_opencl::fail_call(0);
    // The denoiser has to recover from the failures so fully that its result is the earlier one to
    // the bit.
    EXPECT_EQ(largest_difference(denoised(denoiser, frame), result), 0);
}

TEST(GpuDenoise, WithoutOpenClOnlyTheInstancesWork) {
    const WithoutOpenCl none;
    const cv::Mat1w frame = random_frame(two_tiles) * 0.9 + 1000;
    // Asked for the GPU alone, creation fails and the set-up then finds nothing to work with. In
    // split mode, below, the missing GPU is no error: the unit takes all tiles.
    const Denoiser alone(gpu_params(frame.size()));
    EXPECT_EQ(alone.created, 1001);
    EXPECT_EQ(alone.prepared, not_set_up);
    Denoiser split(gpu_params(frame.size(), ai_rggb, 1), "identity clear=0");
    EXPECT_EQ(split.handle->work_mode, AIDenoiseHandle::on_npu);
    // Compares where the zeros are and not the values: exactly the red samples may be zero, also
    // in the tile that the GPU would have taken.
    EXPECT_EQ(largest_difference(denoised(split, frame) == 0, without_red(frame, ai_rggb) == 0), 0);
}

TEST(GpuDenoise, RunsOnEveryGpuThatKeepsTensorsInBuffers) {
    NEEDS_OPENCL();
    const test_opencl::Disguise::Texts gpus[] = {
        {"ARM", "Mali-G77", "v1.r44p1"}, {"ARM", "Mali-G78", "v1.r45p0"}, {"Arm", "Mali-X1"}, {"HUAWEI"}};
    const cv::Mat1w frame = random_frame(small);
    for (const auto& gpu : gpus) {
        SCOPED_TRACE(gpu.vendor + gpu.name);
        // Declared before the denoiser, so it's in force from the creation to the release.
        const test_opencl::Disguise disguise(gpu);
        Denoiser denoiser(gpu_params(small), scaling_net({0, 1, 1, 1}));
        EXPECT_LE(largest_difference(denoised(denoiser, frame), without_red(frame, ai_rggb)), half_precision);
    }
}

TEST(GpuDenoise, AnUnknownGpuWithImagesIsRefused) {
    NEEDS_OPENCL();
    const test_opencl::Disguise disguise({"QUALCOMM", "", "Adreno(TM) 830"});
    ops::NetBuilder b(ops::DataType::f16);
    b.output(b.input({1, 4, tile_side, tile_side}));
    // The capture starts before the denoiser is made, so a message from either creation or set-up
    // is caught.
    testing::internal::CaptureStderr();
    const Denoiser denoiser(gpu_params(small), b.finish(ops::Backend::opencl));
    EXPECT_NE(testing::internal::GetCapturedStderr().find("cannot find binary: arm64"), std::string::npos);
    EXPECT_EQ(denoiser.created, ok);
    // The refusal comes in the set-up, where the kernels are needed; creating the handle still
    // succeeds.
    EXPECT_EQ(denoiser.prepared, -1);
}

TEST(GpuDenoise, CanBeCancelledAtAnyTile) {
    NEEDS_OPENCL();
    const cv::Mat1w frame = random_frame(four_tiles);
    Denoiser denoiser(gpu_params(frame.size(), ai_bggr), scaling_net({0, 1, 1, 1}));
    for (const int cancels_at : {1, 2, 3, 4, 5}) {
        int count = cancels_at;
        cv::Mat1w result = frame.clone();
        const bool in_time = cancels_at <= 4;
        // There are four tiles and a question for each. Cancelling at the fourth still has to
        // leave the frame untouched, though others were asked about before; starting from 5, the
        // run completes.
        EXPECT_EQ(denoiser.run(result, cancel_at_zero, &count), in_time ? cancelled : ok);
        if (in_time) EXPECT_EQ(largest_difference(result, frame), 0);
        else EXPECT_LE(largest_difference(result, without_red(frame, ai_bggr)), half_precision);
    }
}

TEST(GpuDenoise, AFailedCallInARunLeavesTheFrame) {
    NEEDS_OPENCL();
    const cv::Mat1w frame = random_frame(two_tiles);
    for (const bool svm : {true, false}) {
        Denoiser denoiser(gpu_params(frame.size(), ai_gbrg), scaling_net({0, 1, 1, 1}));
        set_up_again(denoiser, svm);
        // The denoiser's own result is the reference here, not without_red(), because the rounds
        // below allow no difference at all.
        const cv::Mat1w right = denoised(denoiser, frame);
        test_opencl::fail_call(0);
        denoised(denoiser, frame);
        const int calls = test_opencl::fail_call(0);
        const Quiet quiet;
        for (int n = 1; n <= calls; ++n) {
            cv::Mat1w result = frame.clone();
            test_opencl::fail_call(n);
            const int status = denoiser.run(result);
            // With shared memory the last call of a run is an unmap, when the frame has already
            // been written. Its failure isn't reported, and the frame must be the right one.
            const bool last_unmap = svm && n == calls;
            EXPECT_EQ(status == ok, last_unmap) << n << " of " << calls;
            EXPECT_EQ(largest_difference(result, status ? frame : right), 0) << n << " of " << calls;
        }
        test_opencl::fail_call(0);
        EXPECT_EQ(largest_difference(denoised(denoiser, frame), right), 0);
    }
    // The denoisers are gone by now and this test holds no reference to the runtime, so not a
    // single object may be left.
    EXPECT_EQ(test_opencl::objects(), 0);
}

// The first run also binds the net's kernels.
TEST(GpuDenoise, AFailedCallInTheFirstRunSpoilsNoLaterOne) {
    NEEDS_OPENCL();
    const ClReference runtime;
    const ops::Blobs net = scaling_net({0, 1, 1, 1});
    // tile_side counts cells of two samples, so this frame fills exactly one tile.
    const cv::Mat1w frame = random_frame({2 * tile_side, 2 * tile_side}), right = without_red(frame, ai_rggb);
    const Quiet quiet;
    for (int n = 1;; ++n) {
        // A new denoiser in each round makes its run a first one. It's made before the failure is
        // armed, so the calls of creation and set-up don't count.
        Denoiser denoiser(gpu_params(frame.size()), net);
        cv::Mat1w result = frame.clone();
        test_opencl::fail_call(n);
        const int status = denoiser.run(result);
        if (test_opencl::fail_call(0) < n) break;
        // A failed run must leave the frame exactly as it was. One that still reports ok, in spite
        // of the failed call, has to deliver the right result.
        EXPECT_LE(largest_difference(result, status ? frame : right), status ? 0 : half_precision) << n;
        EXPECT_LE(largest_difference(denoised(denoiser, frame), right), half_precision) << n;
    }
}

TEST(GpuDenoise, AFailedCallWhileTheNetIsMadeLeavesNothingBehind) {
    NEEDS_OPENCL();
    const ClReference runtime;
    const AIDenoiseParam param = gpu_params(small);
    EXPECT_EQ(Denoiser(param).created, ok);    // the runtime keeps its programs
    // Taken after one denoiser has come and gone, so what the runtime keeps for later is part of
    // the baseline and doesn't look like a leak.
    const int objects = test_opencl::objects(), blocks = host::blocks_held();
    const Quiet quiet;
    int refused = 0;
    for (int n = 1;; ++n) {
        AIDenoiseHandle* handle = nullptr;
        test_opencl::fail_call(n);
        const int status = AIDenoise_Init(&handle, &param);
        const bool has_failed = test_opencl::fail_call(0) >= n;
        refused += status != ok;
        // Init sets a handle even when the GPU's net can't be made. That is why it's followed here
        // and released below whatever the status.
        EXPECT_EQ(handle->gpu_net.net() != nullptr, status == ok) << n;
        AIDenoise_Uninit(handle, &param);
        EXPECT_EQ(test_opencl::objects(), objects) << n;
        EXPECT_EQ(host::blocks_held(), blocks) << n;
        if (!has_failed) break;
    }
    EXPECT_GT(refused, 10);
}

TEST(GpuDenoise, AFailedCallInSetUpOrReleaseLeavesNothingBehind) {
    NEEDS_OPENCL();
    cv::Mat1w frame = random_frame(small);
    Denoiser denoiser(gpu_params(small), scaling_net());
    // The set-up made by the constructor is released, so the baseline has none and each round
    // below can make and release its own.
    ASSERT_EQ(AIDenoise_GPUPrePostUninit(nullptr, denoiser.handle, &denoiser.param), ok);
    const int objects = test_opencl::objects(), blocks = host::blocks_held();
    const Quiet quiet;
    for (int n = 1;; ++n) {
        test_opencl::fail_call(n);
        const int prepared = AIDenoise_GPUPrePostInit(nullptr, denoiser.handle, &denoiser.param);
        if (prepared) {
            EXPECT_EQ(denoiser.run(frame), not_set_up) << n;
        }
        // Holds the set-up's failure or else the release's. A release that meets a failed call has
        // to report it and still free everything, as the next two checks demand.
        const int status = prepared ? prepared : AIDenoise_GPUPrePostUninit(nullptr, denoiser.handle, &denoiser.param);
        EXPECT_EQ(test_opencl::objects(), objects) << n;
        EXPECT_EQ(host::blocks_held(), blocks) << n;
        // Leaves before the last check, because in a round without a failure the status is ok.
        if (test_opencl::fail_call(0) < n) break;
        EXPECT_TRUE(status == CL_OUT_OF_RESOURCES || status == -1) << n << ": " << status;
    }
}

TEST(GpuDenoise, AFailedAllocationLeavesNothingBehind) {
    NEEDS_OPENCL();
    const ClReference runtime;
    const ops::Blobs net = net_of_the_second_input();
    const cv::Mat1w frame = random_frame(small);
    // A map full of 100 makes this net answer with full light everywhere, so a finished run can't
    // be mistaken for an untouched frame.
    const cv::Mat1b map(tile_side, tile_side, 100);
    AIDenoiseParam param = gpu_params(small);
    param.iModelindex = 34513;
    param.strength_map = map.data;
    {
        Denoiser first(param, net);   // the runtime keeps its programs
        denoised(first, frame);
    }
    const int objects = test_opencl::objects(), blocks = host::blocks_held();
    for (int n = 1;; ++n) {
        cv::Mat1w result = frame.clone();
        host::fail_allocation(n);
        int status;
        {
            Denoiser denoiser(param, net);
            // The first step that fails gives the status, and the later ones aren't tried.
            status = denoiser.created ? denoiser.created : denoiser.prepared ? denoiser.prepared : denoiser.run(result);
            // Creation reports a lack of memory with the engine's own status, the set-up and the
            // run with no_memory.
            EXPECT_TRUE(status == ok || status == (denoiser.created ? int{tarn_no_room} : no_memory)) << n;
        }
        EXPECT_EQ(test_opencl::objects(), objects) << n;
        EXPECT_EQ(host::blocks_held(), blocks) << n;
        EXPECT_EQ(largest_difference(result, frame) == 0, status != ok) << n;
        const bool has_failed = host::fail_allocation(0) >= n;
        // On this road no failed allocation may go unnoticed. In split mode, below, one may cost
        // no more than the GPU's help.
        EXPECT_EQ(status != ok, has_failed) << n;
        if (!has_failed) break;
    }
}

TEST(GpuDenoise, AFailedAllocationInSplitModeLeavesNothingBehind) {
    NEEDS_OPENCL();
    const ClReference runtime;
    const AIDenoiseParam param = gpu_params(two_tiles, ai_rggb, 1);
    const cv::Mat1w frame = random_frame(two_tiles);
    {
        Denoiser first(param, "identity");     // the runtime keeps its programs
        denoised(first, frame);
    }
    const int objects = test_opencl::objects(), blocks = host::blocks_held();
    int without_gpu = 0;
    for (int n = 1;; ++n) {
        host::fail_allocation(n);
        {
            Denoiser denoiser(param, "identity");
            // When the GPU's part can't be had for lack of memory, the denoiser is still set up
            // and works on the unit alone. Such rounds are counted and not run.
            without_gpu += denoiser.prepared == ok && denoiser.handle->work_mode == AIDenoiseHandle::on_npu;
            if (denoiser.prepared == ok && denoiser.handle->work_mode == AIDenoiseHandle::split) {
                cv::Mat1w result = frame.clone();
                const int status = denoiser.run(result);
                EXPECT_TRUE(status == ok || status == no_memory) << n << ": " << status;
                EXPECT_EQ(largest_difference(result, frame) == 0, status != ok) << n;
            }
        }
        EXPECT_EQ(test_opencl::objects(), objects) << n;
        EXPECT_EQ(host::blocks_held(), blocks) << n;
        if (host::fail_allocation(0) < n) break;
    }
    // Shows that the sweep did reach that fallback.
    EXPECT_GT(without_gpu, 0);
}
