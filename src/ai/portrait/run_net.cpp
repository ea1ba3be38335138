/*
 * Feeds a picture, and the guides that its kind needs, to the handle's first network and leaves
 * raw floats for the caller. A switch on the kind picks one of three ways: outputs laid one after
 * another, guides that go in beside the picture with an update from the result, or instances
 * picked out of buffers in the handle. A failed run throws before that update or the count of
 * instances is reached.
 */
#include "ai/portrait/run_net.h"

#include <algorithm>

#include "ai/portrait/guides.h"
#include "ai/portrait/instances.h"

namespace {
// A network with a single input takes the guides as further channels.
void run_with_guides(QSegHandle& handle, const uint8_t* picture, std::initializer_list<const uint8_t*> guides,
                     float* raw) {
    QSegNet& net = *handle.nets[0];
    if (net.inputs.size() == 1) {
        // The joined bytes may be a temporary; it lasts until the end of this statement, and so
        // through the run.
        run_forward(net, {with_guides(handle.mem, picture, guides, handle.work_pixels()).data()}, {raw});
    } else {
        std::vector<const uint8_t*> inputs = {picture};
        // The order of the guides is that of the network's inputs after the picture.
        for (const uint8_t* guide : guides) inputs.push_back(guide);
        run_forward(net, inputs, {raw});
    }
    update_guide(handle, raw, handle.out_pixels());
}

void run_into_one_buffer(QSegNet& net, const uint8_t* picture, float* raw) {
    std::vector<float*> outputs;
    // Each output begins where the one before it ended: after one of 320 x 320 x 2 values the next
    // starts at raw + 204800.
    for (const QSegLayerDesc& output : net.outputs) outputs.push_back(std::exchange(raw, raw + output.values()));
    run_forward(net, {picture}, outputs);
}

// The masks of the instances, best first, and zeros after them.
void run_instances(QSegHandle& handle, const uint8_t* picture, float* raw) {
    QSegNet& net = *handle.nets[0];
    // The masks of all cells land in the handle first, as which of them count is known only after
    // the selection.
    run_forward(net, {picture, nullptr}, {handle.inst_scores.data(), handle.inst_masks.data()});
    const QSegLayerDesc &scores = net.outputs[scores_output], &masks = net.outputs[masks_output];
    // The cells are d0 squared, so the grid is taken as square: a d0 of 40 gives 1600.
    const Instances found = QSEG_SelectInstances({.masks = handle.inst_masks.data(), .pixels = masks.pixels(),
                                                  .scores = handle.inst_scores.data(), .cells = scores.d0 * scores.d0,
                                                  .classes = scores.d2});
    handle.inst_count = int32_t(found.cells.size());
    float* next = raw;
    for (const int32_t cell : found.cells)
        next = std::copy_n(handle.inst_masks.data() + size_t(cell) * masks.pixels(), masks.pixels(), next);
    // Three instances fill three planes and zeros start after them; with none, the whole output is
    // 0.
    std::fill(next, raw + handle.raw_values(), 0.0f);
}
}

void QSEG_RunNet(QSegHandle& handle, const uint8_t* picture, float* raw) {
    require(picture && raw, bad_argument);
    const uint8_t *const guide_a = handle.guide_a.data(), *const guide_b = handle.guide_b.data();
    switch (handle.model_kind) {
        using enum ModelKind;
    case plain:
    case one_score:
    case several_outputs: return run_into_one_buffer(*handle.nets[0], picture, raw);
    case recurrent: return run_with_guides(handle, picture, {guide_a}, raw);
    case guided: return run_with_guides(handle, picture, {guide_b}, raw);
    case recurrent_guided: return run_with_guides(handle, picture, {guide_a, guide_b}, raw);
    case guided_with_image: return run_with_guides(handle, picture, {guide_b, handle.guide_image.pu8Plane[0]}, raw);
    case instances: return run_instances(handle, picture, raw);
    // Kinds that write their own mask end here, as do with_image, recurrent_with_image and none.
    default: throw Fault(bad_argument);
    }
}
