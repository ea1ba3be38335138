// The camera operators on a frame of 1920 x 1080, against OpenCV on one thread. Its resize and its warp begin with
// colours, ours with NV21. Only the layer is timed, not what the net's edges copy.
#include <opencv2/imgproc.hpp>

#include "bench.h"
#include "common/check.h"
#include "engine/engine_model.h"
#include "ops/camera/camera.h"

using namespace ops;

namespace {
constexpr Extent frame = {1080, 1920}, small = {320, 320};
constexpr int turns = 100;

// Finishes the net that b describes, runs it whole once, then times the kernel of its first layer
// directly. The operator under test therefore has to be layer 0.
template <class Other>
void time_layer(const char* name, NetBuilder& b, Tensor result, cv::Mat& input, const char* other_name, Other&& other) {
    b.output(result);
    const Blobs blobs = b.finish(Backend::cpu);
    EngineModel model;
    INVARIANT(!model.open(nullptr, blobs.graph, blobs.weights));
    TarnNet* const net = model.net();
    std::vector<uint8_t> output(b.shape(result).elements());
    Tarn_Net_SetInputData(net, 0, input.data);
    Tarn_Net_SetOutputData(net, 0, output.data());
    // Has to come before the timing: the bare kernel works on what this forward has brought into
    // the net's tensors.
    INVARIANT(!Tarn_Net_Forward(net, nullptr));
    const uint32_t layer = entries(net, net->layers)[0], state = at<TarnLayer>(net, layer)->state;
    const auto run = [&] { INVARIANT(!tarn_kernel_record(net, state)->run(net, state, layer)); };
    compare(name, run, other_name, other, turns);
}
}

int main() {
    cv::setNumThreads(1);
    // NV21 has a full plane of luminance and half as many rows of interleaved chroma: 1080 * 3 / 2
    // = 1620 rows of 1920 bytes.
    cv::Mat nv21(frame.h * 3 / 2, frame.w, CV_8UC1), colours(frame.h, frame.w, CV_8UC3), theirs;
    cv::randu(nv21, 0, 256);
    cv::randu(colours, 0, 256);
    // Each row gets a builder of its own, because time_layer finishes it. describe adds the
    // operator to the camera input and returns its result.
    const auto from_nv21 = [&](const char* name, auto describe, const char* other_name, auto other) {
        NetBuilder b(DataType::u8);
        time_layer(name, b, describe(b, camera_input(b, TarnLayout::nv21, frame)), nv21, other_name, other);
    };

    from_nv21("NV21 to RGB", [](NetBuilder& b, const CameraImage& image) { return to_colours(b, image); },
              "cvtColor", [&] { cv::cvtColor(nv21, theirs, cv::COLOR_YUV2RGB_NV21); });

    NetBuilder back(DataType::u8);
    // The net wants three planes and colours is interleaved, but both have 1080 x 1920 x 3 bytes.
    // As they are random, their order doesn't matter for the time.
    const Tensor planes = back.input({1, 3, frame.h, frame.w}, {.range = Range{0, 255}});
    time_layer("RGB to I420", back, to_yuv(back, planes, TarnLayout::i420).tensors[0], colours,
               "cvtColor", [&] { cv::cvtColor(colours, theirs, cv::COLOR_RGB2YUV_I420); });

    constexpr ImageWindow whole = {0, 0, frame.h, frame.w};
    from_nv21("NV21, resized to 320 x 320 RGB",
              [&](NetBuilder& b, const CameraImage& image) { return crop_resize(b, image, whole, small); },
              "resize", [&] { cv::resize(colours, theirs, {small.w, small.h}, 0, 0, cv::INTER_LINEAR); });

    constexpr TurnedWindow window = {800, frame.w / 2, frame.h / 2, small.w / 2, small.h / 2, 17};
    // Maps from the small output to the source, hence WARP_INVERSE_MAP below. The scale is the
    // number of source pixels for each output pixel: a window 800 wide on 320 gives 2.5.
    cv::Mat1d to_source = cv::getRotationMatrix2D(cv::Point(window.centre_x, window.centre_y), window.degrees,
                                                  double(window.size.w) / small.w);
    // The rotation leaves the centre of the output where it is; this shift then moves it to the
    // window's centre in the source.
    to_source(0, 2) += window.source_x - window.centre_x;
    to_source(1, 2) += window.source_y - window.centre_y;
    const auto warp_affine = [&] {
        cv::warpAffine(colours, theirs, to_source, {small.w, small.h}, cv::INTER_LINEAR | cv::WARP_INVERSE_MAP);
    };
    from_nv21("NV21, warped to 320 x 320 RGB",
              [&](NetBuilder& b, const CameraImage& image) { return warp(b, image, window, small); },
              "warpAffine", warp_affine);
}
