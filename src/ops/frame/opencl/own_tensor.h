// A tensor that a layer keeps for itself, from prepare to release. The model holds its record, as it was planned.
//
//     if (ClPass pass = l.pass(state.kernel, name)) pass.bind(out, {in, out, own_tensor(l, state.marks, in, l.type)});
//     make_memory(l, state.marks);
#pragma once
#include "ops/frame/opencl/record.h"

namespace ops {
// Planning writes the record; binding holds the shape against it.
inline ClTensor own_tensor(const ClLayer& l, ClOwnTensor& record, const Shape& shape, DataType type) {
    if (l.step == ClLayer::Step::plan) {
        record.type = type;
        write_shape(shape, record.dims);
        set_extents(record, shape);
    }
    require(record.type == type, tarn_bad_argument);
    TarnTensor used = record;
    write_shape(shape, used.dims);
    return l.own(used);
}

// Does something only while the layer is prepared.
inline void make_memory(const ClLayer& l, ClOwnTensor& record) {
    if (l.step != ClLayer::Step::prepare) return;
    record.device =
        tarn_cl_mem_create_buffer(record.type, record.extent[0], record.extent[1], record.extent[2], {1, 1, 1});
    require(record.device != nullptr, tarn_no_room);
}
}
