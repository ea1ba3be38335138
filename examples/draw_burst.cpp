// Draws a harbour at night and takes a burst of it by hand, for night_burst to work on.
//
//     draw_burst FOLDER           # writes burst.txt, and for each frame its samples and its VrlInputInfo
#include <cmath>
#include <filesystem>
#include <fstream>
#include <random>

#include <opencv2/imgproc.hpp>

#include "support/night_burst.h"

namespace {
const cv::Size frame = {2048, 1536};
// Picture coordinates less the margin give frame coordinates. The place is on the inn, below its
// sign and left of its windows: in the picture it ends at 1230 + 150 = 1380, and they begin at
// 1430.
const cv::Rect wall(1230 - scene_margin, 560 - scene_margin, 150, 260);   // evenly lit, in the frame

// Light that spills over, as around a lamp in damp air.
void glow(cv::Mat3f& picture, cv::Point at, double radius, cv::Scalar light) {
    // Four radii out the light is down to exp(-6), about 0.25 %, so the edge of the square doesn't
    // show.
    const int reach = int(4 * radius);
    const cv::Rect part = cv::Rect(at.x - reach, at.y - reach, 2 * reach, 2 * reach) & cv::Rect({}, picture.size());
    for (int y = part.y; y < part.br().y; ++y)
        for (int x = part.x; x < part.br().x; ++x) {
            const double d = std::hypot(x - at.x, y - at.y) / radius;
            for (int c = 0; c < 3; ++c) picture(y, x)[c] += float(light[c] * std::exp(-1.5 * d));
        }
}

void building(cv::Mat3f& picture, cv::Rect house, cv::Scalar facade, std::mt19937& random) {
    cv::rectangle(picture, house, facade, cv::FILLED);
    for (int y = house.y + 18; y + 30 < house.br().y; y += 44)
        for (int x = house.x + 14; x + 20 < house.br().x; x += 34) {
            // About two windows of three stay nearly dark; the others get 0.15 to 0.447. Only
            // these draw a second number, so a change here shifts everything drawn from random
            // afterwards.
            const double light = random() % 3 ? 0.012 : 0.15 + 0.3 * double(random() % 100) / 100;
            cv::rectangle(picture, cv::Rect(x, y, 18, 26), cv::Scalar(1, 0.72, 0.4) * light, cv::FILLED);
            cv::line(picture, {x + 9, y}, {x + 9, y + 25}, facade, 2);
        }
}

// Painted from back to front, as each shape covers what is under it. The water comes last because
// it mirrors the finished rows above the shore.
cv::Mat3f harbour() {
    std::mt19937 random(7);
    // to is left out and must be above from: between(-10, 30) gives -10 to 29.
    const auto between = [&](int from, int to) { return from + int(random() % unsigned(to - from)); };
    cv::Mat3f picture(frame + cv::Size(2 * scene_margin, 2 * scene_margin));
    const int shore = picture.rows * 5 / 8;
    for (int y = 0; y < shore; ++y) {
        const double low = double(y) / shore;
        picture.row(y).setTo(cv::Scalar(0.008 + 0.05 * low * low, 0.012 + 0.035 * low * low, 0.035 + 0.03 * low));
    }
    for (int i = 0; i < 250; ++i) picture(between(0, shore / 2), between(0, picture.cols)) += cv::Vec3f::all(0.5f);
    cv::circle(picture, {430, 260}, 62, cv::Scalar(0.9, 0.86, 0.75), cv::FILLED, cv::LINE_AA);
    for (const cv::Vec3i& sea : {cv::Vec3i(410, 240, 14), {450, 280, 20}, {440, 230, 8}})
        cv::circle(picture, {sea[0], sea[1]}, sea[2], cv::Scalar(0.7, 0.67, 0.6), cv::FILLED, cv::LINE_AA);
    glow(picture, {430, 260}, 130, {0.05, 0.05, 0.06});

    for (int x = -20; x < picture.cols;) {
        const int width = between(120, 260), height = between(200, 520);
        const double light = 0.012 + 0.02 * between(0, 100) / 100;
        building(picture, {x, shore - height, width, height}, cv::Scalar(light, light * 0.9, light * 0.95), random);
        // Neighbours overlap by up to 10 px or leave up to 29 open. The step is at least 120 - 10
        // = 110, so the loop ends.
        x += width + between(-10, 30);
    }
    // the inn, with its wall
    cv::rectangle(picture, cv::Rect(1200, 450, 460, shore - 450), cv::Scalar(0.09, 0.06, 0.045), cv::FILLED);
    cv::putText(picture, "VESPERINE", {1216, 535}, cv::FONT_HERSHEY_DUPLEX, 2.4, cv::Scalar(2.2, 0.25, 0.5), 7,
                cv::LINE_AA);
    for (int x = 1430; x < 1640; x += 70)
        cv::rectangle(picture, cv::Rect(x, 640, 46, 80), cv::Scalar(0.9, 0.6, 0.3), cv::FILLED);
    for (int x = 160; x < picture.cols; x += 420) {
        cv::line(picture, {x, shore}, {x, shore - 190}, cv::Scalar::all(0.01), 8);
        cv::circle(picture, {x, shore - 200}, 15, cv::Scalar(12, 9, 5), cv::FILLED, cv::LINE_AA);
        glow(picture, {x, shore - 200}, 60, {0.5, 0.36, 0.18});
    }
    const cv::Mat3f city = picture.rowRange(0, shore).clone();
    for (int y = shore; y < picture.rows; ++y)            // the water
        for (int x = 0; x < picture.cols; ++x) {
            const double depth = y - shore;
            const double phase = depth * 0.5 + 2.5 * std::sin(x * 0.013 + depth * 0.11) + std::sin(x * 0.031);
            const double ripple = std::sin(phase);
            // Each row down looks 1.5 rows further up, and the ripple moves that by up to 3 +
            // depth / 7. At depth 100 it is 151 rows above the shore, give or take 17. The clamp
            // matters at the shore, where a negative ripple would point into the water.
            const int from = std::clamp(int(shore - 1 - 1.5 * depth - (3 + depth / 7) * ripple), 0, shore - 1);
            picture(y, x) = city(from, x) * 0.45f + cv::Vec3f(0.003f, 0.006f, 0.012f);
        }
    cv::Mat water = picture.rowRange(shore, picture.rows);
    cv::GaussianBlur(water, water, {}, 3, 1);
    cv::GaussianBlur(picture, picture, {}, 0.8);          // the lens
    return picture;
}
}

int main(int count, char** arguments) {
    if (count != 2) return 2;
    const std::filesystem::path folder = arguments[1];
    std::filesystem::create_directories(folder);
    // Three exposures, with six frames at the brightest and one at each darker: a burst needs at
    // least two at the brightest.
    NightBurst burst = shoot({.size = frame, .ev = {0, 0, 0, 0, 0, 0, -2, -4}, .shift = 6, .picture = harbour()});

    // night_burst reads this text in the same order: size and format, the wall as corner and size,
    // then EV and name for each frame.
    std::ofstream text(folder / "burst.txt");
    text << frame.width << ' ' << frame.height << ' ' << burst.images().images[0].u32PixelArrayFormat << '\n'
         << wall.x << ' ' << wall.y << ' ' << wall.width << ' ' << wall.height << '\n';
    for (size_t i = 0; i < burst.frames.size(); ++i) {
        const std::string name = "frame_" + std::to_string(i);
        text << burst.options.ev[i] << ' ' << name << '\n';
        std::ofstream(folder / (name + ".raw"), std::ios::binary)
            .write(reinterpret_cast<const char*>(burst.frames[i].data), 2 * frame.area());
        // The struct goes out as it lies in memory, so writer and reader must agree on its layout.
        std::ofstream(folder / (name + ".info"), std::ios::binary)
            .write(reinterpret_cast<const char*>(&burst.info[i]), sizeof burst.info[i]);
    }
    // A failed write sticks to the stream, so this also tells of earlier ones to burst.txt.
    return text.flush() ? 0 : 1;
}
