// A network of a segmentation model on the engine, on the back end that its graph names.
#pragma once
#include "ai/portrait/model_description.h"
#include "engine/engine_model.h"

class QSegTarnNet : public QSegNet {
public:
    QSegTarnNet(QSegNetDesc description, MemMgrHandle mem);

    // 1: no memory; 2: a blob is missing, or the net's edges aren't those described.
    int create() override;
    // 2: a null buffer, a layout that isn't one, or a shape larger than described; 4: no memory.
    int forward(const uint8_t* const* data, float* const* results, int32_t layout, const int32_t* shapes) override;
    int release() override { return model_.release(); }

private:
    bool has_the_described_edges() const;

    std::vector<std::byte> graph_, weights_;
    MemMgrHandle mem_;
    EngineModel model_;
};
