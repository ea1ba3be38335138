/*
 * Picks one of three ways to turn scores into bytes and carries it out. Where an output isn't
 * activated yet, softmax, sigmoid or the choice of winners comes first. Two of the ways do that in
 * raw itself and then share write_planes, which lays the wanted channels end to end in the mask;
 * the sigmoid writes there directly.
 */
#include "ai/portrait/soft_mask.h"

#include "ai/portrait/probability.h"

namespace {
// The mask pointer moves on only when a plane is written, so the skipped place leaves no gap.
template <class ChannelAt>
void write_planes(const QSegHandle& handle, const float* raw, uint8_t* mask, int skipped, ChannelAt channel_at) {
    const size_t pixels = handle.out_pixels();
    for (int place = 0; place < handle.out_channels; ++place)
        if (place != skipped)
            write_as_bytes(raw + channel_at(size_t(place)) * pixels, pixels, std::exchange(mask, mask + pixels));
}
}

void write_soft_mask(const QSegHandle& handle, float* raw, uint8_t* mask) {
    switch (handle.traits().mask_rule(handle.model_kind)) {
    case MaskRule::all_but_channel_0: return QSEG_MaskSoftmax(handle, raw, mask, 0);
    case MaskRule::all_but_channel_1: return QSEG_MaskSoftmax(handle, raw, mask, 1);
    case MaskRule::sigmoid: return QSEG_MaskSigmoid(handle, raw, mask);
    case MaskRule::winners: return QSEG_MaskMultiOutput(handle, raw, mask, 0);
    }
}

void QSEG_MaskSoftmax(const QSegHandle& handle, float* raw, uint8_t* mask, int skipped) {
    if (!handle.nets[0]->outputs[0].activated) QSEG_SoftmaxChannels(raw, handle.out_pixels(), handle.out_channels);
    write_planes(handle, raw, mask, skipped, [](size_t place) { return place; });
}

void QSEG_MaskSigmoid(const QSegHandle& handle, const float* raw, uint8_t* mask) {
    write_sigmoid(raw, handle.out_pixels(), handle.nets[0]->outputs[0].activated, mask);
}

void QSEG_MaskMultiOutput(const QSegHandle& handle, float* raw, uint8_t* mask, int skipped) {
    float* scores = raw;
    for (const QSegLayerDesc& output : handle.nets[0]->outputs) {
        if (!output.activated) QSEG_SoftmaxWinner(scores, handle.out_pixels(), output.d2);
        // The outputs lie one after another in raw, each of its own length.
        scores += output.values();
    }
    // Here skipped is a place in winners_order, not a channel: with seven channels and place 0
    // skipped, channel 4 drops out and the planes are 5, 6, 0, 1, 2, 3.
    write_planes(handle, raw, mask, skipped, [](size_t place) { return winners_order[place]; });
}
