/*
 * Tests the alignment of differently exposed raw frames and the search for ghosts that follows it.
 * Exposures makes a burst with known shifts and paints things into it; aligned() then runs the
 * warp estimate and the ghost search on one RAW_HDR, in that order. Positions in full-size frames
 * are turned into thumbnail positions by in_thumbnail() before they are compared with the maps.
 * The last two tests call calc_ghost_area directly on small gray images.
 */
#include <gtest/gtest.h>

#include "common/match_histogram.h"
#include "common/view.h"
#include "dkr/deghost/deghost.h"
#include "dkr/deghost/hdr_alignment.h"
#include "support/night_burst.h"
#include "support/run_settings.h"

namespace {
constexpr double white = 16383;

// The differently exposed frames of a burst as the pipeline hands them over: black taken away, the brightest one last.
struct Exposures {
    NightBurst burst;
    std::vector<cv::Mat1w> frames, clean;
    std::vector<_tag_RAWImage> records;

    // Each frame shows what lies so far from where it is in the last one.
    explicit Exposures(const ShootOptions& options, std::vector<cv::Point> shifts = {}) : burst(shoot(options)) {
        // Shifts of up to 12 px either way keep the cut inside the frame.
        constexpr int margin = 12;
        // Frames without a given shift, the last one among them, get (0, 0).
        shifts.resize(burst.frames.size());
        for (size_t i = 0; i < burst.frames.size(); ++i) {
            const cv::Rect seen(cv::Point(margin, margin) - shifts[i], options.size - cv::Size(2 * margin, 2 * margin));
            // Stretches the range so that black becomes 0 and white stays 16383. Noise that falls
            // below black is cut off at 0 by the conversion.
            const double black = burst.info[i].blackLevel[0], gain = white / (white - black);
            cv::Mat frame, plain;
            burst.frames[i](seen).convertTo(frame, CV_16U, gain, -black * gain);
            // The clean picture is cut without the shift, so it shows what the frame should look
            // like once it has been aligned.
            burst.clean[i](cv::Rect({margin, margin}, seen.size())).convertTo(plain, CV_16U, gain, -black * gain);
            frames.push_back(frame);
            clean.push_back(plain);
            records.push_back(burst.raw(i));
            // The record must describe the cut frame and no longer the one in the burst. The pitch
            // is in bytes.
            records[i].data = frames[i].ptr<uint16_t>();
            records[i].width = frames[i].cols;
            records[i].height = frames[i].rows;
            records[i].pitch = int(frames[i].step[0]);
        }
    }
    // 1 is full scale in the brightest frame.
    void paint(size_t i, cv::Rect where, double light) {
        // With exposures of -4, -2 and 0, a light of 0.5 gives 1/32, 1/8 and 1/2 of white, while
        // 20 is clipped in all three frames, since even 20 / 16 is above 1.
        frames[i](where).setTo(std::min(light * std::exp2(burst.options.ev[i]), 1.0) * white);
    }
    RAW_HDR aligned(int camerastate = 2) const {
        RAW_HDR hdr(records, unsigned(records.size()), 0, true, nullptr, camerastate, {});
        get_warp_martix(hdr);
        deghost_hardmask(hdr);
        return hdr;
    }
};

// Thumbnails are a quarter of the size and the rim is in their pixels: {200, 400, 96, 96} with a
// rim of 13 becomes {37, 87, 50, 50}.
cv::Rect in_thumbnail(cv::Rect r, int rim = 0) {
    return {r.x / 4 - rim, r.y / 4 - rim, r.width / 4 + 2 * rim, r.height / 4 + 2 * rim};
}
double share(const cv::Mat& map, cv::Rect where) { return double(cv::countNonZero(map(where))) / where.area(); }

ShootOptions still(float gain = 16) {
    // Less the margins this leaves 1024 x 768, which divides evenly by 4.
    return {.size = {1048, 792}, .ev = {-4, -2, 0}, .sensor_gain = gain, .shift = 0, .rotation = 0};
}
}

TEST(HdrAlignment, ShiftedFramesComeBack) {
    // The first run has no shifts and serves as the yardstick for the other two, so it has to stay
    // first.
    const std::vector<cv::Point> shifts[] = {{}, {{2, -4}, {12, 6}}, {{-12, -12}, {-8, 10}}};
    std::vector<double> quality[3];
    for (int run = 0; run < 3; ++run) {
        Exposures exposures(still(), shifts[run]);
        RAW_HDR hdr = exposures.aligned();
        const cv::Size size = exposures.frames[0].size();
        __tag_rect crop = {0, 0, size.width, size.height};
        // Narrows crop to the part that all frames cover. For the third run, the shifts alone
        // leave 1012 x 746 px, about 96 percent.
        raw_warp(hdr, exposures.records, {exposures.records[2]}, crop);
        const cv::Rect valid = as_rect(crop);
        EXPECT_GE(valid.area(), size.area() * 9 / 10);
        // All of it was seen.
        for (const cv::Point shift : shifts[run]) EXPECT_EQ((valid + shift) & cv::Rect({}, size), valid + shift);
        for (int i = 0; i < 2; ++i)
            quality[run].push_back(psnr(retyped(hdr.raw_mats[i], CV_16UC1), exposures.clean[i], valid, 14));
        // Aligned frames may be at most 1 dB worse than those that never moved.
        for (int i = 0; i < 2; ++i) EXPECT_GT(quality[run][i], quality[0][i] - 1) << run << ' ' << i;
    }
}

TEST(HdrAlignment, OneModeMatchesTonesMoreClosely) {
    const Exposures exposures(still());
    const auto tone_error = [&](int mode) {        // levels, on average
        const RunSettings settings(mode);
        const RAW_HDR hdr = exposures.aligned();
        const Histogram frame = getHist(hdr.gray_track[0]), reference = getHist(hdr.gray_track[2]);
        int64_t ahead = 0, error = 0;
        for (size_t level = 0; level < 256; ++level) {
            // Adds up how far the two cumulative histograms lie apart, which gives the levels that
            // a pixel has to move on average: if one image is 2 levels brighter throughout, ahead
            // equals the whole pixel count at two levels and the result is 2. Widening first lets
            // the difference go below zero.
            ahead += int64_t{frame[level]} - reference[level];
            error += std::abs(ahead);
        }
        return double(error) / double(hdr.gray_track[0].total());
    };
    EXPECT_LT(tone_error(2343), 0.75 * tone_error(0));
}

TEST(Deghost, MarksWhatMovedAndNothingElse) {
    // The thing stands at before in the two darker frames and at after in the brightest, so both
    // places differ between frames and both have to be marked.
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
        // A copy, because wiping the two places would otherwise change the map that the checks
        // read.
        cv::Mat elsewhere = hdr.ghost_map.clone();
        for (const cv::Rect place : {before, after}) {
            EXPECT_EQ(share(hdr.ghost_map, in_thumbnail(place)) > 0.95, c.marked) << c.what;
            // Marks may spread up to 13 thumbnail px around each place; beyond that none are
            // allowed.
            elsewhere(in_thumbnail(place, 13)).setTo(0);
        }
        EXPECT_EQ(cv::countNonZero(elsewhere), 0) << c.what;
        // Only the brightest frame decides about highlights, so the lamp is expected at after and
        // nowhere else.
        EXPECT_EQ(share(hdr.hl_ghost, in_thumbnail(after)) > 0.95, c.clipped) << c.what;
        EXPECT_EQ(cv::countNonZero(hdr.hl_ghost) > 0, c.clipped) << c.what;
    }
}

// Shapes on thumbnails, in px. The thing is 30 levels brighter than the gray reference.
TEST(Deghost, FindsAllOfAThingAndItsHighlights) {
    const RunSettings settings;
    // The hole is 36 * 36 of 60 * 60 px, so a ring left unfilled would cover just 64 percent of
    // the thing. far_end starts 24 px beyond the thing, out of reach of a mark that is merely
    // widened.
    const cv::Rect thing(60, 60, 60, 60), hole(72, 72, 36, 36), faint(120, 60, 40, 60), far_end(144, 70, 10, 40);
    const struct {
        const char* what;
        float ev;                                  // of the frame that differs
        int in_hole, in_faint;                     // levels that it differs by
        int lamp;                                  // side of a clipped square in the reference
        bool thing_marked, faint_marked, highlight;
    } cases[] = {
        {"a ring", -2, 0, 0, 0, true, false, false},
        {"with a faint part", -4, 30, 16, 0, true, true, false},
        {"in a frame that shows too little", -4.1f, 30, 16, 0, false, false, false},
        {"with a lamp", -2, 30, 0, 6, true, false, true},
        {"with a speck of light", -2, 30, 0, 2, true, false, false},
    };
    for (const auto& c : cases) {
        cv::Mat1b reference(240, 320, uint8_t(100)), frame = reference.clone();
        frame(thing) = 130;
        frame(hole) = uint8_t(100 + c.in_hole);
        frame(faint) = uint8_t(100 + c.in_faint);
        // The lamp lies within the thing but outside the hole. A 6 px lamp has to turn the whole
        // thing into a highlight, a 2 px one nothing; with 0 the rectangle is empty.
        reference({64, 64, c.lamp, c.lamp}) = 255;
        cv::Mat ghosts, highlights;
        calc_ghost_area({frame, reference}, {c.ev, 0}, {{0, 0, 320, 240}, {0, 0, 320, 240}}, ghosts, highlights, 1, 1);
        EXPECT_NEAR(share(ghosts, thing), c.thing_marked, 0.05) << c.what;
        EXPECT_NEAR(share(ghosts, far_end), c.faint_marked, 0.05) << c.what;
        EXPECT_EQ(share(highlights, thing) > 0.9, c.highlight) << c.what;
    }
}

TEST(Deghost, FindsAllOfASmallThingToo) {
    const RunSettings settings;
    const cv::Mat1b reference(240, 320, uint8_t(100)), frame = reference.clone();
    frame({100, 60, 12, 12}) = 130;
    frame({112, 60, 40, 12}) = 119;                // fainter, but no noise
    cv::Mat ghosts, highlights;
    calc_ghost_area({frame, reference}, {-2, 0}, {{0, 0, 320, 240}, {0, 0, 320, 240}}, ghosts, highlights, 1, 1);
    // The brighter square is 144 of these 624 px, so the faint strip must be found along with it.
    EXPECT_GT(share(ghosts, {100, 60, 52, 12}), 0.95);
}
