#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "burst/burst.h"
#include "burst/tone_lut.h"
#include "burst/weight_lut.h"
#include "common/raw_format.h"
#include "support/night_burst.h"

namespace {
std::vector<KVIMOFFSCREEN> describe(const std::vector<cv::Mat1w>& frames, int pattern, int depth) {
    std::vector<KVIMOFFSCREEN> images(frames.size());
    for (size_t i = 0; i < frames.size(); ++i) convertRaw2Kvim(frames[i], &images[i], pattern, depth);
    return images;
}

struct Merge {
    int pattern = QBP_RGGB, depth = 14;
    QHDRP_Params params = {.blackLevel = {1024, 1024, 1024, 1024}, .wbGain = {1, 1, 1, 1}, .sensorGain = 16, .ispGain = 1};
    QHDRP_RunParams run = {.strength = 1.5f, .DiffTor = 0};
    uint32_t noise = 33;
    int status = 0;
    cv::Mat1w support = {};

    cv::Mat1w operator()(const std::vector<cv::Mat1w>& frames) {
        const auto images = describe(frames, pattern, depth);
        cv::Mat1w out(frames[0].size(), uint16_t(0));
        support.create(out.rows / 4, out.cols / 4);
        KVIMOFFSCREEN output = describe({out}, pattern, depth)[0], small = describe({support}, pattern, depth)[0];
        HDRPHandle* handle = nullptr;
        __tag_rect valid;
        EXPECT_EQ(QHDRP_HDRPLUS_Init(nullptr, &handle), 0);
        QHDRP_SetParams(handle, params);
        status = QHDRP_RunHighDynamicRangePlusImage(handle, images, noise, run, &output, &small, &valid);
        EXPECT_EQ(QHDRP_HDRPLUS_Uninit(handle), 0);
        return out;
    }
};

// The same merge without tiles and running sums, for frames that lie on one another and a strength of 0.
class PlainMerge {
public:
    explicit PlainMerge(const Merge& merge) : merge_(merge) {
        QHDRP_BuildToneLut(tone_, merge.params.blackLevel[0] >> (merge.depth - 10), 1.1f);
        QHDRP_BuildWeightLut(weights_, 5, std::max(1.2f * float(merge.noise), 1.2f));
        const float gain = merge.params.sensorGain * merge.params.ispGain;
        radius_ = gain < 6 ? 0 : gain < 10 ? 1 : 2;
    }

    cv::Mat1w operator()(const std::vector<cv::Mat1w>& frames) const {
        std::vector<cv::Mat1w> lit;
        std::vector<cv::Mat1b> maps;
        for (const cv::Mat1w& frame : frames) lit.push_back(normalized(frame));
        const cv::Mat1b reference = guide(lit[0]);
        for (const cv::Mat1w& frame : lit) maps.push_back(differences(guide(frame), reference));

        cv::Mat1w out(frames[0].size());
        for (int y = 0; y < out.rows; ++y)
            for (int x = 0; x < out.cols; ++x) {
                uint32_t sum = 0, weight = 0;
                for (size_t i = 0; i < lit.size(); ++i) {
                    int score = 0;
                    for (int dy = -4; dy <= 4; dy += 2)
                        for (int dx = -4; dx <= 4; dx += 2) score += 2 * std::abs(maps[i](y / 4 * 2 + dy + pad / 2, x / 4 * 2 + dx + pad / 2) - 128);
                    const uint32_t w = i ? weights_[std::min(score, 511)] : 255;
                    weight += w;
                    sum += w * lit[i](y + pad, x + pad);
                }
                out(y, x) = uint16_t(((sum + weight / 2) / weight) >> (14 - merge_.depth));
            }
        return out;
    }

private:
    static constexpr int pad = 16;   // samples

    // 14 bits, gained, with whole cells repeated around the frame.
    cv::Mat1w normalized(const cv::Mat1w& frame) const {
        const double up = 1 << (14 - merge_.depth), gain = merge_.params.ispGain, black = merge_.params.blackLevel[0] * up;
        cv::Mat1w lit(frame.rows + 2 * pad, frame.cols + 2 * pad);
        const auto inside = [](int at, int length) { return std::clamp((at - pad) & ~1, 0, length - 2) + (at & 1); };
        for (int y = 0; y < lit.rows; ++y)
            for (int x = 0; x < lit.cols; ++x) {
                const double sample = std::floor(frame(inside(y, frame.rows), inside(x, frame.cols)) * std::trunc(up * gain * 1024) / 1024);
                lit(y, x) = uint16_t(std::clamp(sample - std::trunc((gain - 1) * black), 0.0, 16383.0));
            }
        return lit;
    }

    cv::Mat1b guide(const cv::Mat1w& lit) const {
        const auto at = [&](int y, int x) -> int {   // the nearest of the same colour
            const auto near = [](int i, int length) { return i < 0 ? i & 1 : i >= length ? length - 2 + (i & 1) : i; };
            return lit(near(y, lit.rows), near(x, lit.cols));
        };
        const auto median = [](int a, int b, int c) { return std::max(std::min(a, b), std::min(std::max(a, b), c)); };
        const auto down = [&](int y, int x) { return median(at(y - 2, x), at(y, x), at(y + 2, x)); };
        cv::Mat1b guide(lit.size());
        for (int y = 0; y < lit.rows; ++y)
            for (int x = 0; x < lit.cols; ++x) {
                int level = 0;
                for (int dy = -radius_; dy <= radius_; ++dy)
                    for (int dx = -radius_; dx <= radius_; ++dx) level += at(y + 2 * dy, x + 2 * dx);
                level = radius_ == 0 ? median(down(y, x - 2), down(y, x), down(y, x + 2)) : (level * (radius_ == 1 ? 455 : 163) + 2048) >> 12;
                const double black = merge_.params.blackLevel[0], gain = merge_.params.wbGain[2 * (y & 1) + (x & 1)];
                const double shown = std::floor(black + (level - black) * std::trunc(gain * 16384) / 16384 + 0.5);
                guide(y, x) = tone_[int(std::clamp(std::floor((shown + 8) / 16), 0.0, 1023.0))];
            }
        return guide;
    }

    cv::Mat1b differences(const cv::Mat1b& guide, const cv::Mat1b& reference) const {
        cv::Mat1b map(guide.rows / 2, guide.cols / 2);
        const bool green_first = merge_.pattern == QBP_GRBG || merge_.pattern == QBP_GBRG;
        const int threshold = radius_ ? merge_.run.DiffTor : 0;
        for (int y = 0; y < map.rows; ++y)
            for (int x = 0; x < map.cols; ++x) {
                const auto d = [&](int r, int c) { return guide(2 * y + r, 2 * x + c) - reference(2 * y + r, 2 * x + c); };
                const auto larger = [](int a, int b) { return std::abs(b) > std::abs(a) ? b : a; };
                int green = larger(d(0, 1), d(1, 0)), other = larger(d(0, 0), d(1, 1));
                if (green_first) std::swap(green, other);
                int difference = std::abs(other) - std::abs(green) > 10 ? other : green;
                difference = difference > 0 ? std::max(difference - threshold, 0) : std::min(difference + threshold, 0);
                map(y, x) = uint8_t(std::clamp(int(std::floor(128 + difference / 2.0)), 113, 143));
            }
        return map;
    }

    const Merge& merge_;
    int radius_;
    uint8_t tone_[tone_lut_size], weights_[weight_lut_size];
};
}

TEST(Merge, AgreesWithThePlainOne) {
    const struct { cv::Size size; int pattern, depth; float sensor_gain, isp_gain; } cases[] = {
        {{1024, 768}, QBP_RGGB, 14, 16, 1},   // a box of 5 x 5
        {{732, 64}, QBP_GRBG, 12, 3, 2.5f},   // a box of 3 x 3
        {{200, 764}, QBP_GBRG, 14, 2, 1.3f},  // medians
        {{64, 68}, QBP_BGGR, 10, 80, 0.4f},
        {{128, 64}, QBP_RGGB, 14, 1, 300},    // far more than the frames were taken with: 32 bits are too few
    };
    for (const auto& c : cases) {
        const NightBurst burst = shoot({.size = c.size, .pattern = c.pattern, .depth = c.depth, .ev = {0, 0, 0, 0}, .sensor_gain = c.sensor_gain,
                                        .isp_gain = std::min(c.isp_gain, 4.0f), .shift = 0, .rotation = 0, .moving_object = true});
        Merge merge = {.pattern = c.pattern, .depth = c.depth, .run = {.strength = 0, .DiffTor = 3}, .noise = 12};
        merge.params = {.blackLevel = {}, .wbGain = {1, 1, 1, 1}, .sensorGain = c.sensor_gain, .ispGain = c.isp_gain};
        for (int32_t& black : merge.params.blackLevel) black = 1 << (c.depth - 4);
        merge.params.wbGain[site_of(c.pattern, channel_r)] = 1.9f;
        merge.params.wbGain[site_of(c.pattern, channel_b)] = 1.6f;
        const cv::Mat merged = merge(burst.frames), plain = PlainMerge(merge)(burst.frames);
        EXPECT_EQ(cv::countNonZero(merged != plain), 0) << c.size << ' ' << c.pattern;
        EXPECT_GT(cv::norm(merged, burst.frames[0], cv::NORM_L1), 0);
    }
}

TEST(Merge, IdenticalFramesComeBackExactly) {
    for (const cv::Size size : {cv::Size(1024, 768), cv::Size(1030, 774)}) {
        const NightBurst burst = shoot({.size = size, .ev = {0}});
        const std::vector frames(3, burst.frames[0]);
        Merge merge;
        EXPECT_EQ(cv::norm(merge(frames), frames[0], cv::NORM_INF), 0) << size;
        EXPECT_EQ(cv::countNonZero(merge.support != (2 * 255 + 255) / 3), 0);
    }
}

TEST(Merge, LowersNoiseByTheNumberOfFrames) {
    const NightBurst burst = shoot({.ev = std::vector<float>(8), .shift = 0, .rotation = 0});
    const cv::Rect all({0, 0}, burst.options.size);
    const double alone = psnr(burst.frames[0], burst.clean[0], all, 14);
    for (const int count : {2, 4, 8}) {
        const cv::Mat merged = Merge()({burst.frames.begin(), burst.frames.begin() + count});
        EXPECT_NEAR(psnr(merged, burst.clean[0], all, 14) - alone, 10 * std::log10(count), 0.5) << count;
    }
}

TEST(Merge, LeavesNoGhostOfWhatMoved) {
    const NightBurst burst = shoot({.ev = std::vector<float>(8), .shift = 0, .rotation = 0, .moving_object = true});
    const cv::Rect trail(burst.scene.object.tl(), burst.scene.object.size() + cv::Size(7 * 24, 0));
    const double alone = psnr(burst.frames[0], burst.clean[0], trail, 14);
    const cv::Mat merged = Merge()(burst.frames);
    EXPECT_GT(psnr(merged, burst.clean[0], trail, 14), alone + 3);
    const cv::Rect only_here(burst.scene.object.tl() + cv::Point(4, 4), cv::Size(12, burst.scene.object.height - 8));   // no frame helps
    EXPECT_LT(noise_between(merged, burst.clean[0], only_here), 0.6 * noise_between(burst.frames[0], burst.clean[0], only_here));
    cv::Mat1f mean(burst.options.size, 0.0f);
    for (const cv::Mat1w& frame : burst.frames) mean += cv::Mat1f(frame) / 8;
    EXPECT_LT(psnr(cv::Mat1w(mean), burst.clean[0], trail, 14), alone - 10);
}

TEST(Merge, RefusesWhatItCannotMerge) {
    const std::vector frames(21, cv::Mat1w(64, 64, uint16_t(2000)));
    Merge merge;
    merge(frames);
    EXPECT_EQ(merge.status, 2);
    merge({frames[0]});
    EXPECT_EQ(merge.status, 0);
}
