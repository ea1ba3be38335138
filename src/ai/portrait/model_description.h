// What a builder tells of a segmentation model.
#pragma once
#include "ai/portrait/model_kind.h"
#include "ai/portrait/net.h"

struct QSegNetDesc {
    std::vector<std::byte> graph, weights;     // a model of the engine
    QSegLayers inputs, outputs;
};

struct QSegModelDesc {
    ModelKind kind = ModelKind::none;
    int32_t work_height = 0, work_width = 0;   // of the picture and the guides
    int32_t out_height = 0, out_width = 0, out_channels = 0;
    std::vector<QSegNetDesc> nets;
    bool on_processor = false;                 // whether its nets are; true before the call asks for that
};

// Each fills the description and returns it. The net is one for OpenCL, or for the CPU where OpenCL can't run it.
QSegModelDesc* QSEG_BuildModel23(QSegModelDesc* model);
QSegModelDesc* QSEG_BuildModel97(QSegModelDesc* model);
QSegModelDesc* QSEG_BuildModel5070(QSegModelDesc* model);

// For the models that this library doesn't bring.
inline QSegModelDesc* QSEG_BuildNone(QSegModelDesc*) { return nullptr; }
