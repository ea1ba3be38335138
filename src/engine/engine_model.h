// A model that the engine has opened, on whichever back end its header names, with all the memory that it lives in.
//
//     EngineModel model;
//     if (const int status = model.open(manager, blobs.graph, blobs.weights)) return status;   // the blobs may go
//     Tarn_Net_SetInputData(model.net(), 0, image);
//     status = Tarn_Net_Forward(model.net(), nullptr);
//
// Statuses are the engine's, and nothing throws. After a failure nothing is held.
#pragma once
#include <cstddef>
#include <span>

#include "common/buffer.h"
#include "engine/engine.h"

class EngineModel {
public:
    using Bytes = std::span<const std::byte>;

    EngineModel() = default;
    EngineModel(const EngineModel&) = delete;
    ~EngineModel() { release(); }

    // Releases what was open. The blobs may lie at any address, and nothing beyond their ends is read.
    int open(MemMgrHandle manager, Bytes graph, Bytes weights);
    // The two halves of open, for callers that tell their failures apart. From load, 1: no memory; 2: a blob is
    // missing; 5: a blob lacks a part of what the header names.
    int load(MemMgrHandle manager, Bytes graph, Bytes weights);
    int create();
    // The engine's answer, or 0 without a net. The memory goes back either way.
    int release();
    // Between runs: gives back the memory behind the workspace, until the next one.
    void rest();

    TarnNet* net() const { return net_; }   // null unless open

private:
    Buffer<std::byte> block_, weights_, workspace_;
    std::span<std::byte> aligned_weights_, aligned_workspace_;
    TarnNet* net_ = nullptr;
};
