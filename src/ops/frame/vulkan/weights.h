// The constants of layers that sum products, as weighted.glsl reads them.
//
//     pack_weights(f.constants[0], WeightOrder::input_outside);
//
// Weights are real numbers of the layer's type; beside data of 8 or 16 bits they are bytes, the bias has 32 bits, and
// slopes are floats.
#pragma once
#include "ops/frame/target.h"
#include "ops/frame/vulkan/kernel.h"

namespace ops {
// All go by tap, block of outputs and input. The first two fill the inputs up to cells of 4 × 4.
enum class WeightOrder { input_outside, output_outside, grouped };
void pack_weights(Constant& weights, WeightOrder order);  // as layout 1; fillers stand for 0

// Whether the layer has one input, of the output's type, and weights to go with that. If not, its record refuses it.
bool has_weights_to_pack(const Finishing& f);

// Brings the second constant to steps of input scale · weight scale, unless it is there already. Throws 2 for a bias
// that 32 bits can't hold.
void settle_whole_bias(Finishing& f);

// A layer's constants on the device. The shape's C counts the inputs of one group.
struct VulkanWeights {
    VulkanWeights() = default;
    VulkanWeights(const VulkanLayer& layer, Shape shape, int groups, bool has_bias, uint32_t activation);

    bool is_flat() const;                                 // the weights are an image of two dimensions
    std::vector<VulkanBinding> bindings(const VulkanTensor& in, const VulkanTensor& out) const {
        return {in.read(), out.written(), weights.constant(), bias.constant(), slopes.constant()};
    }
    VulkanWords quantisations(const VulkanTensor& in, const VulkanTensor& out) const {
        return {in.zero_point, weights.zero_point, bias.zero_point, out.zero_point,
                in.scale,      weights.scale,      bias.scale,      out.scale};
    }

    VulkanTensor weights, bias, slopes;
};
}
