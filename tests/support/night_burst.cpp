/*
 * Makes a synthetic burst: a scene in linear light is drawn once, then for each frame moved,
 * dimmed by exposure and vignette, and sampled as a Bayer mosaic with and without noise. shoot()
 * runs these steps and keeps samples, motion and metadata in parallel vectors, so one index fits
 * them all. expose() divides white balance and vignette out of the samples and describe() reports
 * them as gains, so the two must change together. The remaining functions repack a burst for the
 * stages or measure images.
 */
#include "support/night_burst.h"

#include <cmath>
#include <random>

#include <opencv2/imgproc.hpp>

#include "common/parallel.h"
#include "common/raw_format.h"
#include "support/raw_over.h"

namespace {
constexpr int margin = scene_margin;
constexpr float white_balance[3] = {1.9f, 1, 1.6f};
// At the default gain of 16, full scale is 9000 / 16 = 562.5 electrons.
constexpr float full_well = 9000, read_noise = 2.5f;   // electrons, at a gain of 1
constexpr int grid = 17;

// Places are fractions of the frame, without the margin. At 1024 x 768 the lamp is 96 px wide
// around (832, 128), and the patches are 85 px wide and start about 102 px apart.
ScenePlaces places(cv::Size size) {
    const int w = size.width, h = size.height;
    ScenePlaces scene;
    scene.texture = {w / 16, h / 3, w / 2, h / 3};
    scene.lamp = {w * 13 / 16 - h / 16, h / 6 - h / 16, h / 8, h / 8};
    scene.dark = {w * 11 / 16, h * 3 / 4, w / 4, h / 5};
    scene.face = {w * 5 / 8, h * 3 / 8, h / 4, h / 3};
    scene.object = {w / 8, h * 13 / 16, h / 8, h / 8};
    for (int i = 0; i < 6; ++i) scene.patches.emplace_back(w / 32 + i * w / 10, h / 32, w / 12, h / 6);
    return scene;
}

// Linear light in R, G, B: 1 is full scale at full exposure.
cv::Mat3f draw_scene(const ShootOptions& options, const ScenePlaces& scene) {
    std::mt19937 random(options.seed);
    // Uses the engine's raw output, which the C++ standard fixes; the standard distributions may
    // differ between libraries. The upper end is excluded.
    const auto between = [&](float from, float to) { return from + (to - from) * float(random() % 65536) / 65536; };
    const cv::Point origin(margin, margin);
    cv::Mat3f picture(options.size + cv::Size(2 * margin, 2 * margin));
    for (int y = 0; y < picture.rows; ++y) picture.row(y).setTo(cv::Scalar::all(0.03 + 0.09 * y / picture.rows));

    const int unit = std::max(options.size.width / 40, 4);
    for (int i = 0; i < 1500; ++i) {
        // One draw to a statement: compilers choose the order of arguments, and the scene is the same on every machine.
        const int y = int(between(0, float(picture.rows))), x = int(between(0, float(picture.cols)));
        // Spread evenly in stops, from 0.02 to about 0.02 * 2^4.5 = 0.45.
        const float light = 0.02f * std::exp2(between(0, 4.5f));
        const float blue = light * between(0.7f, 1.3f), red = light * between(0.7f, 1.3f);
        const int height = int(between(2, float(unit))), width = int(between(2, float(unit)));
        const cv::Point at(x, y);
        const cv::Size size(width, height);
        const cv::Scalar colour(red, light, blue);
        if (i % 3) cv::rectangle(picture, {at, size}, colour, cv::FILLED);
        else cv::ellipse(picture, at, size / 2, between(0, 180), 0, 360, colour, cv::FILLED);
    }

    // The patches are painted over the random shapes, which is what makes them flat.
    float light = 0.02f;
    for (const cv::Rect& patch : scene.patches) {
        picture(patch + origin).setTo(cv::Scalar::all(light));
        light *= 2;
    }
    // Dims what is already drawn, so the shapes stay visible: 0.45 becomes 0.036.
    picture(scene.dark + origin) *= 0.08;
    const auto centre = [&](const cv::Rect& r) { return (r.tl() + r.br()) / 2 + origin; };
    // Green clips in both discs at 0 EV. At -2 EV the inner one fits, 3 / 4 = 0.75, and at -4 EV
    // the outer one does too, 8 / 16 = 0.5.
    cv::circle(picture, centre(scene.lamp), scene.lamp.width / 2, cv::Scalar(10, 8, 5), cv::FILLED);
    cv::circle(picture, centre(scene.lamp), scene.lamp.width / 4, cv::Scalar(4, 3, 2), cv::FILLED);
    if (options.face) {
        const cv::Size half = scene.face.size() / 2;
        const cv::Point middle = centre(scene.face);
        cv::ellipse(picture, middle, half, 0, 0, 360, cv::Scalar(0.16, 0.11, 0.08), cv::FILLED);
        for (const int side : {-1, 1})
            cv::ellipse(picture, middle + cv::Point(side * half.width * 2 / 5, -half.height / 4), half / 7, 0, 0, 360,
                        cv::Scalar::all(0.02), cv::FILLED);
        cv::ellipse(picture, middle + cv::Point(0, half.height / 2), {half.width / 3, half.height / 12}, 0, 0, 360,
                    cv::Scalar(0.1, 0.03, 0.03), cv::FILLED);
    }
    cv::GaussianBlur(picture, picture, {}, 0.7);   // the lens
    return picture;
}

// Grows with the squared distance from the centre: 1 there, 1 + 0.35 * 2 = 1.7 in the corners.
float shading_gain(const ShootOptions& options, double x, double y) {   // 0 … 1 across the frame
    if (!options.shading) return 1;
    const double dx = 2 * x - 1, dy = 2 * y - 1;
    return float(1 + 0.35 * (dx * dx + dy * dy));
}

VrlInputInfo describe(const ShootOptions& options, float ev, int black) {
    VrlInputInfo info = {};
    for (int site = 0; site < 4; ++site) info.blackLevel[site] = black;
    awb_gains_to_bayer(white_balance, info.channelGain, _tag_NOR_BAYER_PATITEMN(options.pattern));
    // Exposure differs between frames by shutter alone, and the gains stay: -2 EV gives 25.
    info.shutter = 100 * std::exp2(ev);
    info.sensorGain = options.sensor_gain;
    info.ispGain = options.isp_gain;
    info.luxIndex = 400;
    info.adrc_gain = 1;
    info.bEnableLSC = 1;
    // The nodes run row by row, and dividing by 16 puts the outer ones exactly on the frame's
    // edges. All four channels get the same values, as the vignette has no colour.
    for (int c = 0; c < 4; ++c) {
        info.nLscChannelLength[c] = grid * grid;
        for (int i = 0; i < grid * grid; ++i)
            info.flscTable[c][i] = shading_gain(options, (i % grid) / (grid - 1.0), (i / grid) / (grid - 1.0));
    }
    return info;
}

// What the sensor gives: a mosaic behind the lens, with the noise of its light and of its own.
void expose(const ShootOptions& options, const cv::Mat3f& seen, float ev, int black, unsigned seed,
            cv::Mat1w& clean, cv::Mat1w& noisy) {
    const int white = (1 << options.depth) - 1;
    const float exposure = std::exp2(ev) / options.isp_gain, electrons = full_well / options.sensor_gain;
    clean.create(options.size);
    noisy.create(options.size);
    parallel_rows(clean.rows, [&](int y) {
        // Each row has a generator of its own, so the noise doesn't depend on which thread takes a
        // row or when. The factor keeps the rows of neighbouring seeds apart.
        std::mt19937 random(seed * 65537 + unsigned(y));
        std::normal_distribution<float> normal;
        for (int x = 0; x < clean.cols; ++x) {
            const int colour = colour_of(channel_at(options.pattern, 2 * (y & 1) + (x & 1)));
            const float lens = shading_gain(options, (x + 0.5) / clean.cols, (y + 0.5) / clean.rows);
            // Cubic interpolation can undershoot below zero beside bright edges, and a negative
            // value could reach the square root below.
            const float light = std::max(seen(y, x)[colour], 0.0f) * exposure / lens / white_balance[colour];
            // Shot noise has a variance equal to the electron count, and read noise adds its
            // square. At gain 16, light of 0.02 is 11.25 electrons: sqrt(11.25 + 6.25) / 562.5 is
            // about 0.0074 of full scale.
            const float noise = normal(random) * std::sqrt(light * electrons + read_noise * read_noise) / electrons;
            // Maps 0 to black and 1 to white, 1024 and 16383 at 14 bits. Noise may go below black,
            // down to 0, so dark areas keep their mean.
            const auto level = [&](float v) {
                return cv::saturate_cast<uint16_t>(std::clamp(black + v * float(white - black), 0.0f, float(white)));
            };
            clean(y, x) = level(light);
            noisy(y, x) = options.noise ? level(light + noise) : clean(y, x);
        }
    });
}
}

NightBurst shoot(const ShootOptions& options) {
    NightBurst burst{.options = options, .scene = places(options.size),
                     .frames = {}, .clean = {}, .motion = {}, .info = {}};
    const cv::Mat3f still = options.picture.empty() ? draw_scene(options, burst.scene) : options.picture;
    // A sixteenth of the range: 64, 256 or 1024 for 10, 12 or 14 bits.
    const int black = 1 << (options.depth - 4);
    std::mt19937 random(options.seed + 1);
    const auto part = [&](float most) { return most * (float(random() % 2001) / 1000 - 1); };

    for (size_t i = 0; i < options.ev.size(); ++i) {
        const float dx = part(options.shift), dy = part(options.shift), turn = part(options.rotation);
        const cv::Point2f centre(float(options.size.width) / 2, float(options.size.height) / 2);
        cv::Matx23d motion(1, 0, 0, 0, 1, 0);
        if (i) {
            motion = cv::getRotationMatrix2D(centre, turn, 1);
            motion(0, 2) += dx;
            motion(1, 2) += dy;
        }
        // This shares its pixels with `still`, and perhaps with the caller's picture, so the
        // object is painted into a clone; otherwise it would leave a trail through later frames.
        cv::Mat3f scene = still;
        if (options.moving_object) {
            scene = still.clone();
            const cv::Point moved(margin + 24 * int(i), margin);
            scene(burst.scene.object + moved).setTo(cv::Scalar(0.5, 0.45, 0.2));
        }
        // A scene point q is q - margin in the frame, so the shift loses the matrix times (margin,
        // margin). For frame 0 that is -64: scene pixel 64 lands on 0.
        cv::Matx23d from_scene = motion;   // the scene begins a margin before the frame
        for (int r = 0; r < 2; ++r) from_scene(r, 2) -= margin * (motion(r, 0) + motion(r, 1));
        cv::Mat3f seen;
        cv::warpAffine(scene, seen, from_scene, options.size, cv::INTER_CUBIC, cv::BORDER_REPLICATE);

        // Declared inside the loop: push_back shares the buffer, and create() would reuse one from
        // the pass before, making all frames the same.
        cv::Mat1w clean, noisy;
        expose(options, seen, options.ev[i], black, options.seed * 100 + unsigned(i), clean, noisy);
        burst.clean.push_back(clean);
        burst.frames.push_back(noisy);
        burst.motion.push_back(motion);
        burst.info.push_back(describe(options, options.ev[i], black));
    }
    return burst;
}

VrlInputImages NightBurst::images() {
    VrlInputImages images = {};
    images.frame_count = int32_t(frames.size());
    for (size_t i = 0; i < frames.size(); ++i) {
        // Not by convertRaw2Kvim, which reads the log level: another thread may be setting up its pipeline.
        const cv::Mat1w& frame = frames[i];
        images.images[i] = {combine_format(options.pattern, options.depth), frame.cols, frame.rows, {frame.data},
                            {int32_t(frame.step[0])}};
        images.ev[i] = options.ev[i];
    }
    return images;
}

// Replaces the neutral gains from raw_over() with those of frame i, which must exist.
_tag_RAWImage NightBurst::raw(size_t i) {
    _tag_RAWImage raw = raw_over(frames[i], options.pattern, options.depth);
    raw.ev = options.ev[i];
    raw.sensorGain = info[i].sensorGain;
    raw.ispGain = info[i].ispGain;
    raw.totalGain = raw.sensorGain * raw.ispGain;
    raw.adrcGain = info[i].adrc_gain;
    raw.shutter = info[i].shutter;
    std::copy(white_balance, white_balance + 3, raw.awbGain);
    std::copy(info[i].blackLevel, info[i].blackLevel + 4, raw.blackLevel);
    raw.luxIndex = info[i].luxIndex;
    return raw;
}

// Frame 0 can speak for the burst, since the table depends on the options alone. The single copy
// relies on both arrays having the same layout.
_tag_NOR_LenshadingTable NightBurst::lens_shading() const {
    _tag_NOR_LenshadingTable table = {.bEnableLSC = 1, .i32LSCWidth = grid, .i32LSCHeight = grid, .flscTable = {}};
    std::copy(&info[0].flscTable[0][0], &info[0].flscTable[0][0] + 4 * VRL_LSC_CELLS, &table.flscTable[0][0]);
    return table;
}

// The error is the root mean square for one channel. Its floor keeps identical images finite, at
// about 204 dB for 14 bits.
double psnr(const cv::Mat& a, const cv::Mat& b, cv::Rect where, int depth) {
    const double error = cv::norm(a(where), b(where), cv::NORM_L2) / std::sqrt(double(where.area()));
    return 20 * std::log10(((1 << depth) - 1) / std::max(error, 1e-6));
}

// Subtracts in float, since unsigned samples would cut negative differences to 0. A constant
// offset doesn't count, and independent noise of 20 in both images gives about 28.
double noise_between(const cv::Mat& a, const cv::Mat& b, cv::Rect where) {
    cv::Mat difference;
    cv::subtract(a(where), b(where), difference, cv::noArray(), CV_32F);
    cv::Scalar mean, deviation;
    cv::meanStdDev(difference, mean, deviation);
    return deviation[0];
}
