// The night pipeline as a camera sets it up, also with the settings that the exported functions don't offer.
//
//     cv::Mat1w result;
//     EXPECT_EQ(Pipeline({.camerastate = 3, .cameramode = 1651}).run(burst, result), ok);
#pragma once
#include <gtest/gtest.h>

#include <memory>

#include "common/check.h"
#include "common/raw_format.h"
#include "dkr/tenebra.h"
#include "support/needs_denoise.h"
#include "support/night_burst.h"
#include "support/property.h"

struct PipelineOptions {
    cv::Size size = {1200, 900};
    const char* orders = usual_neuron_orders;
    int model = 3814;
    int use_hta = 2;
    int camerastate = 2;
    int cameramode = 1;
    int ai_workmode = 1;
    bool enable_inputgic = false;
    int scenemode = 0;
    VrlTuningParam tuning = {};    // without one from select_tuning, the pipeline takes that of the camera mode
};

struct Pipeline {
    explicit Pipeline(const PipelineOptions& options) {
        setup->ai_workmode = options.ai_workmode;
        setup->ai_model_index[0] = options.model;
        setup->enable_inputgic = options.enable_inputgic;
        setup->use_hta = options.use_hta;
        setup->camerastate = options.camerastate;
        setup->cameramode = options.cameramode;
        setup->width = options.size.width;
        setup->height = options.size.height;
        setup->dumppath = "";
        setup->tuning = options.tuning;
        setup->scenemode = options.scenemode;
        const Property given("neuron_orders", options.orders);
        EXPECT_EQ(Tenebra_Init(nullptr, &state, setup.get()), ok);
    }
    explicit Pipeline(const char* orders, int model = 3814) : Pipeline({.orders = orders, .model = model}) {}
    ~Pipeline() { Tenebra_Uninit(state); }

    // Works on a copy of the frames.
    int run(NightBurst burst, cv::Mat1w& result, const Cancel& cancel = {}, MemMgrHandle memory = nullptr) {
        std::vector<_tag_RAWImage> frames;
        for (size_t i = 0; i < burst.frames.size(); ++i) {
            burst.frames[i] = burst.frames[i].clone();
            frames.push_back(burst.raw(i));
        }
        setup->lsc = burst.lens_shading();
        setup->croprect = {};
        result.create(burst.options.size);
        KVIMOFFSCREEN output = {};
        convertRaw2Kvim(result, &output, burst.options.pattern, burst.options.depth);
        return Tenebra_Run(memory, state, frames, setup.get(), &output, cancel);
    }
    std::unique_ptr<TenebraInitParam> setup = std::make_unique<TenebraInitParam>();
    TenebraState* state = nullptr;
};

// Whole cells that show the patch in every frame.
inline cv::Rect inside(cv::Rect patch) {
    constexpr int rim = 12;
    return {(patch.x + rim) & ~1, (patch.y + rim) & ~1, (patch.width - 2 * rim) & ~1, (patch.height - 2 * rim) & ~1};
}

// Of one colour in a flat part of the frame, whose width is even.
inline double grain(const cv::Mat1w& frame, cv::Rect part) {
    const cv::Mat cells = frame(part).clone().reshape(2, part.height / 2).colRange(0, part.width / 2);
    cv::Scalar mean, deviation;
    cv::meanStdDev(cells, mean, deviation);
    return deviation[0];
}
