// A camera service in miniature: a handle that is set up, and a burst to give to it.
//
//     Camera camera({640, 480});
//     const Shot shot = camera.take(burst);
//     EXPECT_EQ(shot.status, ok);
#pragma once
#include <gtest/gtest.h>

#include <map>
#include <sstream>

#include "api/context.h"
#include "support/needs_denoise.h"
#include "support/night_burst.h"
#include "support/sweep.h"

struct Shot {
    int status;
    cv::Mat1w picture;
    __tag_rect crop;
};

// What a caller may leave out.
struct Wishes {
    const VrlFaceInput* faces = nullptr;
    const VrlTuningBlock* tuning = nullptr;
    VrlCancelCallback cancel = nullptr;
    void* user_data = nullptr;
};

struct Camera {
    VrlContext* handle = nullptr;

    explicit Camera(cv::Size size, int mode = 1, int camera_state = 2) {
        EXPECT_EQ(NOR_VRL_Init(&handle, mode, size.width, size.height), ok);
        handle->camera_state = camera_state;   // which no caller can
        EXPECT_EQ(NOR_VRL_PreProcess(handle), ok);
    }
    ~Camera() { NOR_VRL_Uninit(&handle); }

    // The pipeline works on a copy of the frames. Those that lie in one memory do so there, too.
    Shot take(NightBurst burst, const Wishes& wishes = {}) {
        std::map<const uint8_t*, cv::Mat1w> copies;
        for (cv::Mat1w& frame : burst.frames) {
            cv::Mat1w& copy = copies[frame.data];
            if (copy.empty()) copy = frame.clone();
            frame = copy;
        }
        VrlInputImages images = burst.images();
        for (int i = 0; i < images.frame_count; ++i) {
            images.frame_index = i;
            if (const int status = NOR_VRL_AddOneInputInfo(handle, &burst.info[size_t(i)], &images))
                return {status, {}, {}};
        }
        Shot shot = {ok, cv::Mat1w::zeros(burst.options.size), {}};
        images.images[0].pu8Plane[0] = shot.picture.data;
        shot.status = NOR_VRL_Process(handle, wishes.faces, &images, wishes.tuning, 0, &shot.crop, wishes.cancel,
                                      wishes.user_data);
        return shot;
    }
};

// What a call writes into the log at error priority, a line each.
template <class Call> std::vector<std::string> errors_of(Call&& call) {
    testing::internal::CaptureStderr();
    call();
    std::istringstream log(testing::internal::GetCapturedStderr());
    std::vector<std::string> errors;
    for (std::string line; std::getline(log, line);)
        if (line.starts_with("E/")) errors.push_back(line);
    return errors;
}

inline bool same_pixels(const cv::Mat& a, const cv::Mat& b) {
    return a.size() == b.size() && cv::norm(a, b, cv::NORM_INF) == 0;
}
