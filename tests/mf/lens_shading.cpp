/*
 * Checks the lens shading gains from the coarse table to the corrected samples, with results that
 * follow from short sums. lsc_rescale fills four planes, one per site, and lsc_resize fills a
 * mosaic; both write gains with 1024 as one. apply_lsc_digitalgain then applies such planes to a
 * frame.
 */
#include <gtest/gtest.h>

#include "mf/lens_shading.h"
#include "support/raw_over.h"

TEST(LensShading, GainsLandOnTheSitesOfTheirColour) {
    _tag_NOR_LenshadingTable lsc = {1, 17, 17, {}};
    for (int c = 0; c < 4; ++c) std::fill(lsc.flscTable[c], lsc.flscTable[c] + 289, 1.5f + float(c));
    const float gains[] = {2, 1, 4};
    // Red is 1.5 x 2 x 1024 and blue 4.5 x 4 x 1024. Gb has 3.5 in its own table but is expected
    // to follow the 2.5 of Gr.
    const uint16_t expected[] = {3072, 2560, 2560, 18432};      // R, both greens by the table of Gr, B: Q10
    for (int pattern = 0; pattern < 4; ++pattern) {
        cv::Mat1w block(48, 64);
        const GainPlanes planes = gain_planes(block.ptr<uint16_t>(), block.size());
        lsc_rescale(lsc, planes, pattern, gains, 1);
        for (int site = 0; site < 4; ++site)
            EXPECT_EQ(planes[size_t(site)](23, 31), expected[channel_at(pattern, site)]) << pattern;
        // With the table switched off only the white balance remains: 4 x 1024 for blue.
        _tag_NOR_LenshadingTable none = {0, 17, 17, {}};
        lsc_rescale(none, planes, pattern, gains, 1);
        EXPECT_EQ(planes[size_t(site_of(pattern, channel_b))](0, 0), 4096);
    }
}

TEST(LensShading, TheGridReachesFromEdgeToEdge) {
    _tag_NOR_LenshadingTable lsc = {1, 17, 17, {}};
    for (auto& table : lsc.flscTable)
        for (int i = 0; i < 289; ++i) table[i] = 1 + float(i / 17) / 16;      // 1 … 2 from top to bottom
    const float neutral[] = {1, 1, 1};
    cv::Mat1w block(3024, 8);
    const GainPlanes planes = gain_planes(block.ptr<uint16_t>(), block.size());
    lsc_rescale(lsc, planes, QBP_RGGB, neutral, 1);
    EXPECT_EQ(planes[0](0, 0), 1024);             // (254 · 1024 + 2 · 1088) >> 8
    EXPECT_EQ(planes[0](1511, 3), 2047);          // (1 · 1984 + 255 · 2048) >> 8
    EXPECT_NEAR(planes[0](756, 0), 1536, 1);
    // The factor scales the part above 1, so 2 becomes 1.5. It changes the table itself, which is
    // why the full-strength checks come first.
    lsc_rescale(lsc, planes, QBP_RGGB, neutral, 0.5f);
    EXPECT_FLOAT_EQ(lsc.flscTable[3][288], 1.5f);
    EXPECT_NEAR(planes[0](1511, 3), 1535, 1);
}

TEST(LensShading, InAMosaicEachTableHasItsOwnSites) {
    _tag_NOR_LenshadingTable lsc = {1, 17, 13, {}}, none = {0, 0, 0, {}};
    for (int c = 0; c < 4; ++c) std::fill_n(lsc.flscTable[c], 17 * 13, 1.5f + float(c));
    const float gains[] = {2, 1, 16};
    const auto expect = [&](const _tag_NOR_LenshadingTable& table, int pattern, cv::Vec4w of_channel) {
        cv::Mat1w mosaic(6, 10), cell(2, 2);
        lsc_resize(table, mosaic, pattern, gains);
        for (int site = 0; site < 4; ++site) cell(site) = of_channel[channel_at(pattern % 4, site)];
        EXPECT_EQ(cv::norm(mosaic, cv::repeat(cell, 3, 5), cv::NORM_INF), 0) << pattern << ' ' << mosaic;
    };
    for (int pattern = 0; pattern < 4; ++pattern) {
        // Here each green keeps its own table, unlike in lsc_rescale. Blue would be 4.5 x 16 x
        // 1024 = 73728 and is held to 65535.
        expect(lsc, pattern, {3072, 2560, 3584, 65535});
        expect(none, pattern, {2048, 1024, 1024, 16384});
    }
    // Pattern 4 has the sites of pattern 0 but leaves out the white balance gains.
    expect(lsc, 4, {1536, 2560, 3584, 4608});
}

TEST(LensShading, AMosaicFollowsTheGridAlongEachSide) {
    const float neutral[] = {1, 1, 1};
    // The four samples of a plane lie at the centres of quarters: 1.125, 1.375, 1.625 and 1.875
    // times 1024.
    const int rising[] = {1152, 1408, 1664, 1920};
    const struct { _tag_NOR_LenshadingTable lsc; bool across; } cases[] = {
        {{1, 2, 2, {{1, 2, 1, 2}}}, true}, {{1, 2, 2, {{1, 1, 2, 2}}}, false},
        {{1, 2, 1, {{1, 2, 9, 9}}}, true}, {{1, 1, 2, {{1, 2, 9, 9}}}, false}};   // 9: beyond the grid
    for (const auto& [lsc, across] : cases) {
        cv::Mat1w mosaic(8, 8);
        lsc_resize(lsc, mosaic, QBP_RGGB, neutral);
        for (int y = 0; y < 4; ++y)
            for (int x = 0; x < 4; ++x) EXPECT_EQ(mosaic(2 * y, 2 * x), rising[across ? x : y]) << mosaic;
    }
}

TEST(LensShading, CorrectionStretchesBetweenBlackAndWhite) {
    // The range above black is stretched to the full depth: 100 x 2 x 1023 / 959 gives 213. Input
    // below black gives 0, and a huge gain stops at the maximum. 32760 lies a little under the
    // exact 32768, so a more precise calculation would fail here.
    struct { int depth, black; float isp_gain; int in, out; } cases[] = {
        {10, 64, 1, 64, 0}, {10, 64, 1, 1023, 1023}, {10, 64, 1, 10, 0}, {10, 64, 2, 164, 213},
        {14, 1024, 1e9f, 1025, 16383}, {16, 4096, 1, 34816, 32760}, {14, 1024, 0.5f, 16383, 8189}};
    for (const auto& [depth, black, isp_gain, in, out] : cases) {
        // 1024 in every plane is a shading gain of one, which leaves only black, white and ispGain
        // at work.
        cv::Mat1w samples(4, 36, uint16_t(in)), block(samples.size(), uint16_t{1024});
        _tag_RAWImage raw = raw_over(samples, QBP_RGGB, depth);
        std::ranges::fill(raw.blackLevel, black);
        raw.ispGain = isp_gain;
        apply_lsc_digitalgain(raw, gain_planes(block.ptr<uint16_t>(), block.size()));
        for (const uint16_t v : samples) ASSERT_EQ(v, out) << depth << ' ' << in;
    }
}

TEST(LensShading, ScalesUpToTheBitDepthAtAnyFactor) {
    const cv::Mat1w in = (cv::Mat1w(1, 4) << 0, 1, 600, 1000);
    // Results are rounded and held to 1023: 1.5 becomes 2, 0.25 becomes 0, and zero stays zero
    // even at 1e8.
    for (const auto& [factor, expected] :
         {std::pair(1.5f, cv::Vec4w(0, 2, 900, 1023)), {1e8f, {0, 1023, 1023, 1023}}, {0.25f, {0, 0, 150, 250}}}) {
        cv::Mat1w out(1, 4);
        scaleRaw(in, out, 10, factor);
        for (int i = 0; i < 4; ++i) EXPECT_EQ(out(i), expected[i]) << factor;
    }
}
