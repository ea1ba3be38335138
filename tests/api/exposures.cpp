// Bursts that a camera service may well send: each has to come out as well as an ordinary one.
#include "api/camera.h"
#include "dkr/pipeline.h"

namespace {
// Some frames of a burst, in the order in which they are added. One that is named twice lies in one memory.
NightBurst frames_of(const NightBurst& burst, const std::vector<size_t>& order) {
    NightBurst taken = burst;
    for (size_t i = 0; i < order.size(); ++i) {
        taken.frames[i] = burst.frames[order[i]];
        taken.info[i] = burst.info[order[i]];
        taken.options.ev[i] = burst.options.ev[order[i]];
    }
    taken.frames.resize(order.size());
    return taken;
}

// Three exposures, with a second frame of the middle one that comes last.
NightBurst two_in_the_middle(int depth, bool face) {
    return shoot({.size = {640, 480}, .depth = depth, .ev = {0, 0, 0, 0, -3, -6, -3}, .sensor_gain = 3, .isp_gain = 3,
                  .face = face});
}

// The darker frames have a longer shutter and less gain.
NightBurst darker_by_gain() {
    const ShootOptions options = {.size = {640, 480}, .depth = 12, .sensor_gain = 128};
    NightBurst burst = shoot(options);
    for (size_t i = 4; i < 6; ++i) {
        ShootOptions clean = options;
        clean.sensor_gain *= std::exp2(options.ev[i]);
        const NightBurst other = shoot(clean);
        burst.frames[i] = other.frames[i];
        burst.info[i] = other.info[i];
        burst.info[i].shutter = burst.info[0].shutter;
    }
    return burst;
}

// Every second frame leaves more of its gain to the pipeline.
NightBurst with_isp_gains(float even, float odd, const std::vector<float>& ev = ShootOptions().ev) {
    const ShootOptions options =
        {.size = {640, 480}, .depth = 12, .ev = ev, .sensor_gain = 16 / even, .isp_gain = even};
    ShootOptions other = options;
    other.sensor_gain = 16 / odd;
    other.isp_gain = odd;
    NightBurst burst = shoot(options);
    const NightBurst others = shoot(other);
    for (size_t i = 1; i < burst.frames.size(); i += 2) {
        burst.frames[i] = others.frames[i];
        burst.info[i] = others.info[i];
    }
    return burst;
}

// The caller's own EVs, which don't say how the frames were taken.
NightBurst labelled(NightBurst burst, const std::vector<float>& ev) {
    burst.options.ev = ev;
    return burst;
}

NightBurst with_frames_apart(NightBurst burst) {
    for (cv::Mat1w& frame : burst.frames) frame = frame.clone();
    return burst;
}

Shot take(const NightBurst& burst, int mode) {
    const cv::Rect face = burst.scene.face;
    __tag_rect rect = {face.x, face.y, face.br().x, face.br().y};
    const VrlFaceInput faces = {burst.options.face, &rect, 0};
    return Camera(burst.options.size, mode).take(burst, {.faces = &faces});
}
}

TEST(Exposures, AnyLegalBurstIsAsGoodAsAnOrdinaryOne) {
    SWEEP();
    const NightBurst at_10_bits = two_in_the_middle(10, false), at_14_bits = two_in_the_middle(14, false);
    const NightBurst with_a_face = two_in_the_middle(10, true), by_gain = darker_by_gain();
    const NightBurst between = with_isp_gains(4, 1, {0, -0.9f, 0, -3}), whole = labelled(between, {0, -1, 0, -3});
    const NightBurst twice = frames_of(shoot({.size = {640, 480}, .depth = 12}), {0, 1, 2, 1, 4, 5});
    const struct { const char* what; NightBurst burst, ordinary; int mode; } cases[] = {
        {"a second middle frame", at_10_bits, frames_of(at_10_bits, {0, 1, 2, 3, 4, 5}), 1},
        {"the same at 14 bits", at_14_bits, frames_of(at_14_bits, {0, 1, 2, 3, 4, 5}), 1554},
        {"the same with a face", with_a_face, frames_of(with_a_face, {0, 1, 2, 3, 4, 5}), 2324},
        {"a frame handed over twice", twice, with_frames_apart(twice), 1},
        {"the darker frames last", by_gain, frames_of(by_gain, {5, 4, 0, 1, 2, 3}), 1},
        {"ISP gains around a half", with_isp_gains(1.495f, 1.505f), with_isp_gains(1.5f, 1.5f), 1},
        {"gains split in two ways", with_isp_gains(1, 4), with_isp_gains(1, 1), 1},
        {"the same in another order", with_isp_gains(6, 1), with_isp_gains(1, 6), 515},
        {"a middle frame at -0.9 EV", between, whole, 515},
        {"EVs the wrong way round", labelled(between, {0, 1, 0, 3}), whole, 515},
    };
    for (const auto& [what, burst, ordinary, mode] : cases) {
        const Shot shot = take(burst, mode), expected = take(ordinary, mode);
        ASSERT_EQ(shot.status, ok) << what;
        ASSERT_EQ(expected.status, ok) << what;
        for (const cv::Rect& patch : burst.scene.patches) {
            const cv::Rect part = inside(patch);
            EXPECT_NEAR(cv::mean(shot.picture(part))[0] / cv::mean(expected.picture(part))[0], 1, 0.05)
                << what << ' ' << patch;
            EXPECT_LT(grain(shot.picture, part), 1.05 * grain(expected.picture, part)) << what << ' ' << patch;
        }
    }
}
