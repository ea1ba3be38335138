// Prior boxes: a detector's first guesses, some for each place of a feature map.
//
// The inputs are the map and the image; only their sizes count. The output's first channel holds the four edges of each
// box, its second their variances.
#include <algorithm>
#include <cmath>

#include "common/check.h"
#include "ops/detection/detection.h"
#include "ops/frame/kernel_record.h"
#include "ops/frame/opencl/record.h"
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
    if (is_outline(out.data)) return tarn_ok;
    if (out.type == DataType::f32) write_boxes<float>(l, map, image, out);
    else write_boxes<Half>(l, map, image, out);
    return tarn_ok;
}

// Here the three lists are constants. Sizes and steps count only in pairs.
void on_opencl(ClLayer& l) {
    const PriorBoxLayer& p = l.parameters<PriorBoxLayer>();
    if (const ClPass pass = l.pass(l.state<ClState<204>>().kernel, "priorbox")) {
        const Shape map = shape_of(l.record_in(0));
        const Shape image = p.image_h && p.image_w ? Shape{.h = p.image_h, .w = p.image_w} : shape_of(l.record_in(1));
        const ClTensor out = l.out(), min_sizes = l.vector(0, 1), max_sizes = l.vector(1, 1), ratios = l.vector(2, 1);
        require(out.shape() == Shape{1, 2, out.h} && out.h == extent_product({box_edges, map.h, map.w, p.boxes}),
                tarn_bad_argument);
        for (size_t i = 0; const ClTensor& list : {min_sizes, max_sizes, ratios})
            require(l.vector(i++, list.n).plane == 1 && list.n <= longest_list, tarn_bad_argument);
        const bool has_steps = p.step_h != 0 && p.step_w != 0;
        const float step_w = has_steps ? p.step_w : float(image.w) / float(map.w);
        const float step_h = has_steps ? p.step_h : float(image.h) / float(map.h);
        pass.bind({.h = map.h, .w = map.w},
                  {min_sizes, max_sizes, ratios, out,
                   Int16{min_sizes.n, max_sizes.n, ratios.n, out.w, out.h, out.c, out.pitch, out.plane, map.w, map.h,
                         image.w, image.h, int32_t(p.reserved), int32_t(p.clip), p.boxes},
                   std::array<float, 8>{step_w, step_h, p.centre_offset, p.variances[0], p.variances[1], p.variances[2],
                                        p.variances[3]}});
    }
    l.convert_constants();
}

// No constant can be empty: such a list holds one value that gives no box.
void describe_for_opencl(Finishing& f) {
    PriorBoxLayer& l = f.parameters<PriorBoxLayer>();
    const auto store = [&](const void* list, int32_t count, float none) {
        std::vector<float> values(size_t(std::max(count, 1)), none);
        std::memcpy(values.data(), list, sizeof(float) * size_t(count));
        f.constants.emplace_back(Role::like_data, values, Shape{int32_t(values.size())}).store_as(f.out().type);
    };
    store(l.min_sizes, l.min_size_count, 0);
    store(l.max_sizes, l.max_size_count, 0);
    store(l.aspect_ratios, l.aspect_ratio_count, 1);
    for (int edge = 1; l.variance_count == 1 && edge < box_edges; ++edge) l.variances[edge] = l.variances[0];
}
}

const TarnOpTypeDescriptor op_desc_type20 =
    op_type<PriorBoxLayer, 0x3f>(20, with_tensors<{2}, {1}, first_to_first<shape>>);
const TarnKernelRecord cpu_kernel_type20 = cpu_kernel<KernelState<9>, 0x17a>(run);
const ClRecord cl_kernel_priorbox = cl_record<ClState<204>, 0x11b>(on_opencl, describe_for_opencl);
const Operator op_prior_box = {"PriorBox", &op_desc_type20, {&cpu_kernel_type20}, {&cl_kernel_priorbox}};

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
