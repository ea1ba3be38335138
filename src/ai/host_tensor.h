// Tells a net where one of its inputs or outputs lies on the host.
//
//     set_input(net, 0, {bytes, TarnDataType::u8, TarnLayout::nhwc});        // throws the engine's status
//     set_output(net, 0, {planes});
#pragma once
#include "engine/engine.h"

// Without gaps between rows, planes or items.
struct HostTensor {
    const void* data;                  // null: the net keeps what it has, which at first is none
    TarnDataType type = TarnDataType::f32;
    TarnLayout layout = TarnLayout::nchw;
    const int32_t* shape = nullptr;    // N, C, H, W, D; null: it stays
};

void set_input(TarnNet* net, uint32_t index, const HostTensor& tensor);
void set_output(TarnNet* net, uint32_t index, const HostTensor& tensor);
