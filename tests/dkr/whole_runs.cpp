// Bursts through the whole pipeline, with the settings that the exported functions don't offer.
#include "dkr/correct_image.h"
#include "dkr/pipeline.h"
#include "dkr/tuning.h"
#include "support/sweep.h"

namespace {
const std::vector<float> usual_ev = ShootOptions().ev;

// With the tuning that the library picks for the burst, which doesn't brighten it at a gain of 16 or less.
cv::Mat1w picture(const NightBurst& burst, PipelineOptions options = {}) {
    options.size = burst.options.size;
    // select_tuning counts the gain in hundredths: a sensor_gain of 4 is passed as 400.
    select_tuning(&options.tuning, nullptr, 100 * burst.options.sensor_gain);
    cv::Mat1w result;
    EXPECT_EQ(Pipeline(options).run(burst, result), ok);
    return result;
}

double level(const cv::Mat1w& frame, cv::Rect patch) { return cv::mean(frame(inside(patch)))[0]; }

double relative_noise(const cv::Mat1w& frame, cv::Rect patch) {
    return grain(frame, inside(patch)) / level(frame, patch);
}

const cv::Mat1w& ordinary() {
    // The static makes the pipeline run once, on first use. Later comparisons take the kept
    // picture.
    static const cv::Mat1w result = picture(shoot());
    return result;
}

void expect_linear_fusion(int mode, int ai_workmode, const std::vector<float>& ev) {
    SCOPED_TRACE(testing::Message() << "mode " << mode << ", " << ai_workmode << ", " << testing::PrintToString(ev));
    const NightBurst burst = shoot({.ev = ev});
    const cv::Mat1w result = picture(burst, {.camerastate = 3, .cameramode = mode, .ai_workmode = ai_workmode});
    // Black has to go before the noise is divided by the level: a grain of 10 on a level of 200 is
    // 5%, but with 800 of black underneath it would pass for 1%.
    const cv::Mat1w one_frame = burst.frames[0] - burst.info[0].blackLevel[0];
    for (size_t i = 0; i < 4; ++i) {
        const cv::Rect patch = burst.scene.patches[i];
        EXPECT_NEAR(level(result, patch) / level(ordinary(), patch), 1.55, 0.15) << i;
        EXPECT_LE(relative_noise(result, patch), 0.75 * relative_noise(one_frame, patch)) << i;
    }
    const cv::Rect lamp = burst.scene.lamp;
    // core is the middle quarter of the lamp each way, as 3/8 + 1/4 + 3/8 = 1, and ring is a strip
    // near the left edge in the same rows. In a lamp 80 wide they span columns 30 to 49 and 8 to
    // 15.
    const cv::Rect core(lamp.tl() + cv::Point(lamp.size() * 3 / 8), lamp.size() / 4);
    const cv::Rect ring(lamp.x + lamp.width / 10, core.y, lamp.width / 10, core.height);
    EXPECT_LE(cv::mean(result(core))[0], 0.6 * cv::mean(result(ring))[0]);
}
}

TEST(WholeRun, TheLinearFusionLiftsShadowsAndKeepsTheLamp) { expect_linear_fusion(1651, 0, usual_ev); }

TEST(WholeRun, SoItDoesInOtherModesAndOnShortBursts) {
    SWEEP();
    for (const int mode : {1, 1660, 1651})
        for (const int ai_workmode : {1, 0})
            for (const std::vector<float>& ev : {usual_ev, {0, 0, -2, -4}, {0, 0, -3}})
                expect_linear_fusion(mode, ai_workmode, ev);
}

// As on many sensors. A digital gain multiplies whatever black the merge doesn't know of.
TEST(WholeRun, BlackLevelsMayDifferFromColourToColourAndFromFrameToFrame) {
    const NightBurst even = shoot({.pattern = QBP_GBRG, .sensor_gain = 4, .isp_gain = 4});
    NightBurst uneven = even;
    for (int i = 0; i < int(even.frames.size()); ++i) {
        // From frame to frame the first site gets 0, 16, 32 and then 0 again, the others a fixed
        // amount.
        const cv::Mat1s more = (cv::Mat1s(2, 2) << i % 3 * 16, 16, 16, -16);       // 16: one level of 10 bits
        // Black levels are stored by colour, not by place in the 2 x 2 cell, hence the lookup. The
        // pixels get the same amounts below, so that the picture above black stays as it was.
        for (int site = 0; site < 4; ++site)
            uneven.info[size_t(i)].blackLevel[channel_at(QBP_GBRG, site)] += more(row_of(site), column_of(site));
        // A new matrix for each frame, because uneven starts out sharing its pixels with even, and
        // writing in place would alter both.
        cv::Mat1w raised;
        // 384 x 512 copies of the cell make 768 rows of 1024 pixels. The output type has to be
        // named because the two inputs differ in theirs.
        cv::add(even.frames[size_t(i)], cv::repeat(more, 384, 512), raised, cv::noArray(), CV_16U);
        cv::min(raised, 16383, raised);
        uneven.frames[size_t(i)] = raised;
    }
    const cv::Rect patch = inside(even.scene.patches[0]);
    const auto levels = [&](const NightBurst& burst) {                            // of the four sites
        // The clone makes the patch contiguous, which reshape needs to change the number of rows.
        // Each new row holds two old ones as pairs: for a width of 8, pairs 0 to 3 come from the
        // upper row and 4 to 7 from the lower, and the two channels are the even and odd columns.
        const cv::Mat cells = picture(burst, {.ai_workmode = 0})(patch).clone().reshape(2, patch.height / 2);
        const cv::Scalar upper = cv::mean(cells.colRange(0, patch.width / 2));
        const cv::Scalar lower = cv::mean(cells.colRange(patch.width / 2, patch.width));
        return cv::Scalar(upper[0], upper[1], lower[0], lower[1]);
    };
    const cv::Scalar expected = levels(even), found = levels(uneven);
    for (int site = 0; site < 4; ++site) EXPECT_NEAR(found[site] / expected[site], 1, 0.02) << site;
}

TEST(WholeRun, OtherSettingsOfTheDemosaicFusionKeepItsBrightness) {
    SWEEP();
    const NightBurst burst = shoot(), on_tripod = shoot({.ev = {-4, -4, -2, -2, 0, 0}, .shift = 0, .rotation = 0});
    const cv::Mat1w results[] = {picture(on_tripod, {.camerastate = 1}), picture(burst, {.ai_workmode = 0}),
                                 picture(burst, {.ai_workmode = 2}), picture(burst, {.enable_inputgic = true})};
    for (size_t run = 0; run < std::size(results); ++run)
        for (size_t i = 0; i < 5; ++i) {
            // A tripod's burst keeps the noise of a single frame, which lifts the darkest patch.
            const double tolerance = run == 0 && i == 0 ? 0.04 : 0.03;
            const cv::Rect patch = burst.scene.patches[i];
            EXPECT_NEAR(level(results[run], patch) / level(ordinary(), patch), 1, tolerance) << run << ' ' << i;
        }
}

TEST(WholeRun, MoreFramesOfTheDarkestExposureDoNoHarm) {
    SWEEP();
    const auto burst = [](size_t more) {
        std::vector<float> ev = usual_ev;
        ev.resize(ev.size() + more, ev.back());
        return shoot({.ev = ev, .sensor_gain = 4});
    };
    const cv::Mat1w with_one = picture(burst(0)), with_three = picture(burst(2));
    // One extra frame must leave the picture exactly the same. With two, the grain may move by
    // 10%.
    EXPECT_EQ(cv::norm(picture(burst(1)), with_one, cv::NORM_INF), 0);
    for (const cv::Rect& patch : burst(0).scene.patches)
        EXPECT_NEAR(grain(with_three, inside(patch)) / grain(with_one, inside(patch)), 1, 0.1) << patch;
}

TEST(WholeRun, TwoExposuresAreTooFewForTheDemosaicFusionAndOneFrameComesBack) {
    constexpr int mode = 515;              // leaves some of the lens shading at such a gain
    constexpr float isp_gain = 2;
    NightBurst burst = shoot(
        {.size = {64, 48}, .ev = {-3, -3, -3, -3, 0, 0}, .isp_gain = isp_gain, .shift = 0, .rotation = 0});
    cv::Mat1w result;
    // A tripod's burst is shorter by the time that it is refused.
    for (const auto& [camerastate, frame] : {std::pair(0, 5), {1, 3}, {2, 5}}) {
        Pipeline pipeline(
            {.size = burst.options.size, .camerastate = camerastate, .cameramode = mode, .ai_workmode = 0});
        EXPECT_EQ(pipeline.run(burst, result), bad_argument) << camerastate;
        // The expected picture is one corrected frame: the last at -3 for a tripod, the last of
        // all otherwise. The correction works in place, so raw is pointed at a clone to keep the
        // burst intact for the next round.
        cv::Mat1w corrected = burst.frames[size_t(frame)].clone();
        _tag_RAWImage raw = burst.raw(size_t(frame));
        raw.data = corrected[0];
        _tag_NOR_LenshadingTable lsc = burst.lens_shading();
        correct_raw_image(raw, lsc, shading_strength(mode, isp_gain));
        EXPECT_EQ(cv::norm(result, corrected, cv::NORM_INF), 0) << camerastate;
    }
}

// Any answer but 0 ends the run at the second and the last question. At the others it has to be the one that cancels.
TEST(WholeRun, WhatACallerAnswersCountsAtTwoQuestions) {
    struct Caller { int64_t asked, at; void* reference; };         // the driver looks for the third word
    // Without captures this can serve as a plain callback, so the count travels in user_data. With
    // at = 2 the second call returns 7 and the run ends with 7; with at = 3 the same answer is
    // ignored and the run ends with 0.
    const auto answer = [](int32_t, void*, void* user_data) {
        Caller& caller = *static_cast<Caller*>(user_data);
        return ++caller.asked == caller.at ? 7 : 0;
    };
    const NightBurst burst = shoot({.size = {320, 240}, .shift = 0, .rotation = 0});
    Pipeline pipeline({.size = burst.options.size, .ai_workmode = 0});
    cv::Mat1w result;
    for (const auto& [at, status] : {std::pair(1, 0), {2, 7}, {3, 0}, {4, 0}, {5, 7}}) {
        Caller caller = {0, at, nullptr};
        EXPECT_EQ(pipeline.run(burst, result, {answer, &caller}), status) << at;
    }
}
