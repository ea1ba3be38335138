// Opens a model as a caller would, with guard bytes around the workspace, and runs it.
//
//     OpenNet net(builder.finish(Backend::cpu));
//     std::vector<float> result = net.run({image});         // of the first output
#pragma once
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "common/check.h"
#include "engine/engine.h"
#include "numbers.h"
#include "ops/net_builder.h"

using namespace ops;

class OpenNet {
public:
    // `shift` moves the block to another address.
    explicit OpenNet(const Blobs& model, size_t shift = 0)
        : weights(model.weights), block(model.graph.size() + shift), shift(shift) {
        std::copy(model.graph.begin(), model.graph.end(), block.begin() + ptrdiff_t(shift));
        workspace.assign(size_t(Tarn_Net_GetInfo(model.graph.data(), info_workspace_size)) + 2 * guard, unwritten);
        open();
    }
    ~OpenNet() {
        close();
        EXPECT_TRUE(guards_intact());
    }
    OpenNet(const OpenNet&) = delete;

    void open() {
        status = Tarn_Net_Create(&net, block.data() + shift, uint32_t(block.size() - shift), weights.data(),
                                 uint32_t(weights.size()), workspace.data() + guard,
                                 uint32_t(workspace.size() - 2 * guard), nullptr);
    }
    void close() {
        if (!net) return;
        EXPECT_EQ(Tarn_Net_Release(net), 0);
        net = nullptr;
    }

    std::vector<float> run(const std::vector<std::vector<float>>& inputs) {
        EXPECT_NE(net, nullptr);
        if (!net) return {};
        for (size_t i = 0; i < inputs.size(); ++i)
            Tarn_Net_SetInputData(net, uint32_t(i), const_cast<float*>(inputs[i].data()));
        int32_t dims[5];
        uint32_t count = Tarn_Net_GetOutputDims(net, 0, dims, 5);
        size_t samples = 1;
        while (count-- > 0) samples *= size_t(dims[count]);
        std::vector<float> result(samples, -12345);
        Tarn_Net_SetOutputData(net, 0, result.data());
        status = Tarn_Net_Forward(net, nullptr);
        return result;
    }

    bool guards_intact() const {
        const auto intact = [](std::byte b) { return b == unwritten; };
        return std::all_of(workspace.begin(), workspace.begin() + guard, intact) &&
               std::all_of(workspace.end() - guard, workspace.end(), intact);
    }

    TarnNet* net = nullptr;
    int status = 0;
    std::vector<std::byte> weights;

private:
    static constexpr ptrdiff_t guard = 4096;
    static constexpr std::byte unwritten{0xff};       // as a float or a half: NaN, which spoils every sum that reads it
    std::vector<std::byte> block, workspace;
    size_t shift;
};

// What a run on the CPU answers. The builder has to say the same before.
inline int status_of_run(const NetBuilder& b, const std::vector<std::vector<float>>& inputs) {
    OpenNet opened(b.write(Backend::cpu));
    opened.run(inputs);
    EXPECT_EQ(guarded([&] { return b.finish(Backend::cpu), 0; }), opened.status);
    return opened.status;
}
