#include "ops/convolution/window_vulkan.h"

#include "engine/vulkan/repack.h"
#include "engine/vulkan/upload.h"
#include "ops/frame/copy.h"

namespace ops {
namespace {
template <class Element> void pack(Constant& weights, int groups) {
    const TarnVkWeightShape shape = {weights.shape.w, weights.shape.h, weights.shape.c, weights.shape.n};
    std::vector<float> values(weights.shape.elements());
    copy(weights.view(), TensorView{values.data(), DataType::f32, weights.shape}.dense());
    std::vector<Element> packed(groups < 2 ? shape.dense_size() : shape.grouped_size());
    (groups < 2 ? tarn_vk_pack_tap_major<Element> : tarn_vk_pack_grouped<Element>)(packed.data(), values.data(), shape);
    const std::span<const std::byte> bytes = std::as_bytes(std::span(packed));
    weights.bytes.assign(bytes.begin(), bytes.end());
    weights.layout = vk_tap_major;
}
}

void pack_for_vulkan(Finishing& f, int groups, bool has_bias) {
    const DataType type = f.in().type;
    const bool real = type == DataType::f32 || type == DataType::f16;
    if (input_count(f.net, f.layer) != 1 || !real) return;                // the record refuses it
    (type == DataType::f32 ? pack<float> : pack<uint16_t>)(f.constants[0], groups);
    if (!has_bias) add_zero_bias(f, {.c = f.constants[0].shape.n}, TarnLayout::plain);
}
}
