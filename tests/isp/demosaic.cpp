#include <gtest/gtest.h>

#include <cmath>

#include "common/bayer.h"
#include "isp/demosaic.h"
#include "support/night_burst.h"
#include "support/rows.h"

using namespace raw_engine;

namespace {
cv::Mat1w mosaic_of(const cv::Mat3w& picture, int pattern) {
    cv::Mat1w raw(picture.size());
    for (int y = 0; y < raw.rows; ++y)
        for (int x = 0; x < raw.cols; ++x)
            raw(y, x) = picture(y, x)[colour_of(channel_at(pattern, 2 * (y & 1) + (x & 1)))];
    return raw;
}

cv::Mat3s in_colour(const cv::Mat& raw, int pattern, int method) {
    cv::Mat rgb(raw.size(), CV_16SC3, cv::Scalar::all(-77));
    const uchar* const pixels = rgb.data;
    demosaic(raw, rgb, pattern, method);
    EXPECT_EQ(rgb.data, pixels);
    return rgb;
}

// Rings that get finer towards the edges.
cv::Mat3w zone_plate() {
    cv::Mat3w picture(520, 600);
    for (int y = 0; y < picture.rows; ++y)
        for (int x = 0; x < picture.cols; ++x) {
            const cv::Point from_centre(x - picture.cols / 2, y - picture.rows / 2);
            const double green = 8000 + 6000 * std::cos(CV_PI * from_centre.dot(from_centre) / 1600);
            picture(y, x) = cv::Vec3d(0.8, 1, 0.6) * green;
        }
    return picture;
}

cv::Mat without_rim(const cv::Mat& image, int rim) {
    return image(cv::Rect(rim, rim, image.cols - 2 * rim, image.rows - 2 * rim));
}
}

TEST(Demosaic, AFlatColourComesBackExactlyAtAnySize) {
    const cv::Vec3w colour(3000, 2000, 1000);
    for (const int method : {method_ahd, method_bilinear, method_ppg, method_rcd})
        for (const cv::Size size : {cv::Size(2, 2), {4, 8}, {18, 20}, {150, 220}, {258, 240}})
            for (const int pattern : {0, 1, 2, 3, 4, -1}) {
                if (method == method_bilinear && size.height == 2) continue;   // which has no row to repeat
                const cv::Mat3w flat(size, colour);
                const cv::Mat raw = retyped(mosaic_of(flat, is_bayer_pattern(pattern) ? pattern : QBP_BGGR), CV_16SC1);
                EXPECT_EQ(cv::norm(in_colour(raw, pattern, method), cv::Mat3s(flat), cv::NORM_INF), 0)
                    << method << ' ' << size << ' ' << pattern;
            }
}

TEST(Demosaic, FineRingsComeBackWithoutSeams) {
    const struct { int method; double decibels; int seams; } cases[] = {
        {method_bilinear, 27.2, 0}, {method_ahd, 33.8, 0}, {method_ppg, 35.5, 0}, {method_rcd, 38.0, 2}};
    const cv::Mat3w picture = zone_plate();
    const cv::Rect later(cv::Point(100, 100), cv::Point(picture.size()));   // its tiles lie elsewhere
    for (int pattern = 0; pattern < 4; ++pattern)
        for (const auto& [method, decibels, seams] : cases) {
            SCOPED_TRACE(testing::Message() << "method " << method << ", pattern " << pattern);
            const cv::Mat1w raw = mosaic_of(picture, pattern);
            const cv::Mat3s rgb = in_colour(raw, pattern, method);
            const cv::Mat found = without_rim(rgb, 10).reshape(1);
            const cv::Mat truth = without_rim(cv::Mat3s(picture), 10).reshape(1);
            EXPECT_NEAR(psnr(found, truth, {{}, found.size()}, 14), decibels, 0.3);
            const cv::Mat3s part = in_colour(raw(later), pattern, method);
            EXPECT_LE(cv::norm(without_rim(part, 10), without_rim(rgb(later), 10), cv::NORM_INF), seams);
            const ShuffledRows shuffled;
            EXPECT_EQ(cv::norm(in_colour(raw, pattern, method), rgb, cv::NORM_INF), 0);
        }
}

TEST(Demosaic, AtTheEdgeColoursAreMeansOfThoseBeside) {
    const cv::Mat1w raw = (cv::Mat1w(2, 4) << 100, 11, 103, 20, 14, 50, 16, 70);
    for (const int method : {method_ahd, method_ppg, method_rcd}) {
        const int half = method != method_rcd;   // which cuts it off
        const cv::Mat3s rgb = in_colour(raw, QBP_RGGB, method);
        EXPECT_EQ(rgb(0, 0), cv::Vec3s(100, short(12 + half), 50)) << method;
        EXPECT_EQ(rgb(0, 1), cv::Vec3s(short(101 + half), 11, 50)) << method;
    }
}

TEST(Demosaic, BesideAGreenSpeckOnlyPpgFallsBelowZero) {
    cv::Mat1w raw = cv::Mat1w::zeros(32, 32);
    raw(16, 15) = raw(16, 17) = raw(15, 16) = raw(17, 16) = 8000;
    for (const int method : {method_ahd, method_ppg, method_rcd}) {
        double least;
        cv::minMaxLoc(in_colour(raw, QBP_RGGB, method).reshape(1), &least);
        EXPECT_EQ(least < 0, method == method_ppg) << method;
    }
}

TEST(Demosaic, TheMatrixCutsOffAndClamps) {
    const float matrix[9] = {1.5f, 0, 0, 0, 1, -0.5f, 0, -1, 0.75f};
    cv::Mat image(1, 2, CV_16SC3);
    image.at<cv::Vec3s>(0, 0) = {12000, 1001, 801};
    image.at<cv::Vec3s>(0, 1) = {333, 0, 401};
    linear_srgb(image, matrix, 14);
    EXPECT_EQ(image.at<cv::Vec3s>(0, 0), cv::Vec3s(16383, 600, 0));
    EXPECT_EQ(image.at<cv::Vec3s>(0, 1), cv::Vec3s(499, 0, 300));
}

// Each sample is its own place's number, so that every neighbour that counts shows.
TEST(Demosaic, GreenIsTheMeanOfTheGreensBeside) {
    cv::Mat raw(4, 6, CV_16UC1);
    for (int i = 0; i < 24; ++i) raw.at<uint16_t>(i / 6, i % 6) = uint16_t(i * i);
    const cv::Mat red_first = bayer_interG_bilinear(raw, QBP_RGGB), green_first = bayer_interG_bilinear(raw, QBP_GRBG);
    const auto at = [](const cv::Mat& image, int y, int x) { return int(image.at<uint16_t>(y, x)); };
    EXPECT_EQ(at(red_first, 0, 0), (1 + 36) / 2);
    EXPECT_EQ(at(red_first, 0, 2), (1 + 9) / 2);                      // the green below doesn't count
    EXPECT_EQ(at(red_first, 2, 0), (36 + 324) / 2);
    EXPECT_EQ(at(red_first, 1, 1), (36 + 64 + 1 + 169 + 2) / 4);
    EXPECT_EQ(at(red_first, 3, 5), (484 + 289) / 2);
    EXPECT_EQ(at(red_first, 1, 2), 64);                               // green already
    EXPECT_EQ(at(green_first, 0, 5), (16 + 121 + 1) / 2);             // the one corner that rounds up
    EXPECT_EQ(at(green_first, 3, 0), (144 + 361) / 2);
    EXPECT_EQ(at(green_first, 1, 0), (0 + 144) / 2);
    EXPECT_EQ(at(green_first, 2, 1), (144 + 196 + 49 + 361 + 2) / 4);
}
