#include "ops/frame/layer.h"

#include <algorithm>

#include "ops/operators.h"

namespace ops {
TarnTensor* constant(TarnNet* net, uint32_t layer, size_t i) {
    const std::span<Word> all = entries(net, at<TarnLayer>(net, layer)->constants);
    return i < all.size() ? at<TarnTensor>(net, all[i]) : nullptr;
}

const void* stored_data(const TarnNet* net, const TarnTensor& tensor, DataType type, uint64_t elements) {
    const uint64_t begin = sizeof(TarnWeights) + 8, end = uint64_t{net->weights_size} + 8, size = element_size(type);
    if (tensor.type != type || !size || !elements || tensor.data % size != 0) return nullptr;
    const bool inside = tensor.data >= begin && tensor.data <= end && elements <= (end - tensor.data) / size;
    return inside ? reinterpret_cast<const void*>(net->weights + tensor.data) : nullptr;
}

TensorView stored_view(const TarnNet* net, const TarnTensor& tensor, DataType type) {
    TensorView stored = planar_view(tensor);
    const uint64_t elements = uint64_t(times(stored.step[dim_n], stored.shape.n));
    stored.data = const_cast<void*>(stored_data(net, tensor, type, elements));
    return stored;
}

const void* constant_data(TarnNet* net, uint32_t layer, size_t i, DataType type, int64_t elements) {
    const TarnTensor* const tensor = constant(net, layer, i);
    if (!tensor) return nullptr;
    const TensorView whole = planar_view(*tensor).dense();
    if (times(whole.step[dim_n], whole.shape.n) < elements) return nullptr;
    return stored_data(net, *tensor, type, uint64_t(elements));
}

int set_shape(TarnTensor& tensor, int64_t n, int64_t c, int64_t h, int64_t w) {
    const int64_t dims[] = {n, c, h, w};
    if (std::any_of(dims, dims + 4, [](int64_t dim) { return dim < 1 || dim > INT32_MAX; })) return tarn_bad_argument;
    std::copy_n(dims, 4, tensor.dims);
    return tarn_ok;
}

namespace {
int copy_dims(TarnNet* net, uint32_t layer, int count) {
    if (!layer) return tarn_ok;
    if (input_count(net, layer) != 1 || output_count(net, layer) != 1) return tarn_bad_argument;
    std::copy_n(input(net, layer).dims, count, output(net, layer).dims);
    return tarn_ok;
}
}
int copy_four(TarnNet* net, uint32_t layer) { return copy_dims(net, layer, 4); }
int copy_five(TarnNet* net, uint32_t layer) { return copy_dims(net, layer, 5); }

const TarnOpTypeDescriptor op_desc_generic = {
    {RecordKind::op_type, 1, sizeof(TarnLayer),
     [](TarnNet* net, void* layer) { tarn_layer_init(net, static_cast<TarnLayer*>(layer)); }, tarn_layer_release},
    0, tarn_op_return_zero, tarn_op_return_zero};

int tarn_kernel_return_zero(TarnNet*, uint32_t, uint32_t, uint32_t) { return 0; }

int check_scratch(TarnNet* net, uint32_t layer, uint32_t offset, uint32_t size) {
    if (!size) return tarn_ok;
    const TarnCpuNetState& plan = *at<TarnCpuNetState>(net, net->net_state);
    if (offset < 8 || offset - 8 + uint64_t{size} > plan.size) return tarn_mismatch;
    const uint64_t begin = net->workspace + plan.offset + offset;
    for (TarnIndexList* list : {&at<TarnLayer>(net, layer)->inputs, &at<TarnLayer>(net, layer)->outputs})
        for (const uint32_t each : entries(net, *list)) {
            const TarnTensor& tensor = tensor_at(net, each);
            const uint64_t start = reinterpret_cast<uint64_t>(tensor.host);
            if (start < begin + size && begin < start + tensor.planned_size) return tarn_mismatch;
        }
    return tarn_ok;
}

bool outgrows_plan(const TarnTensor& tensor) {
    return tensor.planned_size && storage_bytes(tensor) > tensor.planned_size;
}

int fits_plan(TarnNet* net, uint32_t layer) {
    for (const uint32_t offset : entries(net, at<TarnLayer>(net, layer)->outputs))
        if (outgrows_plan(tensor_at(net, offset))) return tarn_no_room;
    return tarn_ok;
}
}
