/*
 * Reads a binary PPM picture, turns it into a linear-light scene that shoot() can take, and gives
 * the places of its parts.
 */
#include "support/photograph.h"

#include <fstream>

#include <opencv2/imgproc.hpp>

cv::Mat3b photograph() {
    std::ifstream file(PHOTOGRAPH, std::ios::binary);
    std::string magic;
    // get() consumes the one whitespace byte that ends the header; the pixels start right after
    // it.
    int width = 0, height = 0, white = 0;
    (file >> magic >> width >> height >> white).get();
    cv::Mat3b picture(height, width);
    file.read(picture.ptr<char>(), std::streamsize(picture.total() * picture.elemSize()));
    INVARIANT(file && magic == "P6" && white == 255);
    cv::cvtColor(picture, picture, cv::COLOR_RGB2BGR);
    return picture;
}

ShootOptions photograph_at_night(float light) {
    constexpr double gamma = 2.2;
    ShootOptions options = {.size = {768, 896}};
    cv::Mat3f scene;
    photograph().convertTo(scene, CV_32F, 1.0 / 255);
    cv::cvtColor(scene, scene, cv::COLOR_BGR2RGB);
    // Undoes the display gamma before scaling, so that `light` and the resize work on linear
    // light: 0.5 becomes about 0.22.
    cv::pow(scene, gamma, scene);
    cv::resize(scene * light, scene, options.size);
    // shoot() expects this border around the frame.
    constexpr int margin = scene_margin;
    cv::copyMakeBorder(scene, options.picture, margin, margin, margin, margin, cv::BORDER_REPLICATE);
    return options;
}

PhotographPlaces::PhotographPlaces(cv::Size size) {
    // Percentages of width and height, so the places fit any size.
    const auto in_per_cent = [&](int left, int right, int top, int bottom) {
        return cv::Rect(cv::Point(size.width * left / 100, size.height * top / 100),
                        cv::Point(size.width * right / 100, size.height * bottom / 100));
    };
    face = in_per_cent(40, 60, 25, 50);
    chest = in_per_cent(15, 85, 78, 95);
    left_of_head = in_per_cent(2, 20, 5, 55);
    right_of_head = in_per_cent(80, 98, 5, 55);
}
