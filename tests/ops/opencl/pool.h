// Where an OpenCL net of the tests keeps its tensors and constants.
#pragma once
#include <gtest/gtest.h>

#include "engine/opencl/net_state.h"
#include "engine/opencl/opencl.h"
#include "ops/net_builder.h"

inline TarnNet* graph_of(ops::Blobs& model) { return reinterpret_cast<TarnNet*>(model.graph.data()); }

// Each constant then gets a buffer of its own.
inline void without_workspace(ops::Blobs& model) {
    graph_of(model)->workspace_size = 0;
    graph_of(model)->workspace_heap.count = 0;
}

// All bits set: NaN as a float and as a half.
inline void fill_pool_with_nan(TarnNet* net) {
    for (int32_t i = 0; GpuMemory* const buffer = tarn_tensor_backend_mem(net, i); ++i) {
        const uint32_t size = tarn_cl_mem_size(buffer);
        const ClPitches one_row = {size, size, size};
        EXPECT_EQ(tarn_cl_mem_write({1, size}, std::vector<uint8_t>(size, 0xff).data(), one_row, buffer, one_row), 0);
    }
}

inline Word& state_word(TarnNet& net, size_t inner_layer, uint32_t place) {
    return *at<Word>(&net, at<TarnLayer>(&net, entries(&net, net.layers)[inner_layer])->state + place);
}
