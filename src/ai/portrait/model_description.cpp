/*
 * Describes models of one network: each builder hands its form to a shared helper, which picks the
 * backend, has the graph built for it and fills in the sizes and layers. The caller's on_processor
 * goes in as a request and comes out as the choice made.
 */
#include "ai/portrait/model_description.h"

#include "ai/portrait/network.h"
#include "engine/opencl/opencl.h"

namespace {
// One that keeps its tensors in images has no kernels.
bool has_usable_gpu() {
    const ClReference runtime;
    return runtime && tarn_cl_uses_buffers();
}

QSegModelDesc* describe(QSegModelDesc* model, const PortraitForm& form) {
    const int side = form.side;
    // A mean of 0 and a scale of 255 bring a byte to 0 … 1. With takes_bytes the bytes pass as
    // they are, and the graph scales them.
    const QSegLayerDesc input = {side, side, 3, {0, 0, 0}, {255, 255, 255}, false, form.takes_bytes};
    const QSegLayerDesc output = {.d0 = side, .d1 = side, .d2 = 2, .activated = form.gives_probabilities};
    const bool on_processor = model->on_processor || !has_usable_gpu();
    ops::Blobs blobs = portrait_model(form, on_processor ? TarnBackendId::cpu : TarnBackendId::opencl);
    *model = {ModelKind::plain, side, side, side, side, output.d2, {}, on_processor};
    model->nets.push_back({std::move(blobs.graph), std::move(blobs.weights), {input}, {output}});
    return model;
}
}

QSegModelDesc* QSEG_BuildModel23(QSegModelDesc* model) { return describe(model, {.side = 320}); }
QSegModelDesc* QSEG_BuildModel5070(QSegModelDesc* model) { return describe(model, {.side = 320}); }

QSegModelDesc* QSEG_BuildModel97(QSegModelDesc* model) {
    return describe(model, {.side = 288, .takes_bytes = true, .gives_probabilities = true});
}
