// What the AI denoise of a 12-megapixel frame costs in the neural runtime and on the GPU: all of it, and without the
// network itself. The difference in memory is what the two instances of the runtime work in.
#include <cstdlib>

#include "ai/denoiser.h"
#include "bench.h"
#include "engine/opencl/opencl.h"
#include "ops/convolution/convolution.h"
#include "support/night_burst.h"

namespace {
void check(int status) {
    if (status) std::printf("Failed with %d.\n", status), std::exit(1);
}

// Multiply-adds a millisecond of a net that works on what lies in its tensors.
double rate(TarnNet* net, double products) {
    return products / fastest([&] { check(Tarn_Net_Forward(net, nullptr) || tarn_cl_finish()); }, 10);
}

// The layer that bench/ops/opencl.cpp measures.
double rate_of_half_3x3() {
    constexpr ops::Shape shape = {1, 32, 272, 272};
    const std::vector<float> weights(size_t(shape.c * shape.c * 3 * 3), 0.01f);
    ops::NetBuilder b(ops::DataType::f16);
    b.output(ops::conv(b, b.input(shape), {.kernel = 3, .pad = 1}, weights));
    const ops::Blobs blobs = b.finish(ops::Backend::opencl);
    EngineModel model;
    std::vector<float> input(shape.elements(), 1);
    check(model.open(nullptr, blobs.graph, blobs.weights) || Tarn_Net_SetInputData(model.net(), 0, input.data()) ||
          Tarn_Net_Forward(model.net(), nullptr) || Tarn_Net_SetInputData(model.net(), 0, nullptr));
    return rate(model.net(), double(weights.size()) * shape.h * shape.w);
}

// Of a tile in denoise_network.cpp: the pairs of channels at each size, times the taps for each cell of that size.
constexpr double network_products = double(tile_cells) * (9 * (4 * 16 + 16 * 16 + 16 * 4) +
                                                          (9 * (16 * 32 + 2 * 32 * 32) + 4 * 32 * 16) / 4.0 +
                                                          (9 * (32 * 48 + 48 * 48) + 4 * 48 * 32) / 16.0);
}

int main() {
    const cv::Mat1w noisy = shoot({.size = {4000, 3000}, .ev = {0}}).frames[0];
    cv::Mat1w frame = noisy.clone(), copy = noisy.clone();
    const auto running = [&](Denoiser& denoiser) { return [&] { check(denoiser.run(frame)); }; };
    for (const char* const orders : {"", "identity"}) {
        peak_memory();
        const double before = peak_memory();
        Denoiser denoiser(params(frame.size()), orders);
        compare(*orders ? "tiles, tables and flips alone" : "denoising a frame", running(denoiser),
                "copying the frame", [&] { frame.copyTo(copy); });
        std::printf("%-44s %9.0f MB\n", "    holding", peak_memory() - before);
    }

    Denoiser unit(params(frame.size())), split(gpu_params(frame.size(), ai_rggb, 1));
    Denoiser gpu(gpu_params(frame.size())), stages(gpu_params(frame.size()), scaling_net());
    constexpr int turns = 3;
    compare("on the GPU, its stages alone", running(stages), "the neural runtime", running(unit), turns);
    compare("on the GPU", running(gpu), "the neural runtime", running(unit), turns);
    compare("in split mode", running(split), "the neural runtime", running(unit), turns);
    const double share = rate(gpu.handle->gpu_net.net(), network_products) / rate_of_half_3x3();
    std::printf("%-44s %9.0f %% of the rate of 3 x 3 in half\n", "the network on the GPU", 100 * share);
}
