/*
 * Keeps one u8 tensor in the net as working memory. While the model is written, reserve_workspace
 * makes it on the first call and widens it to the largest request. In a run, LayerWorkspace lends
 * its memory to a layer, or takes the heap where the tensor is too small. workspace_tensor has to
 * give a tensor before a LayerWorkspace is made, since the constructor dereferences it.
 */
#include "ops/frame/workspace_tensor.h"

#include "common/check.h"
#include "engine/arena.h"
#include "ops/frame/layer.h"

namespace ops {
namespace {
constexpr int count_word = 1;             // of a tensor's words for the back end

bool overlaps_tensors(TarnNet* net, uint32_t layer, const void* memory, uint64_t bytes) {
    const uint64_t begin = reinterpret_cast<uint64_t>(memory);
    for (TarnIndexList* list : {&at<TarnLayer>(net, layer)->inputs, &at<TarnLayer>(net, layer)->outputs})
        for (const uint32_t each : entries(net, *list)) {
            const TarnTensor& tensor = tensor_at(net, each);
            const uint64_t start = reinterpret_cast<uint64_t>(tensor.host);
            // Both ranges are half-open, so memory that ends at 4096 doesn't overlap a tensor that
            // starts there.
            if (start < begin + bytes && begin < start + storage_bytes(tensor)) return true;
        }
    return false;
}
}

TarnTensor* workspace_tensor(TarnNet* net) {
    if (!has_flag(net, has_extension) || !net->workspace_tensor) return nullptr;
    TarnTensor& tensor = tensor_at(net, net->workspace_tensor);
    return int32_t(tensor.backend_word[count_word]) >= 1 ? &tensor : nullptr;
}

uint32_t workspace_bytes(const TarnTensor& workspace) {
    uint32_t bytes = element_size(workspace.type);
    for (int i = 0; i < dimensions; ++i) bytes *= uint32_t(aligned(workspace.dims[i], workspace.align[i]));
    return bytes;
}

void reserve_workspace(TarnNet* net, uint64_t bytes) {
    // The size goes into an int32 dimension, which holds no more.
    require(bytes <= INT32_MAX, no_memory);
    if (!net->workspace_tensor) {
        const uint32_t place = tarn_tensor_alloc(net);
        require(place && append(net, &net->tensors, place), no_memory);
        net->workspace_tensor = place;
        tensor_at(net, place).type = DataType::u8;
        tensor_at(net, place).backend_word[count_word] = 1;
    }
    TarnTensor& tensor = tensor_at(net, net->workspace_tensor);
    if (int32_t(bytes) > tensor.dims[dim_w]) tensor.dims[dim_w] = int32_t(bytes);
}

LayerWorkspace::LayerWorkspace(TarnNet* net, uint32_t layer, uint64_t bytes) {
    const TarnTensor& tensor = *workspace_tensor(net);
    // The dimensions alone don't decide: the size planned for the memory has to cover the bytes
    // too.
    if (bytes <= workspace_bytes(tensor) && bytes <= tensor.planned_size) {
        data = tensor.host;
        if (overlaps_tensors(net, layer, data, bytes)) status = tarn_mismatch;
        return;
    }
    data = heap.emplace(net, 0, 0, bytes).data;
    if (!data) status = tarn_no_room;
}
}
