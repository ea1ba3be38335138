#include "engine/engine_model.h"

#include <gtest/gtest.h>

#include <array>
#include <vector>

#include "ops/net_builder.h"

namespace {
ops::Blobs copying_model() {
    ops::NetBuilder b;
    b.output(b.input({1, 1, 2, 3}));
    return b.finish(ops::Backend::cpu);
}
}

TEST(EngineModel, RunsWhenItsBlobsAreGoneAndGivesAllBack) {
    std::vector<std::byte> memory(1 << 20);
    const MemMgrHandle manager = MMemMgrCreate(memory.data(), memory.size());
    {
        EngineModel model;
        for (int turn = 0; turn < 2; ++turn) {
            ops::Blobs blobs = copying_model();
            blobs.graph.insert(blobs.graph.begin(), std::byte{});   // at an odd address
            ASSERT_EQ(model.open(manager, std::span(blobs.graph).subspan(1), blobs.weights), 0);
        }
        EXPECT_GT(host::blocks_held(manager), 0);
        std::array<float, 6> in = {1, 2, 3, 4, 5, 6}, out = {};
        Tarn_Net_SetInputData(model.net(), 0, in.data());
        Tarn_Net_SetOutputData(model.net(), 0, out.data());
        EXPECT_EQ(Tarn_Net_Forward(model.net(), nullptr), 0);
        EXPECT_EQ(out, in);
    }
    EXPECT_EQ(host::blocks_held(manager), 0);
    MMemMgrDestroy(manager);
}

TEST(EngineModel, AlignsItsMemoryItself) {
    const ops::Blobs blobs = copying_model();
    ASSERT_EQ(host::blocks_held(), 0);
    host::shift_blocks(8);
    EXPECT_EQ(EngineModel().open(nullptr, blobs.graph, blobs.weights), 0);
    host::shift_blocks(0);
}

TEST(EngineModel, HoldsNothingAfterAFailure) {
    const ops::Blobs blobs = copying_model();
    const EngineModel::Bytes graph = blobs.graph, weights = blobs.weights;
    std::vector<std::byte> foreign = blobs.weights;
    foreign[offsetof(TarnWeights, model_id)] ^= std::byte{1};
    const struct { EngineModel::Bytes graph, weights; int failing_allocation, status; } cases[] = {
        {{}, weights, 0, tarn_bad_argument},
        {graph, {}, 0, tarn_bad_argument},
        {graph.first(Tarn_Net_GetHeaderSize() - 1), weights, 0, tarn_mismatch},
        {graph.first(sizeof(TarnNet)), weights, 0, tarn_mismatch},
        {graph, weights.first(weights.size() - 1), 0, tarn_mismatch},
        {graph, foreign, 0, tarn_mismatch},
        {graph, weights, 1, tarn_no_room},
        {graph, weights, 2, tarn_no_room},
    };
    const int held = host::blocks_held();
    for (const auto& given : cases) {
        EngineModel model;
        host::fail_allocation(given.failing_allocation);
        EXPECT_EQ(model.open(nullptr, given.graph, given.weights), given.status) << &given - cases;
        EXPECT_EQ(model.net(), nullptr);
        EXPECT_EQ(host::blocks_held(), held);
    }
    host::fail_allocation(0);
}
