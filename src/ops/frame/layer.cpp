#include "ops/frame/layer.h"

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
    stored.data = const_cast<void*>(stored_data(net, tensor, type, used_bytes(stored) / element_size(type)));
    return stored;
}

int64_t element_count(const TarnTensor& tensor) {
    const TensorView whole = planar_view(tensor).dense();
    return times(whole.step[dim_n], whole.shape.n);
}

const void* constant_data(TarnNet* net, uint32_t layer, size_t i, DataType type, int64_t elements) {
    const TarnTensor* const tensor = constant(net, layer, i);
    return tensor && element_count(*tensor) >= elements ? stored_data(net, *tensor, type, uint64_t(elements)) : nullptr;
}
}
