// A segmentation model whose networks note what they are fed, and answer with what was prepared.
//
//     PreparedModel model({.nets = {{{picture_of(size)}, {scores_of(size, 2)}}}});
//     model.net(0).results = {planes(size, {2, 0})};
//     const Levels mask = model.mask(picture);
#pragma once
#include <gtest/gtest.h>

#include <algorithm>

#include "ai/image/bytes.h"
#include "ai/portrait/buffers.h"
#include "ai/portrait/segmentation.h"

using Scores = std::vector<float>;

struct PreparedNet : QSegNet {
    using QSegNet::QSegNet;

    int create() override { return ok; }
    int release() override { return ok; }
    // Stands in for inference: copies each input to fed, then hands out the prepared results. A
    // test must set one result per output, of the exact length; at() throws for a missing one. The
    // outputs are filled even when status reports a failure.
    int forward(const uint8_t* const* data, float* const* out, int32_t, const int32_t*) override {
        fed.clear();
        for (size_t i = 0; i < inputs.size(); ++i) fed.emplace_back(data[i], data[i] + inputs[i].values());
        for (size_t i = 0; i < outputs.size(); ++i) {
            EXPECT_EQ(results.at(i).size(), outputs[i].values());
            std::ranges::copy(results[i], out[i]);
        }
        return status;
    }

    // Holds the last call only.
    std::vector<Levels> fed;
    std::vector<Scores> results;
    int status = ok;
};

// The height comes first in the description, while cv::Size starts with the width.
inline QSegLayerDesc layer(cv::Size size, int channels, bool activated = false) {
    return {.d0 = size.height, .d1 = size.width, .d2 = channels, .activated = activated};
}

// Each plane has one value.
template <class T> std::vector<T> planes(cv::Size size, std::vector<T> values) {
    std::vector<T> all;
    // For a size of 2 x 1 the values {2, 0} give 2, 2, 0, 0.
    for (const T value : values) all.resize(all.size() + size_t(size.area()), value);
    return all;
}

// Every pixel has these bytes.
inline Levels pixels(cv::Size size, const Levels& bytes) {
    // x counts bytes along a row, so its remainder picks the channel.
    return drawn(size, int(bytes.size()), 0, [&](int, int x) { return bytes[size_t(x) % bytes.size()]; }).memory;
}

struct Edges { QSegLayers inputs, outputs; };

struct Description {
    int kind = 0, id = 5;
    cv::Size size;
    int channels = 2;
    std::vector<Edges> nets;
    // Follows size unless a test gives its own; this relies on size being declared earlier.
    cv::Size out_size = size;
};

struct PreparedModel : QSegHandle {
    // Fills in by hand what opening a real model would set. The buffers are made last because
    // QSEG_InitBuffers gets nothing but the handle and has to find the fields and networks in it.
    explicit PreparedModel(const Description& model) : QSegHandle(nullptr, model.id) {
        model_kind = ModelKind(model.kind);
        work_width = model.size.width;
        work_height = model.size.height;
        out_width = model.out_size.width;
        out_height = model.out_size.height;
        out_channels = model.channels;
        for (const Edges& edges : model.nets)
            nets.push_back(std::make_unique<PreparedNet>(edges.inputs, edges.outputs));
        status = guarded([&] { return QSEG_InitBuffers(*this), ok; });
    }

    // The cast holds because the constructor puts nothing but PreparedNet into nets.
    PreparedNet& net(size_t i = 0) { return static_cast<PreparedNet&>(*nets[i]); }

    Levels mask(const Levels& picture, size_t planes = 1) {
        // Prefilled with a marker, so bytes that the segmentation leaves out can be told apart.
        Levels levels(out_pixels() * planes, Bytes::untouched);
        status = QSEG_DoSegment_SoftMaskOut(this, picture.data(), levels.data());
        return levels;
    }

    int status;
};

inline Levels levels_of(const Buffer<uint8_t>& plane) { return {plane.begin(), plane.end()}; }
