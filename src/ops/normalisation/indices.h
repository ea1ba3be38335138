// An output of indices on OpenCL, as indices.cl writes it.
#pragma once
#include "ops/frame/opencl/record.h"

namespace ops {
struct ClIndices : ClTensor {
    int32_t is_real, bytes;
};

// Output i, for indices below `count`: its type has to hold them exactly.
inline ClIndices index_output(const ClLayer& l, size_t i, const Shape& shape, int32_t count) {
    constexpr int32_t whole_in_half = 1 << 11, whole_in_float = 1 << 24;
    const DataType type = l.record_out(i).type;
    const ClTensor out = l.out(i, type);
    const int32_t most = type == DataType::f16 ? whole_in_half : type == DataType::f32 ? whole_in_float : INT32_MAX;
    require(out.shape() == shape && count - 1 <= most, tarn_bad_argument);
    require(type == DataType::f16 || type == DataType::f32 || type == DataType::i32, tarn_bad_argument);
    return {out, type != DataType::i32, int32_t(element_size(type))};
}
}
