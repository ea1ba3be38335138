/*
 * Sets a described model up and takes it down again. Setting up checks the description first, then
 * creates the networks, and allocates zeroed planes by model kind last, so a description that
 * doesn't fit costs no network. The previous mask comes at the very end because handle.is_set_up()
 * looks at nothing else; releasing clears it with the rest.
 */
#include "ai/portrait/buffers.h"

#include <algorithm>

#include "ai/portrait/fits_its_kind.h"
#include "ai/portrait/instances.h"
#include "ai/portrait/segmentation.h"

namespace {
template <class T> Buffer<T> zeros(MemMgrHandle mem, size_t count) {
    Buffer<T> buffer(mem, count);
    std::ranges::fill(buffer, T{});
    return buffer;
}
}

void QSEG_InitBuffers(QSegHandle& handle) {
    require(!handle.nets.empty(), qseg_no_model);
    require(fits_its_kind(handle), bad_argument);
    for (const auto& net : handle.nets) require_ok(net->create());

    using enum ModelKind;
    const auto is_one_of = [&](auto... kinds) { return ((handle.model_kind == kinds) || ...); };
    const auto plane = [&] { return zeros<uint8_t>(handle.mem, handle.work_pixels()); };
    if (is_one_of(recurrent, recurrent_guided, recurrent_with_image, two_stage_recurrent, two_sizes)) {
        handle.guide_a = plane();
        handle.guide_c = plane();
    }
    if (is_one_of(guided, recurrent_guided, guided_with_image, two_stage_guided, two_stage_regions))
        handle.guide_b = plane();
    if (is_one_of(with_image, guided_with_image, recurrent_with_image)) {
        handle.guide_image_plane = plane();
        // Only a view into guide_image_plane, so the two have to be set and dropped together.
        handle.guide_image = packed_image(format_gray, handle.guide_image_plane.data(), handle.work_size());
    }
    if (is_one_of(instances)) {
        // fits_its_kind has made sure that an instance model has both outputs, so they can be
        // indexed here.
        const QSegLayers& outputs = handle.nets[0]->outputs;
        handle.inst_masks = zeros<float>(handle.mem, outputs[masks_output].values());
        handle.inst_scores = zeros<float>(handle.mem, outputs[scores_output].values());
    }
    handle.prev_mask = plane();
}

int QSEG_ReleaseBuffers(QSegHandle& handle) {
    int status = ok;
    for (const auto& net : handle.nets)
        if (const int complaint = net->release()) status = complaint;
    for (auto* guide : {&handle.guide_a, &handle.guide_b, &handle.guide_c, &handle.guide_image_plane}) *guide = {};
    handle.prev_mask = {};
    handle.guide_image = {};
    handle.inst_masks = {};
    handle.inst_scores = {};
    return status;
}
