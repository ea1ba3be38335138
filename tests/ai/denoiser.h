// The AI denoise from set-up to release, with frames for it.
//
//     cv::Mat1w frame = random_frame({1000, 800});
//     EXPECT_EQ(Denoiser(params(frame.size()), "identity").run(frame), ok);            // in the neural runtime
//     EXPECT_EQ(Denoiser(gpu_params(frame.size()), scaling_net()).run(frame), ok);     // on the GPU
#pragma once
#include <algorithm>
#include <cmath>

#include <opencv2/core.hpp>

#include "ai/denoise_handle.h"
#include "common/bayer.h"
#include "ops/elements/elements.h"
#include "support/property.h"

// The codes of the patterns RGGB, GRBG, GBRG and BGGR.
constexpr int bayer_codes[] = {ai_rggb, ai_grbg, ai_gbrg, ai_bggr};

inline AIDenoiseParam params(cv::Size size, int bayer = ai_rggb) {
    AIDenoiseParam param = {};
    AIDenoise_GetDefaultParam(&param);
    param.height = size.height;
    param.width = size.width;
    param.bayer = bayer;
    param.iModelindex = 3814;
    param.iUse_hta = 2;
    return param;
}

inline AIDenoiseParam gpu_params(cv::Size size, int bayer = ai_rggb, int use_hta = 0) {
    AIDenoiseParam param = params(size, bayer);
    param.iModelindex = 33617;
    param.iUse_hta = use_hta;
    return param;
}

// A net for the GPU that multiplies each plane by its factor.
inline ops::Blobs scaling_net(const std::vector<float>& factors = {1, 1, 1, 1}) {
    ops::NetBuilder b(ops::DataType::f16);
    b.output(ops::scale(b, b.input({1, 4, tile_side, tile_side}), factors));
    return b.finish(ops::Backend::opencl);
}

// The runtime takes its orders when the networks are created.
class Denoiser {
public:
    explicit Denoiser(const AIDenoiseParam& param, const char* orders = "") : param(param) {
        const Property given("neuron_orders", orders);
        created = AIDenoise_Init(&handle, &param);
        prepared = AIDenoise_GPUPrePostInit(nullptr, handle, &param);
    }
    // On the GPU, with another net than the model's.
    Denoiser(const AIDenoiseParam& param, const ops::Blobs& net) : param(param), handle(new AIDenoiseHandle) {
        handle->model = param.iModelindex;
        handle->add_noise = param.iAdd_noise;
        created = AIDenoise_CreateGpuNet(net.graph, net.weights, handle->gpu_net);
        prepared = AIDenoise_GPUPrePostInit(nullptr, handle, &param);
    }
    Denoiser(const Denoiser&) = delete;
    ~Denoiser() {
        AIDenoise_GPUPrePostUninit(nullptr, handle, &param);
        AIDenoise_Uninit(handle, &param);
    }
    int run(cv::Mat1w& frame, VrlCancelCallback cancel = nullptr, void* data = nullptr) {
        return AIDenoise_Process(handle, &param, frame.ptr<uint16_t>(), cancel, data);
    }
    AIDenoiseParam param;
    AIDenoiseHandle* handle = nullptr;
    int created, prepared;
};

inline cv::Mat1w random_frame(cv::Size size, int levels = 16384) {
    cv::Mat1w frame(size);
    cv::RNG(7).fill(frame, cv::RNG::UNIFORM, 0, levels);
    return frame;
}

inline cv::Mat1w without_red(const cv::Mat1w& frame, int bayer) {
    const int side = bayer > ai_gbrg ? 2 : 1;   // of one colour, in samples
    const int red = site_of(int(std::ranges::find(bayer_codes, bayer % 4) - bayer_codes), channel_r);
    cv::Mat1w out = frame.clone();
    for (int y = 0; y < out.rows; ++y)
        for (int x = 0; x < out.cols; ++x)
            if ((y / side & 1) == row_of(red) && (x / side & 1) == column_of(red)) out(y, x) = 0;
    return out;
}

inline double largest_difference(const cv::Mat& a, const cv::Mat& b) { return cv::norm(a, b, cv::NORM_INF); }

// Linear 14-bit samples as a display shows them, 0 … 1.
inline cv::Mat1f displayed(const cv::Mat1w& frame) {
    cv::Mat1f out;
    frame.convertTo(out, CV_32F, 1 / 16383.0);
    cv::pow(out, 1 / 2.2, out);
    return out;
}

inline double decibels(const cv::Mat1w& a, const cv::Mat1w& b) {
    return -20 * std::log10(cv::norm(displayed(a), displayed(b), cv::NORM_L2) / std::sqrt(double(a.total())));
}
