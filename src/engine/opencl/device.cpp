/*
 * Puts a net's constants and its external object into GPU memory, through the functions listed in
 * opencl_device_table. Preparing a constant first sets up a shared buffer, whose pointer is kept
 * at the start of the net's workspace; the constant then becomes a part of it or, failing that,
 * gets memory of its own. The table's functions skip creating where a tensor's `device` or a
 * slot's `memory` is already set. tarn_cl_tensors_to_fp16 replaces quantised constants by halves,
 * which it reads from the weights anew.
 */
#include "engine/opencl/device.h"

#include <algorithm>

#include "engine/external.h"
#include "engine/opencl/opencl.h"
#include "engine/runner.h"

namespace {
// A pointer in memory of the caller's, which needn't be aligned.
#pragma pack(push, 1)
struct MemorySlot {
    GpuMemory* memory;
};
#pragma pack(pop)

// The slot is cleared because release comes here once for each tensor: the second call must not
// destroy the same object again.
void destroy(MemorySlot* slot) {
    if (!slot) return;
    tarn_cl_mem_destroy(slot->memory);
    slot->memory = nullptr;
}

GpuMemory* create_bytes(uint32_t size) { return tarn_cl_mem_create_buffer(TarnDataType::u8, size, 1, 1, {1, 1, 1}); }

int write_bytes(const void* from, uint32_t size, GpuMemory* to) {
    const ClPitches one_row = {size, size, size};
    return tarn_cl_mem_write({1, size}, from, one_row, to, one_row) ? tarn_no_room : tarn_ok;
}

// Of the buffer that the net's constants are parts of. Null: the workspace has no room for it.
MemorySlot* shared_slot(const TarnNet* net) {
    // `workspace` is the address less 8, so adding 8 gives its first byte. The slot occupies the
    // beginning of the workspace.
    return net->workspace && net->workspace_size >= 16 ? reinterpret_cast<MemorySlot*>(net->workspace + 8) : nullptr;
}

TarnExternal* external_of(const TarnNet* net) {
    return may_extend(net, 1) ? static_cast<TarnExternal*>(net->external) : nullptr;
}

bool wants_copy(const TarnExternal& object) { return object.device_flags & TarnExternal::wants_device_copy; }

// Null: no object, none that wants a copy, or one whose slot lies outside it.
MemorySlot* external_slot(const TarnNet* net) {
    TarnExternal* const object = external_of(net);
    if (!object || !wants_copy(*object)) return nullptr;
    // device_copy is a distance from the object's start. The slot must lie behind the TarnExternal
    // header and end within the object: with a size of 200 and a pointer of 8 bytes, 192 is the
    // last place allowed.
    if (object->device_copy < sizeof *object || object->device_copy + sizeof(MemorySlot) > object->size) return nullptr;
    return reinterpret_cast<MemorySlot*>(reinterpret_cast<std::byte*>(object) + object->device_copy);
}

int create_shared_buffer(TarnNet* net, MemorySlot& slot) {
    // With buffers, the shared one holds the weights' data without their header, filled once here.
    // Its byte 0 is thus offset first_data of the weights, which find_in_weights subtracts.
    if (tarn_cl_uses_buffers()) {
        slot.memory = create_bytes(net->weights_size);
        if (!slot.memory || net->weights_size < sizeof(TarnWeights)) return tarn_no_room;
        const TarnWeights* const header = static_cast<const TarnWeights*>(tarn_net_weights_base(net));
        return write_bytes(header + 1, net->weights_size - uint32_t{sizeof *header}, slot.memory);
    }
    // With images, the shared buffer is only room that tensors alias, and each constant is written
    // into its part later. Without such room the slot stays null, and the constants get memory of
    // their own.
    if (!may_extend(net, 1) || !net->shared_buffer) return tarn_ok;
    slot.memory = create_bytes(net->shared_buffer);
    return slot.memory ? tarn_ok : tarn_no_room;
}

// A constant as it lies in the weights.
struct StoredConstant {
    const void* data = nullptr;                // null: it has no elements, or they lie outside the weights
    ClCopyShape shape = {};
    ClPitches pitches = {};
    bool has_planes = false;                   // else a row for each channel
};

constexpr uint32_t first_data = 8 + sizeof(TarnWeights);       // the offset of what follows the weights' header

// Describes the constant as rows, planes and blocks. With planes, extent[0] is the row pitch
// itself and extent[1] the rows of a plane; otherwise both are steps to round up to. Example
// without planes: N 8, C 3, H 3, W 3, D 1 and extents 4 and 16 give rows of 9 at a pitch of 12,
// and 3 rows, 36 elements, in a plane of 48. An extent of 0 makes the plane 0, and the result
// empty.
StoredConstant stored(const TarnNet* net, const TarnTensor& tensor) {
    if (std::any_of(tensor.dims, tensor.dims + dimensions, [](int32_t dim) { return dim < 1; })) return {};
    const auto dim = [&](Dimension which) { return uint64_t(tensor.dims[which]); };
    const auto rounded = [](uint64_t n, uint32_t step) { return step ? (n + step - 1) / step * step : 0; };
    const bool has_planes = tarn_cl_storage(tensor.layout) == ClStorage::planes && !is_semi_planar(tensor.layout);
    const uint64_t length = has_planes ? dim(dim_w) : bounded_product({dim(dim_h), dim(dim_w), dim(dim_d)});
    const uint64_t rows = has_planes ? dim(dim_h) : dim(dim_c);
    const uint64_t blocks = has_planes ? bounded_product({dim(dim_c), dim(dim_d), dim(dim_n)}) : dim(dim_n);
    const uint64_t row = has_planes ? tensor.extent[0] : rounded(length, tensor.extent[0]);
    const uint64_t plane =
        has_planes ? row * tensor.extent[1] : rounded(bounded_product({row, rows}), tensor.extent[1]);
    const uint64_t bytes = bounded_product({element_size(tensor.type), blocks, plane});
    if (!bytes || row < length || plane < bounded_product({row, rows})) return {};
    // Offsets begin at 8, so data 136 is byte 128 of the weights; 768 bytes from there need
    // weights of at least 896. Anything lower would lie in the header.
    if (tensor.data < first_data || tensor.data - 8 + bytes > net->weights_size) return {};
    return {reinterpret_cast<const void*>(net->weights + tensor.data),
            {element_size(tensor.type), uint32_t(length), uint32_t(rows), 1, uint32_t(blocks)},
            {row, plane, plane},
            has_planes};
}

ClPitches device_pitches(const TarnTensor& tensor) {
    return {tarn_cl_tensor_row_pitch(&tensor), tarn_cl_tensor_plane_size(&tensor), tarn_cl_tensor_plane_size(&tensor)};
}

// Null in `device` also lets tarn_cl_device_tensor_create prepare the tensor again.
void release_memory(TarnTensor& tensor) {
    tarn_cl_mem_destroy(tarn_cl_tensor_memory(tensor));
    tensor.device = nullptr;
}

GpuMemory* create_view(GpuMemory* shared, uint32_t offset, const TarnTensor& tensor, const ClCopyShape& shape) {
    return tarn_cl_mem_create_alias(shared, int32_t(offset), tensor.layout, tensor.type, shape.row_length, shape.rows,
                                    shape.blocks);
}

// Makes the constant a part of the weights' buffer. False: the driver refuses its place or its rounded size, or kernels
// would look for its rows elsewhere.
bool find_in_weights(GpuMemory* weights, TarnTensor& tensor, const StoredConstant& host) {
    // The view is stored in the tensor before its pitches are compared, as device_pitches takes
    // the tensor. After a refusal it is released, and the caller falls back to a copy.
    tensor.device = create_view(weights, tensor.data - first_data, tensor, host.shape);
    const ClPitches device = device_pitches(tensor);
    if (tensor.device && device.row == host.pitches.row && device.plane == host.pitches.plane) return true;
    release_memory(tensor);
    return false;
}

GpuMemory* create_own(const TarnTensor& tensor, const StoredConstant& host) {
    const ClCopyShape& shape = host.shape;
    if (host.has_planes)
        return tarn_cl_mem_create_image3d(tensor.type, shape.row_length, shape.rows, shape.blocks, {4, 4, 1});
    return tarn_cl_mem_create_for_layout(tensor.layout, tensor.type, shape.row_length, shape.rows, shape.blocks);
}

int tarn_cl_device_tensor_create(TarnDevice*, TarnNet* net, uint32_t offset) {
    MemorySlot* const slot = shared_slot(net);
    if (slot && !slot->memory)
        if (const int status = create_shared_buffer(net, *slot)) return status;
    TarnTensor& tensor = *at<TarnTensor>(net, offset);
    if (!net->net_state || tensor.device) return tarn_ok;
    const StoredConstant host = stored(net, tensor);
    if (!host.data) return tarn_bad_argument;

    // A part of the weights' buffer already holds its data, so it returns without a copy. A view
    // for images is still to be filled and goes on to the write below, as does memory of the
    // constant's own.
    if (GpuMemory* const shared = slot ? slot->memory : nullptr) {
        if (!tarn_cl_uses_buffers()) tensor.device = create_view(shared, tensor.alias, tensor, host.shape);
        else if (find_in_weights(shared, tensor, host)) return tarn_ok;
    }
    if (!tensor.device) tensor.device = create_own(tensor, host);
    // The write returns 0 on success, and -1 also for a null destination, so memory that couldn't
    // be created ends as tarn_no_room too.
    if (!tarn_cl_mem_write(host.shape, host.data, host.pitches, tarn_cl_tensor_memory(tensor), device_pitches(tensor)))
        return tarn_ok;
    release_memory(tensor);
    return tarn_no_room;
}

// What has been made of these buffers outlives them.
void release_shared_buffers(TarnNet* net) {
    destroy(external_slot(net));
    destroy(shared_slot(net));
}

void tarn_cl_device_tensor_release(TarnDevice*, TarnNet* net, uint32_t tensor) {
    release_shared_buffers(net);
    if (tensor) release_memory(*at<TarnTensor>(net, tensor));
}

int tarn_cl_device_external_create(TarnDevice*, TarnNet* net, void*) {
    const TarnExternal* const object = external_of(net);
    if (!object) return tarn_unsupported;
    if (!wants_copy(*object)) return tarn_ok;
    MemorySlot* const slot = external_slot(net);
    if (!slot) return tarn_bad_argument;
    // Sized for the whole object, header included. The contents follow in
    // tarn_cl_device_external_upload, which must come after this: without the memory it uploads
    // nothing and still returns tarn_ok.
    if (!slot->memory) slot->memory = create_bytes(object->size);
    return slot->memory ? tarn_ok : tarn_no_room;
}

int tarn_cl_device_external_upload(TarnDevice*, TarnNet* net) {
    const TarnExternal* const object = external_of(net);
    if (!object) return tarn_unsupported;
    GpuMemory* const copy = tarn_cl_external_memory(net);
    return copy ? write_bytes(object, object->size, copy) : int{tarn_ok};
}

// One device serves all nets. The static is initialised by the first call, so the table passed
// then is the one it keeps.
TarnDevice* tarn_cl_device_table(const TarnDeviceTable* table) {
    static TarnDevice device = {table, TarnBackendId::opencl};
    return &device;
}

int tarn_cl_device_init(TarnDevice*) { return tarn_cl_ext_init(); }

// The net's buffers go before the runtime that they were created with.
void tarn_cl_device_release(TarnDevice*, TarnNet* net) {
    if (net) release_shared_buffers(net);      // a net without constants has had no tensor to release
    tarn_cl_release();
}
}

const TarnDeviceTable opencl_device_table = {
    .get = tarn_cl_device_table,
    .init = tarn_cl_device_init,
    .teardown = tarn_cl_device_release,
    .create_tensor = tarn_cl_device_tensor_create,
    .release_tensor = tarn_cl_device_tensor_release,
    .create_net_state = nullptr,
    .choose_kernel = nullptr,
    .attach_external = tarn_cl_device_external_create,
    .finalize = tarn_cl_device_external_upload,
};

GpuMemory* tarn_cl_external_memory(const TarnNet* net) {
    const MemorySlot* const slot = external_slot(net);
    return slot ? slot->memory : nullptr;
}

int tarn_cl_tensors_to_fp16(TarnNet* net, TarnIndexList* constants) {
    for (const uint32_t offset : entries(net, *constants)) {
        TarnTensor& tensor = *at<TarnTensor>(net, offset);
        if (tensor.type != TarnDataType::u8 && tensor.type != TarnDataType::i32) continue;
        // The old memory goes first; the source is the weights on the host, not the GPU's copy.
        // tensor.type stays u8 or i32 although the memory now holds halves, because stored() needs
        // it to find and measure the source. A constant that stored() can't locate has null data,
        // which makes the write fail. A failure ends the loop, with earlier constants already
        // converted.
        release_memory(tensor);
        const auto [data, shape, pitches, has_planes] = stored(net, tensor);
        tensor.device =
            tarn_cl_mem_create_for_layout(tensor.layout, TarnDataType::f16, shape.row_length, shape.rows, shape.blocks);
        if (tarn_cl_mem_write_dequant_fp16(shape, data, tensor.type, pitches, tarn_cl_tensor_memory(tensor),
                                           TarnDataType::f16, device_pitches(tensor), tensor.zero_point, tensor.scale))
            return tarn_no_room;
    }
    return tarn_ok;
}
