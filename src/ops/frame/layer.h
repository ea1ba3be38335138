// The tensors of a layer, by their places in its three lists.
//
//     const TensorView in = view(input(net, layer));
//     const float* const bias = constant_data<float>(net, layer, 1, in.shape.c);       // null: it has too few
#pragma once
#include "engine/layers.h"
#include "engine/registry.h"
#include "ops/frame/view.h"

namespace ops {
inline TarnTensor& tensor_at(TarnNet* net, uint32_t offset) { return *at<TarnTensor>(net, offset); }
inline TarnTensor& input(TarnNet* net, uint32_t layer, size_t i = 0) {
    return tensor_at(net, entries(net, at<TarnLayer>(net, layer)->inputs)[i]);
}
inline TarnTensor& output(TarnNet* net, uint32_t layer, size_t i = 0) {
    return tensor_at(net, entries(net, at<TarnLayer>(net, layer)->outputs)[i]);
}
inline uint32_t input_count(TarnNet* net, uint32_t layer) { return at<TarnLayer>(net, layer)->inputs.count; }
inline uint32_t output_count(TarnNet* net, uint32_t layer) { return at<TarnLayer>(net, layer)->outputs.count; }
inline uint32_t constant_count(TarnNet* net, uint32_t layer) { return at<TarnLayer>(net, layer)->constants.count; }
TarnTensor* constant(TarnNet* net, uint32_t layer, size_t i);         // null: the layer has no such constant

// So many elements of a constant, however they are packed. Null: it holds another type, or the weights end before.
const void* stored_data(const TarnNet* net, const TarnTensor& constant, DataType type, uint64_t elements);
// A constant by its own shape and alignments; without data where that would be null.
TensorView stored_view(const TarnNet* net, const TarnTensor& constant, DataType type);
int64_t element_count(const TarnTensor& tensor);
// Null also for a constant that is missing, or has fewer elements: shapes may have changed since it was made.
const void* constant_data(TarnNet* net, uint32_t layer, size_t i, DataType type, int64_t elements);
template <class T> const T* constant_data(TarnNet* net, uint32_t layer, size_t i, int64_t elements) {
    return static_cast<const T*>(constant_data(net, layer, i, type_of<T>, elements));
}
// The first constant. More elements than these are the weights for another number of inputs: null.
template <class T> const T* weight_data(TarnNet* net, uint32_t layer, int64_t elements) {
    const TarnTensor* const weights = constant(net, layer, 0);
    return weights && element_count(*weights) == elements ? constant_data<T>(net, layer, 0, elements) : nullptr;
}
}
