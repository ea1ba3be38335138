// Layout export: hands a tensor on in another layout, with margins around it in one of its modes.
#include <algorithm>

#include "ops/frame/layer.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct LayoutExportLayer {
    TarnLayer head;
    uint32_t multiplier = 1;
    uint32_t mode = 0;
    uint8_t margin[4] = {};           // top, bottom, left, right, in mode 4
    uint32_t reserved[6] = {};
};
#pragma pack(pop)
static_assert(sizeof(LayoutExportLayer) == 68);

int shape(TarnNet* net, uint32_t offset) {
    if (!offset) return tarn_ok;
    if (!input_count(net, offset) || !output_count(net, offset)) return tarn_bad_argument;
    const LayoutExportLayer& l = *at<LayoutExportLayer>(net, offset);
    int32_t (&dims)[dimensions] = output(net, offset).dims;
    std::copy_n(input(net, offset).dims, dimensions, dims);
    if (l.mode != 4) return tarn_ok;
    return set_shape(output(net, offset), dims[dim_n], dims[dim_c], int64_t{dims[dim_h]} + l.margin[0] + l.margin[1],
                     int64_t{dims[dim_w]} + l.margin[2] + l.margin[3]);
}
}

const TarnOpTypeDescriptor op_desc_layout_export = op_type<LayoutExportLayer, 0x263>(66, shape);
const Operator op_layout_export = {"LayoutExport", &op_desc_layout_export, {}};
}
