// Detection output: the best boxes that a detector found, one to a row, without those that overlap a better one.
//
// The inputs are each prior box's offsets, its confidence for each class, and the prior boxes.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
constexpr int row_length = 7;                 // item, class, confidence, four edges

#pragma pack(push, 1)
struct DetectionLayer {
    TarnLayer head;
    int32_t classes = 0;
    uint32_t reserved[2] = {1, 0};
    int32_t background = 0;                   // the class that isn't looked for
    float nms_threshold = 0.3f;               // of two boxes that overlap by more, the worse goes
    int32_t candidates = 1;                   // of each class, before that
    float reserved2 = 1;
    uint32_t reserved3[2] = {1, 0};
    int32_t keep = -1;                        // rows of the output: a model has to set it
    float confidence_threshold = 0;
    uint32_t reserved4[10] = {};
};
#pragma pack(pop)
static_assert(sizeof(DetectionLayer) == 116 && offsetof(DetectionLayer, keep) == 68);

int shape(DetectionLayer& l, const Dims&, TarnTensor& out) { return set_shape(out, 1, 1, l.keep, row_length); }
}

const TarnOpTypeDescriptor op_desc_detection_output =
    op_type<DetectionLayer, 0x155>(51, with_tensors<{3}, {1}, first_to_first<shape>>);
const Operator op_detection_output = {"DetectionOutput", &op_desc_detection_output};
}
