/*
 * Pins down two ways to obtain the processing strengths. select_tuning takes them from a caller's
 * block or, without the magic word, goes by the gain, while config_sn_param works them out from
 * the mode, gain, faces and model. Both write into structures that the tests pass in, and chosen
 * fields are compared with tables of cases.
 */
#include <gtest/gtest.h>

#include <limits>

#include "dkr/tuning.h"

TEST(Tuning, ComesFromTheCallerOrByGain) {
    VrlTuningParam tuning;
    VrlTuningBlock block = {};
    // Out of range on purpose: once the block counts, 101 and -3 end up as 100 and 0, and the
    // sharpness of 200 as 107.
    block.ai_intensity = 101;
    block.ai_portrait_intensity = -3;
    block.sharpness = 200;
    block.lPortraitBright = 7;
    struct { float gain; int tone_length, ai_intensity; } cases[] = {
        {800, 9, 80}, {1600, 3, 85}, {16499, 1, 100}, {16500, 1, 100}};
    // Without the magic word the block counts for nothing.
    for (const auto& [gain, tone_length, ai_intensity] : cases) {
        select_tuning(&tuning, &block, gain);
        EXPECT_EQ(tuning.tone_length, tone_length) << gain;
        EXPECT_EQ(tuning.ai_intensity, ai_intensity) << gain;
        // This tells only that a block was passed, even one whose values were ignored. With a null
        // pointer it is 0.
        EXPECT_EQ(tuning.use_outer_param, 1);
    }
    EXPECT_EQ(tuning.ai_portrait_intensity, 95);
    select_tuning(&tuning, nullptr, std::numeric_limits<float>::quiet_NaN());
    EXPECT_EQ(tuning.use_outer_param, 0);

    block.magic = VRL_TUNING_MAGIC;
    select_tuning(&tuning, &block, 800);
    EXPECT_EQ(tuning.ai_intensity, 100);
    EXPECT_EQ(tuning.ai_portrait_intensity, 0);
    EXPECT_EQ(tuning.sharpness, 107);
    EXPECT_EQ(tuning.lPortraitBright, 7);
}

TEST(Tuning, IsWorkedOutWhereThereIsNone) {
    // Mode 1548 at gains of 100 and 200 shows the trade: ai_intensity goes from 80 to 90 while
    // sharpness drops from 60 to 40.
    struct { int mode; float gain; int tone_length, ai_intensity, sharpness; } cases[] = {
        {1, 20, 2, 86, 70}, {1548, 100, 1, 80, 60}, {1548, 200, 1, 90, 40}, {1391, 20, 22, 86, 50}, {515, 20, 10, 86, 0}, {1428, 30, 1, 90, 60}};
    for (const auto& [mode, gain, tone_length, ai_intensity, sharpness] : cases) {
        TenebraInitParam setup = {};
        setup.cameramode = mode;
        effect_param effect;
        ColourRatio ratio;
        config_sn_param({}, setup, &effect, &ratio, gain);
        EXPECT_EQ(effect.tone_length, tone_length) << mode;
        EXPECT_EQ(effect.ai_intensity, ai_intensity) << mode;
        EXPECT_EQ(effect.sharpness, sharpness) << mode;
        EXPECT_EQ(effect.fEVBase, 1);
        EXPECT_EQ(ratio.lsc_color_ratio[0], 1);
    }
}

TEST(Tuning, StrengthsFollowTheGain) {
    // At a gain of 64, difference is 20 without faces, 16 with one and 4 in mode 1587, while
    // backfill and noise stay the same.
    struct { int mode, faces; float gain; int backfill, noise, difference; } cases[] = {
        {1, 0, 4, 88, 27, 0}, {1, 0, 64, 100, 57, 20}, {1, 1, 64, 100, 57, 16}, {1587, 0, 64, 100, 57, 4}, {1, 0, 500, 100, 100, 50}};
    for (const auto& [mode, faces, gain, backfill, noise, difference] : cases) {
        TenebraInitParam setup = {};
        setup.cameramode = mode;
        setup.faces.count = faces;
        effect_param effect;
        ColourRatio ratio;
        config_sn_param({}, setup, &effect, &ratio, gain);
        EXPECT_EQ(effect.noise_backfill, backfill) << gain;
        EXPECT_EQ(effect.mf_noisevar, noise) << gain;
        EXPECT_EQ(effect.mf_difftor, difference) << gain;
    }
}

TEST(Tuning, SomeModelsWantMoreRedAndBlueInTheDark) {
    // shift is what is added to a ratio of 1. For model 13 in mode 515 it is 0.1 at a gain of 201,
    // half that when most is 2.5, and nothing at a gain of 128.
    struct { int mode, model; float gain, most, shift; } cases[] = {
        {515, 13, 201, 1.5f, 0.1f}, {515, 13, 201, 2.5f, 0.05f}, {2329, 13, 150, 2.5f, 0.03f}, {515, 13, 128, 1, 0},
        {515, 17, 300, 1, 0}, {2324, 17, 300, 1, 0.03f}, {2324, 17, 150, 1, 0.01f}};
    for (const auto& [mode, model, gain, most, shift] : cases) {
        TenebraInitParam setup = {};
        setup.cameramode = mode;
        setup.use_hta = 2;
        TenebraState state;
        state.ai_model_index_cur = model;
        effect_param effect;
        ColourRatio ratio{.most = most};
        config_sn_param(state, setup, &effect, &ratio, gain);
        EXPECT_FLOAT_EQ(ratio.lsc_color_ratio[3], 1 + shift) << mode << ' ' << gain;
        EXPECT_EQ(ratio.lsc_color_ratio[1], 1);
    }
}
