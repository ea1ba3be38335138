// A net as the stand-ins of the accelerators run it: on the CPU, from a copy of its block.
//
// They carry an engine of their own, which knows no other back end: the host's would load them from inside themselves.
#pragma once
#include <span>
#include <vector>

#include "engine/layers.h"

class FarNet {
public:
    explicit FarNet(std::span<const std::byte> block);
    FarNet(const FarNet&) = delete;
    ~FarNet();

    // Weights and workspace stay where they are; without a workspace the engine takes its own.
    int open(std::span<const std::byte> weights, std::span<std::byte> workspace = {});
    int shape();                               // for one that isn't opened: all that needs no weights

    // Edges count the inputs first.
    TarnNet* net() { return reinterpret_cast<TarnNet*>(block.data()); }
    uint32_t edges() { return net()->inputs.size + net()->outputs.size; }
    TarnEdgeLayer& edge(uint32_t i);

    // Bytes from item to item of the buffer that an edge describes; 0: the engine will refuse it.
    uint64_t item_bytes(uint32_t i);
    // With a buffer for each edge. No room: one of them is too small.
    int forward(std::span<const std::span<std::byte>> buffers);

private:
    std::vector<std::byte> block;
    bool opened = false;
};
