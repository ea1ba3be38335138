/*
 * Reorders and converts the constants of layers that sum products while a model is written, then
 * hands them to passes as device tensors. has_weights_to_pack() tells whether packing applies,
 * settle_whole_bias() needs the weights' scale, and VulkanWeights relies on weights, bias and
 * slopes standing in that order.
 */
#include "ops/frame/vulkan/weights.h"

#include "engine/vulkan/repack.h"
#include "engine/vulkan/upload.h"

namespace ops {
void pack_weights(Constant& weights, WeightOrder order) {
    const Shape& own = weights.shape;
    // Depth is folded into height: a window of 3 × 3 × 3 is packed as 3 wide and 9 high.
    const TarnVkWeightShape shape = {own.w, own.h * own.d, own.c, own.n};
    const bool grouped = order == WeightOrder::grouped;
    const size_t element = element_size(weights.type), row = grouped ? size_t(own.c) : shape.dense_row();
    std::vector<std::byte> packed((grouped ? shape.grouped_size() : shape.dense_size()) * element,
                                  std::byte(weights.quantisation.zero_point));
    shape.each([&](size_t from, size_t o, size_t i, size_t tap) {
        const size_t o_lane = o % vk_lanes, i_lane = i % vk_lanes;
        // Swaps the two lanes inside a 4 × 4 cell while the cell stays put: output 5, input 2 goes
        // to the place of output 6, input 1.
        const size_t to = order == WeightOrder::output_outside
                              ? shape.by_tap(o - o_lane + i_lane, i - i_lane + o_lane, tap, row)
                              : shape.by_tap(o, i, tap, row);
        std::memcpy(&packed[to * element], &weights.bytes[from * element], element);
    });
    weights.bytes = std::move(packed);
    weights.layout = vk_tap_major;
}

bool has_weights_to_pack(const Finishing& f) {
    const DataType type = f.in().type;
    if (input_count(f.net, f.layer) != 1 || f.out().type != type || f.constants.empty()) return false;
    const Constant& weights = f.constants[0];
    // The byte count must match the shape, since pack_weights() reads at offsets worked out from
    // it.
    return weights.type == (is_quantised(type) ? DataType::u8 : type) &&
           weights.bytes.size() == weights.shape.elements() * element_size(weights.type);
}

void settle_whole_bias(Finishing& f) {
    require(f.constants.size() > 1, tarn_bad_argument);
    Constant& bias = f.constants[1];
    // With an input scale of 0.5 and a weight scale of 0.02 a step is 0.01, so a bias of 0.25 is
    // stored as 25.
    const float step = f.in().scale * f.constants[0].quantisation.scale;
    if (bias.type == DataType::f32) {
        std::vector<int32_t> steps;
        for (const float value : bias.elements<float>()) steps.push_back(to_int<int32_t>(std::round(value / step)));
        bias.assign<int32_t>(steps);
    }
    bias.quantisation = {step, 0};
    require(bias.type == DataType::i32, tarn_bad_argument);
    for (const int32_t value : bias.elements<int32_t>())  // either end: it has been clipped
        require(value != INT32_MIN && value != INT32_MAX, tarn_bad_argument);
}

VulkanWeights::VulkanWeights(const VulkanLayer& layer, Shape shape, int groups, bool has_bias, uint32_t activation) {
    const DataType bias_type = is_quantised(layer.type) ? DataType::i32 : layer.type;
    weights = layer.weights(0, shape, groups);
    bias = has_bias ? layer.vector(1, weights.n, bias_type) : layer.nothing(bias_type);
    slopes = layer.slopes(activation, layer.out().c);
}

bool VulkanWeights::is_flat() const { return weights.memory->is_image() && weights.memory->dimensionality != 3; }
}
