#include <gtest/gtest.h>

#include "common/bayer.h"
#include "isp/demosaic.h"

namespace {
constexpr int levels[3] = {3000, 2000, 1000};   // R, G, B

cv::Mat flat_mosaic(int pattern) {
    cv::Mat raw(12, 16, CV_16SC1);
    for (int y = 0; y < raw.rows; ++y)
        for (int x = 0; x < raw.cols; ++x)
            raw.at<int16_t>(y, x) = int16_t(levels[colour_of(channel_at(pattern, 2 * (y & 1) + (x & 1)))]);
    return raw;
}
}

TEST(Demosaic, ColoursLandInTheirChannelForEveryPattern) {
    for (int pattern = 0; pattern < 4; ++pattern) {
        cv::Mat rgb(12, 16, CV_16SC3);
        const uchar* const pixels = rgb.data;
        raw_engine::demosaic(flat_mosaic(pattern), rgb, pattern, 1);
        EXPECT_EQ(rgb.data, pixels);
        EXPECT_EQ(cv::norm(rgb, cv::Mat(12, 16, CV_16SC3, cv::Scalar(3000, 2000, 1000)), cv::NORM_INF), 0) << pattern;
    }
}

TEST(Demosaic, TheMatrixCutsOffAndClamps) {
    const float matrix[9] = {1.5f, 0, 0, 0, 1, -0.5f, 0, -1, 0.75f};
    cv::Mat image(1, 2, CV_16SC3);
    image.at<cv::Vec3s>(0, 0) = {12000, 1001, 801};
    image.at<cv::Vec3s>(0, 1) = {333, 0, 401};
    raw_engine::linear_srgb(image, matrix, 14);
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
