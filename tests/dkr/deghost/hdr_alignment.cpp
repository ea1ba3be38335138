#include <gtest/gtest.h>

#include "dkr/deghost/deghost.h"
#include "dkr/deghost/hdr_alignment.h"
#include "support/night_burst.h"

namespace {
constexpr double white = 16383;

// The differently exposed frames of a burst as the pipeline hands them over: black taken away, the brightest one last.
struct Exposures {
    NightBurst burst;
    std::vector<cv::Mat1w> frames, clean;
    std::vector<_tag_RAWImage> records;

    // Each frame shows what lies so far from where it is in the last one.
    explicit Exposures(const ShootOptions& options, std::vector<cv::Point> shifts = {}) : burst(shoot(options)) {
        constexpr int margin = 12;
        shifts.resize(burst.frames.size());
        for (size_t i = 0; i < burst.frames.size(); ++i) {
            const cv::Rect seen(cv::Point(margin, margin) - shifts[i], options.size - cv::Size(2 * margin, 2 * margin));
            const double black = burst.info[i].blackLevel[0], gain = white / (white - black);
            cv::Mat frame, plain;
            burst.frames[i](seen).convertTo(frame, CV_16U, gain, -black * gain);
            burst.clean[i](cv::Rect({margin, margin}, seen.size())).convertTo(plain, CV_16U, gain, -black * gain);
            frames.push_back(frame);
            clean.push_back(plain);
            records.push_back(burst.raw(i));
            records[i].data = frames[i].ptr<uint16_t>();
            records[i].width = frames[i].cols;
            records[i].height = frames[i].rows;
            records[i].pitch = int(frames[i].step[0]);
        }
    }
    // 1 is full scale in the brightest frame.
    void paint(size_t i, cv::Rect where, double light) {
        frames[i](where).setTo(std::min(light * std::exp2(burst.options.ev[i]), 1.0) * white);
    }
    RAW_HDR aligned(int camerastate = 2) const {
        RAW_HDR hdr(records, unsigned(records.size()), 0, true, nullptr, camerastate, {});
        get_warp_martix(hdr);
        deghost_hardmask(hdr);
        return hdr;
    }
};

cv::Rect in_thumbnail(cv::Rect r, int rim = 0) {
    return {r.x / 4 - rim, r.y / 4 - rim, r.width / 4 + 2 * rim, r.height / 4 + 2 * rim};
}
double share(const cv::Mat& map, cv::Rect where) { return double(cv::countNonZero(map(where))) / where.area(); }

ShootOptions still(float gain = 16) {
    return {.size = {1048, 792}, .ev = {-4, -2, 0}, .sensor_gain = gain, .shift = 0, .rotation = 0};
}
}

TEST(HdrAlignment, ShiftedFramesComeBack) {
    const std::vector<cv::Point> shifts[] = {{}, {{2, -4}, {12, 6}}, {{-12, -12}, {-8, 10}}};
    std::vector<double> quality[3];
    for (int run = 0; run < 3; ++run) {
        Exposures exposures(still(), shifts[run]);
        RAW_HDR hdr = exposures.aligned();
        const cv::Size size = exposures.frames[0].size();
        __tag_rect crop = {0, 0, size.width, size.height};
        raw_warp(hdr, exposures.records, {exposures.records[2]}, crop);
        const cv::Rect valid = as_rect(crop);
        EXPECT_GE(valid.area(), size.area() * 9 / 10);
        // All of it was seen.
        for (const cv::Point shift : shifts[run]) EXPECT_EQ((valid + shift) & cv::Rect({}, size), valid + shift);
        for (int i = 0; i < 2; ++i) quality[run].push_back(psnr(exposures.frames[i], exposures.clean[i], valid, 14));
        for (int i = 0; i < 2; ++i) EXPECT_GT(quality[run][i], quality[0][i] - 1) << run << ' ' << i;
    }
}

TEST(Deghost, MarksWhatMovedAndNothingElse) {
    const cv::Rect before(200, 400, 96, 96), after(600, 440, 96, 96);
    const struct {
        const char* what;
        double light;
        bool marked, clipped;
        std::vector<cv::Point> shifts;
        float gain;
        int camerastate;
    } cases[] = {
        {"nothing", 0, false, false, {}, 16, 2},
        {"nothing, hand-held", 0, false, false, {{8, -4}, {-6, 10}}, 16, 2},
        {"nothing but noise", 0, false, false, {}, 130, 2},
        {"a square", 0.5, true, false, {{8, -4}, {-6, 10}}, 16, 2},
        {"a lamp", 20, true, true, {}, 16, 2},
        {"a lamp before a tripod", 20, false, false, {}, 16, 1},
    };
    for (const auto& c : cases) {
        Exposures exposures(still(c.gain), c.shifts);
        if (c.light > 0)
            for (size_t i = 0; i < 3; ++i)
                exposures.paint(i, (i < 2 ? before : after) + (i < c.shifts.size() ? c.shifts[i] : cv::Point()),
                                c.light);
        const RAW_HDR hdr = exposures.aligned(c.camerastate);
        cv::Mat elsewhere = hdr.ghost_map.clone();
        for (const cv::Rect place : {before, after}) {
            EXPECT_EQ(share(hdr.ghost_map, in_thumbnail(place)) > 0.95, c.marked) << c.what;
            elsewhere(in_thumbnail(place, 13)).setTo(0);
        }
        EXPECT_EQ(cv::countNonZero(elsewhere), 0) << c.what;
        EXPECT_EQ(share(hdr.hl_ghost, in_thumbnail(after)) > 0.95, c.clipped) << c.what;
        EXPECT_EQ(cv::countNonZero(hdr.hl_ghost) > 0, c.clipped) << c.what;
    }
}
