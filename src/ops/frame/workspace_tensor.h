// The tensor that a net on the CPU may have for its layers to work in. No layer writes or reads it as data, and it
// lives as long as the net.
//
//     reserve_workspace(net, bytes);                           // while the model is written
//     const LayerWorkspace workspace(net, layer, bytes);       // in a run
//     if (workspace.status) return workspace.status;
#pragma once
#include <optional>

#include "ops/frame/scratch.h"

namespace ops {
// Null: the net has none, or its count word is below 1.
TarnTensor* workspace_tensor(TarnNet* net);
// What its dimensions come to, each rounded up to its own alignment; modulo 2³².
uint32_t workspace_bytes(const TarnTensor& workspace);

// Makes the tensor, or lets it grow. Throws its Fault.
void reserve_workspace(TarnNet* net, uint64_t bytes);

// The tensor's memory, or the heap where it has too little. The net has such a tensor.
class LayerWorkspace {
public:
    LayerWorkspace(TarnNet* net, uint32_t layer, uint64_t bytes);

    void* data = nullptr;
    int status = tarn_ok;                 // a mismatch: the tensor lies where the layer's own are

private:
    std::optional<Scratch> heap;
};
}
