/*
 * Compares the shapes that a model's networks declare with what its kind will feed and read. Sizes
 * are tested first, since later checks index the first and last layers without asking whether
 * there are any. Kinds that write their own mask then branch off to can_write_its_own_mask; those
 * that reach the end are checked for input, raw output, mask rule and guide rule. The handle needs
 * at least one network, which QSEG_InitBuffers requires before it asks.
 */
#include "ai/portrait/fits_its_kind.h"

#include <algorithm>

#include "ai/portrait/instances.h"
#include "ai/portrait/soft_mask.h"

namespace {
struct Shape {
    cv::Size size;
    int channels;
};

// Count and order matter too: a guide before its picture doesn't match a picture before its guide.
bool are(const QSegLayers& layers, std::initializer_list<Shape> shapes) {
    return std::ranges::equal(layers, shapes, [](const QSegLayerDesc& layer, const Shape& shape) {
        return size_of(layer) == shape.size && layer.d2 == shape.channels;
    });
}

// Small enough that an int counts its values, also with the channels of a picture and its guides.
bool is_a_size(int height, int width, int channels) {
    constexpr int most_in_a_picture = bgr_bytes + 2;
    // Multiplies as double, since the product may overflow an int. With 3 bytes of colour and 2
    // guides, 20000 x 20000 gives 2,000,000,000 and passes; 21000 x 21000 gives 2,205,000,000 and
    // doesn't.
    return std::min({height, width, channels}) >= 1 &&
           double(height) * width * std::max(channels, most_in_a_picture) <= INT32_MAX;
}

bool has_sizes(const QSegLayers& layers) {
    // all_of is true for an empty list, so emptiness is asked separately; inputs[0] and
    // inputs.back() rely on that.
    return !layers.empty() && std::ranges::all_of(layers, [](const auto& l) { return is_a_size(l.d0, l.d1, l.d2); });
}

bool takes_what_it_is_fed(const QSegHandle& handle) {
    const QSegLayers& inputs = handle.nets[0]->inputs;
    const cv::Size size = handle.work_size();
    // One channel means a gray picture. Any other count is held against B, G, R, so 4 channels
    // pass only as a picture joined with its guide.
    const Shape picture = {size, inputs[0].d2 == 1 ? 1 : bgr_bytes}, guide = {size, 1};
    switch (handle.model_kind) {
    case ModelKind::recurrent:
    case ModelKind::guided: return are(inputs, {{size, bgr_bytes + 1}}) || are(inputs, {picture, guide});
    case ModelKind::recurrent_guided:
        return are(inputs, {{size, bgr_bytes + 2}}) || are(inputs, {picture, guide, guide});
    case ModelKind::guided_with_image: return are(inputs, {picture, guide, guide});
    default: return are(inputs, {picture});
    }
}

size_t values_of_all(const QSegLayers& layers) {
    size_t values = 0;
    for (const QSegLayerDesc& layer : layers) values += layer.values();
    return values;
}

bool fills_the_raw_output(const QSegHandle& handle) {
    const QSegLayers& outputs = handle.nets[0]->outputs;
    // The outputs have to fill the raw buffer exactly, and only one kind may spread it over
    // several of them.
    if (handle.model_kind != ModelKind::instances)
        return values_of_all(outputs) == handle.raw_values() &&
               (outputs.size() == 1 || handle.model_kind == ModelKind::several_outputs);
    if (outputs.size() != 2) return false;
    const QSegLayerDesc &scores = outputs[scores_output], &masks = outputs[masks_output];
    // Scores lie on a square grid, and each cell needs a mask of its own: a 40 x 40 grid takes at
    // least 1600 mask channels.
    return scores.d0 == scores.d1 && size_t(masks.d2) >= scores.pixels() &&
           size_t(InstanceRules().most_instances) * masks.pixels() <= handle.raw_values();
}

bool suits_its_mask_rule(const QSegHandle& handle) {
    const QSegLayers& outputs = handle.nets[0]->outputs;
    const auto has_whole_planes = [&](const QSegLayerDesc& output) { return output.pixels() == handle.out_pixels(); };
    switch (handle.traits().mask_rule(handle.model_kind)) {
    case MaskRule::all_but_channel_0: return handle.out_channels >= 2;
    case MaskRule::winners:
        return size_t(handle.out_channels) == winners_order.size() && values_of_all(outputs) == handle.raw_values() &&
               std::ranges::all_of(outputs, has_whole_planes);
    default: return true;
    }
}

bool suits_its_guide_rule(const QSegHandle& handle) {
    const GuideRule rule = handle.traits().guide_rule(handle.model_kind);
    if (rule == GuideRule::none) return true;
    // Scores become guide pixels one for one, in a plane of the work size, so both sizes must
    // agree. Rules other than the sigmoid compare two channels.
    return handle.out_size() == handle.work_size() && (rule == GuideRule::sigmoid || handle.out_channels >= 2);
}

bool fits_two_networks(const QSegHandle& handle) {
    if (handle.nets.size() < 2) return false;
    const QSegNet &first = *handle.nets[0], &second = *handle.nets[1];
    const cv::Size work = handle.work_size(), coarse = size_of(first.inputs[0]), fine = size_of(second.inputs[0]);
    const bool first_is_fed = handle.model_kind == ModelKind::two_stage
        ? are(first.inputs, {{coarse, bgr_bytes}})
        : are(first.inputs, {{coarse, bgr_bytes + 1}}) || are(first.inputs, {{coarse, bgr_bytes}, {work, 1}});
    const Shape picture = {fine, bgr_bytes}, trimap = {fine, 1};
    const bool second_is_fed = are(second.inputs, {{fine, bgr_bytes + 1}}) ||
        (handle.traits().picture_before_trimap ? are(second.inputs, {picture, trimap})
                                               : are(second.inputs, {trimap, picture}));
    // Width and area are bounded, not height by itself: at a work size of 640 x 480, a coarse
    // network of 480 x 640 passes.
    return first_is_fed && second_is_fed && are(first.outputs, {{coarse, 2}}) && are(second.outputs, {{fine, 1}}) &&
           coarse.width <= work.width && coarse.area() <= work.area();
}

bool can_write_its_own_mask(const QSegHandle& handle) {
    const QSegNet& net = *handle.nets[0];
    // For refined_edge this is the sole input, for two_sizes the second; are() settles the counts
    // below.
    const cv::Size work = handle.work_size(), small = size_of(net.inputs.back());
    if (handle.out_size() != work) return false;
    if (handle.model_kind == ModelKind::refined_edge)
        return are(net.inputs, {{small, bgr_bytes}}) && are(net.outputs, {{small, 2}, {small, 1}}) &&
               small.area() <= work.area();
    if (handle.model_kind == ModelKind::two_sizes)
        return are(net.inputs, {{work, bgr_bytes + 1}, {small, bgr_bytes + 1}}) && are(net.outputs, {{work, 1}});
    return fits_two_networks(handle);
}
}

bool fits_its_kind(const QSegHandle& handle) {
    const auto has_edges = [](const auto& net) { return has_sizes(net->inputs) && has_sizes(net->outputs); };
    if (!is_a_size(handle.work_height, handle.work_width, 1) ||
        !is_a_size(handle.out_height, handle.out_width, handle.out_channels) ||
        !std::ranges::all_of(handle.nets, has_edges))
        return false;
    if (writes_its_own_mask(handle.model_kind)) return can_write_its_own_mask(handle);
    if (handle.model_kind == ModelKind::with_image || handle.model_kind == ModelKind::recurrent_with_image) return true;
    return takes_what_it_is_fed(handle) && fills_the_raw_output(handle) && suits_its_mask_rule(handle) &&
           suits_its_guide_rule(handle);
}
