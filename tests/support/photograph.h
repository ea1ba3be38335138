// A photograph of a person before a flag, head and chest, 512 x 600 px.
#pragma once
#include <opencv2/core.hpp>

#include "support/night_burst.h"

cv::Mat3b photograph();        // B, G, R

// As the scene of a burst of 768 x 896 px, in linear light: its white is that part of the full scale.
ShootOptions photograph_at_night(float light);

// Parts of it, in a picture of any size.
struct PhotographPlaces {
    explicit PhotographPlaces(cv::Size size);
    cv::Rect face, chest, left_of_head, right_of_head;
};
