// Prior boxes: a detector's first guesses, some for each place of a feature map.
//
// The inputs are the map and the image; only their sizes count. The output's first channel holds the four edges of each
// box, its second their variances.
#include <algorithm>
#include <cmath>

#include "common/check.h"
#include "ops/detection/detection.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
constexpr int longest_list = 30;
constexpr float negligible = 1e-6f;

#pragma pack(push, 1)
struct PriorBoxLayer {
    TarnLayer head;
    int32_t image_h = 0, image_w = 0;         // px; 0: the second input's
    float step_h = 0, step_w = 0;             // px from place to place; 0: the image over the map
    float variances[4] = {};
    int32_t variance_count = 0;               // 1: the first stands for all four
    float min_sizes[longest_list] = {};       // px
    int32_t min_size_count = 0;
    float max_sizes[longest_list] = {};       // each goes with the minimum of its index
    int32_t max_size_count = 0;
    float aspect_ratios[longest_list] = {};
    int32_t aspect_ratio_count = 0;
    float centre_offset = 0.5f;               // in steps
    int32_t boxes = 0;                        // for each place
    uint32_t reserved = 1;
    uint32_t clip = 0;                        // edges stay inside the image
    uint32_t reserved2[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(PriorBoxLayer) == 488 && offsetof(PriorBoxLayer, boxes) == 444);

int shape(PriorBoxLayer& l, const Dims& map, TarnTensor& out) {
    return set_shape(out, 1, 2, extent_product({box_edges, map.h, map.w, l.boxes}), 1);
}

// Calls visit(half the width, half the height) for the boxes of one place, in their order.
template <class Visit> void each_size(const PriorBoxLayer& l, Visit&& visit) {
    for (int k = 0; k < l.min_size_count; ++k) {
        const float size = l.min_sizes[k];
        visit(size / 2, size / 2);
        if (l.max_size_count > 0) {
            const float between = std::sqrt(l.max_sizes[k] * size);
            visit(between / 2, between / 2);
        }
        for (int j = 0; j < l.aspect_ratio_count; ++j) {
            const float ratio = l.aspect_ratios[j];
            const double root = std::sqrt(double{ratio});
            if (std::abs(ratio - 1) >= negligible) visit(float(root * size) / 2, float(size / root) / 2);
        }
    }
}

int boxes_of_a_place(const PriorBoxLayer& l) {
    int count = 0;
    each_size(l, [&](float, float) { ++count; });
    return count;
}

// Where a place has fewer boxes than the layer says, each row of the map ends in zeros.
template <class T> void write_boxes(const PriorBoxLayer& l, Shape map, Shape image, const ViewOf<T>& out) {
    const float height = float(l.image_h ? l.image_h : image.h), width = float(l.image_w ? l.image_w : image.w);
    const float step_h = std::abs(l.step_h) >= negligible ? l.step_h : height / float(map.h);
    const float step_w = std::abs(l.step_w) >= negligible ? l.step_w : width / float(map.w);
    for (int i = 0; i < out.shape.h; ++i) {
        *out.at(0, 0, i) = T(0.0f);
        *out.at(0, 1, i) = T(l.variances[l.variance_count == 1 ? 0 : i % box_edges]);
    }
    for (int y = 0; y < map.h; ++y)
        for (int x = 0, next = y * map.w * l.boxes * box_edges; x < map.w; ++x) {
            const float down = (float(y) + l.centre_offset) * step_h, across = (float(x) + l.centre_offset) * step_w;
            each_size(l, [&](float half_w, float half_h) {
                for (const float edge : {(across - half_w) / width, (down - half_h) / height, (across + half_w) / width,
                                         (down + half_h) / height})
                    *out.at(0, 0, next++) = T(!l.clip ? edge : edge > 0 ? std::min(edge, 1.0f) : 0);
            });
        }
}

int run(TarnNet* net, uint32_t, uint32_t offset) {
    const PriorBoxLayer& l = *at<PriorBoxLayer>(net, offset);
    const TensorView out = view(output(net, offset));
    const Shape map = shape_of(input(net, offset)), image = shape_of(input(net, offset, 1));
    if (out.type != DataType::f32 && out.type != DataType::f16) return tarn_unsupported;
    if (!out.data) return tarn_no_data;
    if (out.data == input(net, offset).host) return tarn_unsupported;
    if (std::max({l.min_size_count, l.max_size_count, l.aspect_ratio_count}) > longest_list ||
        boxes_of_a_place(l) > l.boxes || out.shape.h != extent_product({box_edges, map.h, map.w, l.boxes}))
        return tarn_bad_argument;
    if (out.type == DataType::f32) write_boxes<float>(l, map, image, out);
    else write_boxes<Half>(l, map, image, out);
    return tarn_ok;
}
}

const TarnOpTypeDescriptor op_desc_type20 =
    op_type<PriorBoxLayer, 0x3f>(20, with_tensors<{2}, {1}, first_to_first<shape>>);
const TarnKernelRecord cpu_kernel_type20 = cpu_kernel<KernelState<9>, 0x17a>(run);
const Operator op_prior_box = {"PriorBox", &op_desc_type20, {&cpu_kernel_type20}};

Tensor prior_boxes(NetBuilder& b, Tensor map, Tensor image, const PriorBoxOptions& o) {
    require(std::max(o.min_sizes.size(), o.aspect_ratios.size()) <= longest_list, tarn_bad_argument);
    require(o.max_sizes.empty() || o.max_sizes.size() == o.min_sizes.size(), tarn_bad_argument);
    require(o.variances.size() == 1 || o.variances.size() == box_edges, tarn_bad_argument);
    LayerDescription layer = {{map, image}};
    if (is_quantised(b.record(map).type)) layer.format.type = DataType::f32;
    return b.add<PriorBoxLayer>(op_prior_box, layer, [&](PriorBoxLayer& l) {
        const auto write = [](const std::vector<float>& values, void* list) {
            std::ranges::copy(std::as_bytes(std::span(values)), static_cast<std::byte*>(list));
            return int32_t(values.size());
        };
        l.min_size_count = write(o.min_sizes, l.min_sizes);
        l.max_size_count = write(o.max_sizes, l.max_sizes);
        l.aspect_ratio_count = write(o.aspect_ratios, l.aspect_ratios);
        l.variance_count = write(o.variances, l.variances);
        l.image_h = o.image.h, l.image_w = o.image.w;
        l.step_h = o.step_h, l.step_w = o.step_w;
        l.centre_offset = o.centre_offset;
        l.clip = o.clip;
        l.boxes = boxes_of_a_place(l);
    });
}
}
