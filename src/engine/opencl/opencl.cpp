// The runtime and its memory objects as plain functions. Copies are in copies.cpp, kernels in kernel_handle.cpp.
#include "engine/opencl/opencl.h"

#include <algorithm>
#include <new>

#include "engine/opencl/memory.h"

// The runtime's own answer is true for success; callers get 0 for it.
int tarn_cl_init() { return tarn_cl_runtime_init(&tarn_cl_runtime()) ? 0 : -1; }
int tarn_cl_release() { return tarn_cl_runtime_release(&tarn_cl_runtime()); }
int tarn_cl_ext_init() { return tarn_cl_init() ? tarn_no_opencl : tarn_ok; }
// Release answers nonzero for success, the opposite of tarn_cl_init, so the test is the other way
// round than in tarn_cl_ext_init.
int tarn_cl_ext_release() { return tarn_cl_release() ? tarn_ok : tarn_no_opencl; }
cl_platform_id tarn_cl_get_platform() { return tarn_cl_runtime().platform; }
cl_device_id tarn_cl_get_device() { return tarn_cl_runtime().device; }
cl_context tarn_cl_get_context() { return tarn_cl_runtime().context; }
cl_command_queue tarn_cl_get_queue() { return tarn_cl_runtime().queue; }
// Blocks until the queue's commands are done, while tarn_cl_flush only submits them.
int tarn_cl_finish() { return tarn_clFinish(tarn_cl_get_queue()) ? -1 : 0; }
int tarn_cl_flush() { return tarn_clFlush(tarn_cl_get_queue()) ? -1 : 0; }
int tarn_cl_uses_buffers() { return !tarn_cl_runtime().gpu.image_mode; }

ClStorage tarn_cl_storage(TarnLayout layout) {
    switch (uint32_t(layout)) {
    case 0: case 4: case 16: case 17: case 18: case 19: return ClStorage::planes;
    case 1: case 3: case 15: case 20: return ClStorage::table;
    case 2: return ClStorage::plain;
    // For any other layout creation answers null, and both pitches are 0.
    default: return ClStorage::none;
    }
}

namespace {
GpuMemory* memory_of(const TarnTensor* tensor) { return tensor ? tarn_cl_tensor_memory(*tensor) : nullptr; }

// Planes in buffers lie as densely as the tensor's extents say, though their memory may be rounded
// up: 30 × 17 has pitches of 30 and 510, not 32 and 640. Other storage has the pitches of its
// memory. A tensor without memory ends at the test for none, so the memory is there when it is
// asked.
uint32_t pitch(const TarnTensor* tensor, bool of_plane) {
    GpuMemory* const memory = memory_of(tensor);
    const ClStorage storage = memory ? tarn_cl_storage(tensor->layout) : ClStorage::none;
    if (storage == ClStorage::none) return 0;
    if (storage == ClStorage::planes && tarn_cl_uses_buffers())
        return tensor->extent[0] * (of_plane ? tensor->extent[1] : 1);
    return of_plane ? memory->plane_pitch() : memory->row_pitch();
}

// The object is still empty: allocate or alias must follow. Plain storage is a buffer in either
// mode, and the other two become images only when tensors lie in images.
GpuMemory* new_memory(ClStorage storage) {
    if (storage == ClStorage::none) return nullptr;
    if (storage == ClStorage::plain || tarn_cl_uses_buffers()) return new (std::nothrow) GpuBufferMemory;
    if (storage == ClStorage::table) return new (std::nothrow) GpuImage2D;
    return new (std::nothrow) GpuImage3D;
}

// Four elements share a texel, so a table in an image rounds its width up, from 30 to 32, but
// leaves a width of 1 alone. In a buffer 30 stays 30. Channels go up to a multiple of 4
// throughout: 10 become 12.
ClAlignment usual_alignment(ClStorage storage, uint32_t w) {
    if (storage == ClStorage::planes) return {4, 4, 4};
    return {storage == ClStorage::table && !tarn_cl_uses_buffers() && w != 1 ? 4u : 1u, 1, 4};
}

GpuMemory* create(ClStorage storage, const GpuShape& shape, cl_mem_flags access = CL_MEM_READ_WRITE,
                  cl_mem_flags host = CL_MEM_ALLOC_HOST_PTR) {
    // Deletes the object again if it gets no memory. Otherwise the caller owns it, and ends it
    // with tarn_cl_mem_destroy.
    std::unique_ptr<GpuMemory> memory(new_memory(storage));
    return memory && memory->allocate(shape, access, host) ? memory.release() : nullptr;
}
}

uint32_t tarn_cl_tensor_mem_size(const TarnTensor* tensor) { return tarn_cl_mem_size(memory_of(tensor)); }
uint32_t tarn_cl_tensor_row_pitch(const TarnTensor* tensor) { return pitch(tensor, false); }
uint32_t tarn_cl_tensor_plane_size(const TarnTensor* tensor) { return pitch(tensor, true); }
cl_mem tarn_cl_ext_tensor_buffer(const TarnTensor* tensor) {
    return memory_of(tensor) ? static_cast<cl_mem>(memory_of(tensor)->buffer_handle()) : nullptr;
}

GpuMemory* tarn_cl_mem_create_buffer(TarnDataType type, uint32_t w, uint32_t h, uint32_t c, ClAlignment align) {
    return create(ClStorage::plain, {type, w, h, c, align});
}

// Read only is meant for kernels: the host fills this memory and can't read it back.
// tarn_cl_mem_create_write_only is the reverse, for results.
GpuMemory* tarn_cl_mem_create_read_only(TarnDataType type, uint32_t w, uint32_t h, uint32_t c, ClAlignment align) {
    return create(ClStorage::plain, {type, w, h, c, align}, CL_MEM_READ_ONLY, CL_MEM_HOST_WRITE_ONLY);
}

GpuMemory* tarn_cl_mem_create_write_only(TarnDataType type, uint32_t w, uint32_t h, uint32_t c, ClAlignment align) {
    return create(ClStorage::plain, {type, w, h, c, align}, CL_MEM_WRITE_ONLY, CL_MEM_HOST_READ_ONLY);
}

GpuMemory* tarn_cl_mem_create_image2d(TarnDataType type, uint32_t w, uint32_t h, uint32_t c, ClAlignment align) {
    // A single 0 replaces the whole alignment, not just its own extent: {8, 0, 1} loses the 8 as
    // well. The default argument is all 0 and so ends here.
    if (std::ranges::count(align, 0u)) align = usual_alignment(ClStorage::table, w);
    return create(ClStorage::table, {type, w, h, c, align});
}

GpuMemory* tarn_cl_mem_create_image3d(TarnDataType type, uint32_t w, uint32_t h, uint32_t c, ClAlignment align) {
    return create(ClStorage::planes, {type, w, h, c, align});
}

GpuMemory* tarn_cl_mem_create_device_only(TarnLayout layout, TarnDataType type, uint32_t w, uint32_t h, uint32_t c) {
    if (tarn_cl_storage(layout) != ClStorage::planes) return nullptr;
    // Without host access, mapping, reading and writing from the host fail, so kernels have to
    // fill and use this memory.
    return create(ClStorage::planes, {type, w, h, c, {4, 4, 4}}, CL_MEM_READ_WRITE, CL_MEM_HOST_NO_ACCESS);
}

GpuMemory* tarn_cl_mem_create_for_layout(TarnLayout layout, TarnDataType type, uint32_t w, uint32_t h, uint32_t c) {
    const ClStorage storage = tarn_cl_storage(layout);
    // For a layout without storage the alignment doesn't matter, as create answers null before it
    // is used.
    return create(storage, {type, w, h, c, usual_alignment(storage, w)});
}

GpuMemory* tarn_cl_mem_create_alias(GpuMemory* parent, int32_t offset, TarnLayout layout, TarnDataType type, uint32_t w,
                                    uint32_t h, uint32_t c, ClAccess access) {
    if (!parent || is_semi_planar(layout)) return nullptr;
    const ClStorage storage = tarn_cl_storage(layout);
    // Channels of planes aren't rounded here, unlike in new memory: a view of 10 channels asks the
    // parent for 10 planes, not 12.
    const ClAlignment align = storage == ClStorage::planes ? ClAlignment{4, 4, 1} : usual_alignment(storage, w);
    // Takes the parent's handles as they are now; the view gets no pointer to the parent's object.
    const GpuMemory::Parent place = {offset, parent->native_handle(), parent->mapped_pointer(),
                                     parent->external_handle()};
    // A kernel that writes may also read what is there, so write access isn't write only.
    const cl_mem_flags flags = access == ClAccess::read ? CL_MEM_READ_ONLY : CL_MEM_READ_WRITE;
    std::unique_ptr<GpuMemory> memory(new_memory(storage));
    const bool made = memory && memory->alias(place, {type, w, h, c, align}, flags, CL_MEM_ALLOC_HOST_PTR);
    return made ? memory.release() : nullptr;
}

void* tarn_cl_mem_handle(const GpuMemory* memory) { return memory ? memory->native_handle() : nullptr; }
uint32_t tarn_cl_mem_size(GpuMemory* memory) { return memory ? memory->byte_size() : 0; }
// The destructor is virtual and gives the memory back whatever its kind; null does nothing.
void tarn_cl_mem_destroy(GpuMemory* memory) { delete memory; }

// Lets sizes be compared without wrapping round: 4 × 2³¹ × 2³¹ would be 0 in 64 bits, and gives
// 2⁶² here.
uint64_t bounded_product(std::initializer_list<uint64_t> factors) {
    constexpr uint64_t bound = uint64_t{1} << 62;
    uint64_t product = 1;
    // After an overflow the wrapped product is replaced at once, and further factors of 1 or more
    // keep it at the bound. A factor of 0 still makes the result 0, wherever it stands.
    for (const uint64_t factor : factors)
        if (__builtin_mul_overflow(product, factor, &product) || product > bound) product = bound;
    return product;
}
