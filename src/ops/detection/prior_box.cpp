// Prior boxes: a detector's first guesses, some for each place of a feature map.
//
// The inputs are the map and the image; only their sizes count. The output's first channel holds the four edges of each
// box, its second their variances.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
constexpr int longest_list = 30;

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
    constexpr int edges = 4;
    return set_shape(out, 1, 2, extent_product({edges, map.h, map.w, l.boxes}), 1);
}
}

const TarnOpTypeDescriptor op_desc_type20 =
    op_type<PriorBoxLayer, 0x3f>(20, with_tensors<{2}, {1}, first_to_first<shape>>);
const Operator op_prior_box = {"PriorBox", &op_desc_type20};
}
