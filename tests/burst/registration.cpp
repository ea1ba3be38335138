#include <gtest/gtest.h>

#include "burst/burst.h"
#include "common/raw_format.h"
#include "support/night_burst.h"

namespace {
constexpr QHDRP_Params params = {.blackLevel = {1024, 1024, 1024, 1024}, .wbGain = {1.9f, 1, 1, 1.6f}, .sensorGain = 16, .ispGain = 1};

// Knows how the burst was moved. The gray images are a quarter as large.
AlignGrayTo known_motion(const NightBurst& burst) {
    return [&burst](In8 reference, int) {
        return [&burst, size = reference.size()](Out8, int frame) {
            const cv::Matx23d& m = burst.motion[size_t(frame)];
            const Homography full = {{m(0, 0), m(0, 1), m(1, 0), m(1, 1)}, {m(0, 2), m(1, 2)}, {0, 0}};
            return GrayAlignment{full.scaled(0.25), {frame, 0, size.width - frame, size.height}};
        };
    };
}

struct Result {
    int status;
    cv::Mat1w merged;
    __tag_rect valid;
};
Result merge(NightBurst& burst, const AlignGrayTo& align_to, int reference = 0) {
    const VrlInputImages images = burst.images();
    const std::span frames(images.images, burst.frames.size());
    Result result = {0, cv::Mat1w(burst.options.size, uint16_t(0)), {}};
    KVIMOFFSCREEN output = frames[0];
    output.pu8Plane[0] = result.merged.data;
    HDRPHandle* handle = nullptr;
    if ((result.status = QHDRP_HDRPLUS_Init(nullptr, &handle))) return result;
    QHDRP_SetParams(handle, params);
    result.status = QHDRP_ProcessFrames_MT(handle, frames, reference, align_to);
    const int merged = QHDRP_RunHighDynamicRangePlusImage(handle, frames, 33, {1.5f, 0}, &output, nullptr, &result.valid);
    if (!result.status) result.status = merged;
    QHDRP_HDRPLUS_Uninit(handle);
    return result;
}
}

TEST(Registration, AHandHeldBurstIsMergedOntoItsReference) {
    NightBurst burst = shoot({.ev = std::vector<float>(8)});
    const Result result = merge(burst, known_motion(burst));
    EXPECT_EQ(result.status, 0);
    EXPECT_EQ(result.valid.left, 4 * 7);           // what frame 7 lacks
    EXPECT_EQ(result.valid.right, 1024 - 4 * 7);
    EXPECT_EQ(result.valid.bottom, 768);
    const cv::Rect inside(32, 32, 960, 704);
    const double gained = psnr(result.merged, burst.clean[0], inside, 14) - psnr(burst.frames[0], burst.clean[0], inside, 14);
    EXPECT_GT(gained, 7);                          // whole cells move: edges keep a little of the difference
}

TEST(Registration, GrayImagesHaveTheGainsIn) {
    const struct { int pattern, depth; cv::Size size, gray; float isp_gain; int level; } cases[] = {
        {QBP_RGGB, 14, {1000, 750}, {250, 186}, 1, 158}, {QBP_GRBG, 12, {5000, 4000}, {624, 500}, 1, 158},
        {QBP_GBRG, 10, {64, 64}, {16, 16}, 0.25f, 158}, {QBP_BGGR, 14, {64, 64}, {16, 16}, 1.5f, 211}};
    for (const auto& c : cases) {
        cv::Mat1w frame(c.size);
        QHDRP_Params gained = {.blackLevel = {}, .wbGain = {1, 1, 1, 1}, .sensorGain = 1, .ispGain = c.isp_gain};
        for (int32_t& black : gained.blackLevel) black = 1 << (c.depth - 4);
        gained.wbGain[site_of(c.pattern, channel_r)] = 2;
        for (int y = 0; y < frame.rows; ++y)
            for (int x = 0; x < frame.cols; ++x) {
                constexpr int light[] = {100, 50, 50, 200};   // R, Gr, Gb, B
                frame(y, x) = uint16_t((64 + light[channel_at(c.pattern, 2 * (y & 1) + (x & 1))]) << (c.depth - 10));
            }
        KVIMOFFSCREEN image = {};
        convertRaw2Kvim(frame, &image, c.pattern, c.depth);
        HDRPHandle* handle = nullptr;
        QHDRP_HDRPLUS_Init(nullptr, &handle);
        QHDRP_SetParams(handle, gained);
        EXPECT_EQ(QHDRP_ProcessFrames_MT(handle, {&image, 1}, 0, [&](In8 gray, int) {
            EXPECT_EQ(gray.size(), c.gray);
            for (int y = 0; y < gray.rows; ++y)
                for (const uint8_t level : gray.row(y)) EXPECT_EQ(level, c.level);
            return [](Out8, int) { return std::nullopt; };
        }), 0);
        QHDRP_HDRPLUS_Uninit(handle);
    }
}

TEST(Registration, WhatItCannotDoIsAStatusAndLeavesFramesAsTheyLie) {
    NightBurst burst = shoot({.size = {64, 64}, .ev = std::vector<float>(17), .shift = 0, .rotation = 0});
    const auto whole = [](const Result& result) { return result.valid.left == 0 && result.valid.right == 64 && result.valid.bottom == 64; };
    const Result too_many = merge(burst, known_motion(burst));
    EXPECT_EQ(too_many.status, 2);
    EXPECT_TRUE(whole(too_many));
    EXPECT_GT(psnr(too_many.merged, burst.clean[0], {0, 0, 64, 64}, 14), psnr(burst.frames[0], burst.clean[0], {0, 0, 64, 64}, 14) + 10);
    burst.frames.resize(3);
    EXPECT_EQ(merge(burst, known_motion(burst), 3).status, 2);
    EXPECT_EQ(merge(burst, known_motion(burst), -1).status, 2);
    EXPECT_EQ(merge(burst, [](In8, int) { return AlignGray(); }).status, 4);
    const Result throwing = merge(burst, [](In8, int) { return [](Out8, int) -> std::optional<GrayAlignment> { throw std::bad_alloc(); }; });
    EXPECT_EQ(throwing.status, 4);
    EXPECT_TRUE(whole(throwing));
    EXPECT_EQ(QHDRP_HDRPLUS_Uninit(nullptr), 4);

    NightBurst sliver = shoot({.size = {4, 300}, .ev = {0, 0}});   // no gray pixel across
    const Result as_it_lies = merge(sliver, known_motion(sliver));
    EXPECT_EQ(as_it_lies.status, 0);
    EXPECT_EQ(as_it_lies.valid.right, 4);
}

TEST(Registration, EveryAllocationMayFail) {
    NightBurst burst = shoot({.size = {120, 100}, .ev = std::vector<float>(4)});
    const int held = host::blocks_held();
    const Result good = merge(burst, known_motion(burst));
    host::fail_allocation(0);
    merge(burst, known_motion(burst));
    const int allocations = host::fail_allocation(0);
    EXPECT_GT(allocations, 50);
    for (int n = 1; n <= allocations; ++n) {
        host::fail_allocation(n);
        const Result result = merge(burst, known_motion(burst));
        EXPECT_TRUE(result.status || cv::norm(result.merged, good.merged, cv::NORM_INF) == 0) << n;
        EXPECT_EQ(host::blocks_held(), held) << n;
    }
    host::fail_allocation(0);
}
