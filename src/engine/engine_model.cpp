/*
 * Copies a graph and its weights into buffers of its own, aligned as the engine needs them, and
 * has a net made there. load sizes the buffers from the graph's header, create passes them to the
 * engine, and release undoes both. The net lives inside block_ and the spans point into the other
 * buffers, so all of them last exactly as long as the net.
 */
#include "engine/engine_model.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include "platform/pages.h"

namespace {
constexpr size_t weights_alignment = 128;   // a GPU reads them in place
constexpr size_t workspace_alignment = 16;  // the engine would round its start up, and miss the end

// The base library may align blocks to less.
std::span<std::byte> aligned_part(const Buffer<std::byte>& buffer, size_t size, size_t alignment) {
    // Fits because load adds the alignment to each size. For 1000 bytes in a buffer of 1128 at
    // address 1040, the part starts at 1152: 112 are skipped, and 1112 used.
    void* start = buffer.data();
    size_t room = buffer.size();
    return {static_cast<std::byte*>(std::align(alignment, size, start, room)), size};
}
}

int EngineModel::open(MemMgrHandle manager, Bytes graph, Bytes weights) {
    const int status = load(manager, graph, weights);
    return status ? status : create();
}

int EngineModel::load(MemMgrHandle manager, Bytes graph, Bytes weights) {
    release();
    if (graph.empty() || weights.empty()) return tarn_bad_argument;
    if (graph.size() < Tarn_Net_GetHeaderSize()) return tarn_mismatch;
    TarnNet header = {};
    // The blob may lie at any address, so its header is read from an aligned copy.
    std::memcpy(static_cast<void*>(&header), graph.data(), Tarn_Net_GetHeaderSize());
    const size_t block_size = Tarn_Net_GetInfo(&header, info_block_size);
    const size_t weights_size = Tarn_Net_GetInfo(&header, info_weights_size);
    const size_t workspace_size = Tarn_Net_GetInfo(&header, info_workspace_size);
    // Only the block's empty arena may be missing from a blob: zeros in place of weights would run, and be wrong.
    if (graph.size() < header.arena_start || weights.size() < weights_size) return tarn_mismatch;

    try {
        block_ = {manager, block_size};
        weights_ = {manager, weights_size + weights_alignment};
        if (workspace_size) workspace_ = {manager, workspace_size + workspace_alignment};
    } catch (const Fault& fault) {
        release();
        return keep_reason(tarn_no_room, fault.what(), fault.place);
    }
    std::fill(std::copy_n(graph.data(), std::min(graph.size(), block_size), block_.data()), block_.end(), std::byte{});
    prefer_large_pages(workspace_.data(), workspace_.size());
    aligned_weights_ = aligned_part(weights_, weights_size, weights_alignment);
    if (workspace_size) aligned_workspace_ = aligned_part(workspace_, workspace_size, workspace_alignment);
    std::copy_n(weights.data(), weights_size, aligned_weights_.data());
    return tarn_ok;
}

int EngineModel::create() {
    if (net_) return tarn_ok;
    const int status = Tarn_Net_Create(&net_, block_.data(), uint32_t(block_.size()), aligned_weights_.data(),
                                       uint32_t(aligned_weights_.size()), aligned_workspace_.data(),
                                       uint32_t(aligned_workspace_.size()), nullptr);
    // Drops what load has filled too, so another attempt must begin with load.
    if (status) release();
    return status;
}

int EngineModel::release() {
    // The net goes first, while its memory still exists.
    const int status = net_ ? Tarn_Net_Release(std::exchange(net_, nullptr)) : tarn_ok;
    aligned_weights_ = aligned_workspace_ = {};
    block_ = {};
    weights_ = {};
    workspace_ = {};
    return status;
}

void EngineModel::rest() { give_back_pages(workspace_.data(), workspace_.size()); }
