/*
 * Holds tensors in buffers, images or shared virtual memory behind one set of calls. A shape is
 * first turned into aligned extents, and a size of 0 bytes there means that it can't be had.
 * Buffers are copied by the driver, while images are mapped and copied by the processor. A failed
 * unmap marks a buffer or image as stuck, and the next map, write or read ends that mapping and
 * fails. Allocating or aliasing where memory is already held keeps it and answers true.
 */
#include "engine/opencl/memory.h"

#include <algorithm>
#include <cstring>

namespace {
// Rounds up to a multiple of the step: 10 by 4 gives 13 / 4 * 4 = 12. A step of 0 gives 0 instead
// of a division by zero.
uint64_t rounded(uint32_t extent, uint32_t step) { return step ? (uint64_t{extent} + step - 1) / step * step : 0; }

// A flat image stores 16-bit integers as full floats, the other kind as half floats. Only a flat
// one keeps i32 as integers; types not named here become floats.
cl_channel_type channel_type(TarnDataType type, bool flat) {
    constexpr TarnDataType signed_16_bits = TarnDataType(98);
    if (type == TarnDataType::f16) return CL_HALF_FLOAT;
    if (type == TarnDataType::u8) return CL_UNSIGNED_INT8;
    if (type == TarnDataType::i16 || type == signed_16_bits) return flat ? CL_FLOAT : CL_HALF_FLOAT;
    return type == TarnDataType::i32 && flat ? CL_SIGNED_INT32 : CL_FLOAT;
}

// The parent's offset has to meet the device's alignment for sub-buffers, else OpenCL refuses and
// this answers null.
cl_mem sub_buffer(const GpuMemory::Parent& parent, cl_mem_flags flags, size_t bytes) {
    const cl_buffer_region region = {size_t(parent.offset), bytes};
    return tarn_clCreateSubBuffer(static_cast<cl_mem>(parent.native_handle), flags, CL_BUFFER_CREATE_TYPE_REGION,
                                  &region, nullptr);
}

// A failed release keeps the handle, so that it can be tried again. Null counts as released.
bool release_object(cl_mem& object) {
    if (object && tarn_clReleaseMemObject(object)) return false;
    object = nullptr;
    return true;
}

// The pitch is in elements: 2 blocks of 1 item at a pitch of 64, with elements of 4 bytes, make
// 512 bytes.
uint64_t run_bytes(const ClCopyShape& shape, uint64_t block_pitch) {
    return bounded_product({shape.element_size, shape.blocks, shape.items, block_pitch});
}
}

GpuExtents::GpuExtents(const GpuShape& shape) : element(element_size(shape.type)) {
    const uint64_t width = rounded(shape.w, shape.align[0]), height = rounded(shape.h, shape.align[1]),
                   depth = rounded(shape.c, shape.align[2]), size = bounded_product({element, width, height, depth});
    // Leaves before anything but the element size is set, so callers test bytes. A width of 10
    // aligned to 4, a height of 5 and 4 channels at 4 bytes each make 4 * 12 * 5 * 4 = 960.
    if (size == 0 || size > INT32_MAX) return;
    w = uint32_t(width), h = uint32_t(height), c = uint32_t(depth), bytes = uint32_t(size);
}

bool GpuMemory::clear() {
    void* const memory = map();
    if (!memory) return false;
    std::memset(memory, 0, byte_size());
    return unmap();
}

// What has been done to memory that was still mapped is undefined, and the end of that mapping may undo it.
bool GpuMemObject::was_stuck() {
    // Read before unmap() sets it anew. The caller fails even if the mapping ends now; a call
    // after that can go ahead.
    const bool was = is_stuck;
    if (was) unmap();
    return was;
}

void* GpuMemObject::map() {
    if (was_stuck()) return nullptr;
    // Answers the mapping that there is, so nested calls share one and the first unmap() ends it
    // for all.
    if (mapped || !object || flags & CL_MEM_HOST_NO_ACCESS) return mapped;
    // OpenCL refuses a mapping that asks for more than the host flags allow.
    const bool writes = !(flags & CL_MEM_HOST_READ_ONLY), reads = !(flags & CL_MEM_HOST_WRITE_ONLY);
    return mapped = map_all((reads ? CL_MAP_READ : 0) | (writes ? CL_MAP_WRITE : 0));
}

bool GpuMemObject::unmap() {
    const auto end = [&] {
        return tarn_clEnqueueUnmapMemObject(runtime.queue, object, mapped, 0, nullptr, nullptr);
    };
    // A failed unmap is tried once more, and the second answer counts.
    const cl_int error = mapped && end() ? end() : CL_SUCCESS;
    is_stuck = error && error != CL_INVALID_VALUE;         // there is no such mapping: the first try has ended it
    if (!is_stuck) mapped = nullptr;
    return !error;
}

bool GpuMemObject::release() {
    unmap();                                   // a driver may keep what is still mapped
    mapped = nullptr, is_stuck = false;
    return release_object(object);
}

bool GpuBufferMemory::allocate(const GpuShape& shape, cl_mem_flags access, cl_mem_flags host) {
    if (object) return true;
    extents = GpuExtents(shape);
    flags = access | host;
    if (extents.bytes) object = tarn_clCreateBuffer(runtime.context, flags, extents.bytes, nullptr, nullptr);
    return object != nullptr;
}

bool GpuBufferMemory::alias(const Parent& parent, const GpuShape& shape, cl_mem_flags access, cl_mem_flags) {
    if (object) return true;
    extents = GpuExtents(shape);
    if (extents.bytes) object = sub_buffer(parent, access, extents.bytes);
    return object != nullptr;
}

void* GpuBufferMemory::map_all(cl_map_flags access) {
    return tarn_clEnqueueMapBuffer(runtime.queue, object, CL_TRUE, access, 0, extents.bytes, 0, nullptr, nullptr,
                                   nullptr);
}

bool GpuBufferMemory::write(const void* from, const ClCopyShape& shape, const ClPitches& host) {
    // The run is copied as it lies, so the host's data needs the same layout as the buffer. Zero
    // bytes succeed without a call, which older OpenCL would refuse.
    const uint64_t bytes = run_bytes(shape, host.block);
    if (!object || was_stuck() || bytes > extents.bytes) return false;
    return !bytes || !tarn_clEnqueueWriteBuffer(runtime.queue, object, CL_TRUE, 0, bytes, from, 0, nullptr, nullptr);
}

bool GpuBufferMemory::read(void* to, const ClCopyShape& shape, const ClPitches& host) {
    const uint64_t bytes = run_bytes(shape, host.block);
    if (!object || was_stuck() || bytes > extents.bytes) return false;
    return !bytes || !tarn_clEnqueueReadBuffer(runtime.queue, object, CL_TRUE, 0, bytes, to, 0, nullptr, nullptr);
}

bool GpuImage::describe(const GpuShape& shape) {
    extents = GpuExtents(shape);
    format.image_channel_data_type = channel_type(shape.type, is_flat());
    // Four elements make a pixel, rounded up. A flat image lays the rows of a plane side by side:
    // a width of 10 and a height of 3 give (30 + 3) / 4 = 8 pixels, with one pixel row for each
    // channel plane. Otherwise a width of 10 gives 3 pixels.
    description.image_width = ((is_flat() ? extents.w * extents.h : extents.w) + 3) / 4;
    description.image_height = is_flat() ? extents.c : extents.h;
    description.image_depth = is_flat() ? 1 : extents.c;
    return extents.bytes != 0;
}

// Asks about an image that needn't exist yet. An error answers 0, which callers take for a shape
// that the driver can't do.
size_t GpuImage::query(cl_uint name) const {
    size_t value = 0;
    const cl_int error = tarn_clQueryImageInfoQCOM(runtime.device, CL_MEM_READ_WRITE, &format, &description, name,
                                                   sizeof value, &value, nullptr);
    return error ? 0 : value;
}

bool GpuImage::create() {
    object = tarn_clCreateImage(runtime.context, flags, &format, &description, nullptr, nullptr);
    return object != nullptr;
}

void* GpuImage::map_all(cl_map_flags access) {
    const size_t origin[3] = {},
                 region[3] = {description.image_width, description.image_height, description.image_depth};
    size_t row_bytes = 0, slice_bytes = 0;
    void* const start = tarn_clEnqueueMapImage(runtime.queue, object, CL_TRUE, access, origin, region, &row_bytes,
                                               &slice_bytes, 0, nullptr, nullptr, nullptr);
    if (!start) return nullptr;
    // Pitches are kept in elements. In a flat image one pixel row holds a whole plane, so a row
    // pitch of 128 bytes with 4-byte elements gives a plane of 32.
    row = is_flat() ? extents.w : uint32_t(row_bytes / extents.element);
    plane = uint32_t((is_flat() ? row_bytes : slice_bytes) / extents.element);
    return start;
}

void GpuImage::learn_pitches() {
    // The pitches come with a mapping, so one is made just for them, unless an earlier one or an
    // alias has set them.
    if (!plane && map()) unmap();
}

bool GpuImage::release() { return GpuMemObject::release() && release_object(view); }

// The size is worked out after map(), which sets the plane's pitch. The host's data must already
// be laid out with the image's pitches, since all is copied in one piece. unmap() is called first
// in the result, so the mapping ends even if the run didn't fit.
template <class Copy> bool GpuImage::copy_mapped(const ClCopyShape& shape, Copy&& copy) {
    if (!map()) return false;
    const uint64_t bytes = run_bytes(shape, uint64_t{plane} * (is_flat() ? 1 : shape.planes));
    const bool fits = bytes <= byte_size();
    if (fits) copy(bytes);
    return unmap() && fits;
}

bool GpuImage::write(const void* from, const ClCopyShape& shape, const ClPitches&) {
    return copy_mapped(shape, [&](size_t bytes) { std::memcpy(mapped, from, bytes); });
}

bool GpuImage::read(void* to, const ClCopyShape& shape, const ClPitches&) {
    return copy_mapped(shape, [&](size_t bytes) { std::memcpy(to, mapped, bytes); });
}

// Made at the first call and kept until release(); for other vendors it is null.
void* GpuImage::buffer_handle() {
    if (!view && object && runtime.gpu.vendor == ClVendor::qualcomm)
        view = tarn_clCreateBufferFromImageQCOM(object, CL_MEM_READ_WRITE, nullptr);
    return view;
}

bool GpuImage2D::allocate(const GpuShape& shape, cl_mem_flags, cl_mem_flags) {
    if (object) return true;
    if (!describe(shape)) return false;
    return (runtime.gpu.vendor != ClVendor::qualcomm || query(CL_IMAGE_ROW_PITCH)) && create();
}

bool GpuImage2D::alias(const Parent& parent, const GpuShape& shape, cl_mem_flags, cl_mem_flags) {
    if (object) return true;
    if (!describe(shape)) return false;
    // Only on Qualcomm does the image lie over the parent's memory. Elsewhere it gets memory of
    // its own and shares nothing with the parent.
    if (runtime.gpu.vendor != ClVendor::qualcomm) return create();
    const size_t row_bytes = query(CL_IMAGE_ROW_PITCH);
    // One row of the driver's pitch for each channel plane: 64 planes at 1024 bytes take 65536
    // bytes of the parent.
    const cl_mem part = row_bytes ? sub_buffer(parent, CL_MEM_READ_WRITE, extents.c * row_bytes) : nullptr;
    if (!part) return false;
    description.buffer = part;
    description.image_row_pitch = row_bytes;
    const bool created = create();
    tarn_clReleaseMemObject(part);             // the image keeps it
    // Known from the query already, which saves learn_pitches() a mapping.
    row = extents.w;
    plane = uint32_t(row_bytes / extents.element);
    return created;
}

bool GpuImage3D::allocate(const GpuShape& shape, cl_mem_flags access, cl_mem_flags host) {
    constexpr uint32_t most_planes = 2048, most_rows = 16384, longest_row = 262144;
    if (object) return true;
    // The limits are in elements: the longest row, 262144, is 65536 pixels.
    if (!describe(shape) || extents.c > most_planes || extents.h > most_rows || extents.w > longest_row) return false;
    if (runtime.gpu.vendor == ClVendor::qualcomm && !(query(CL_IMAGE_ROW_PITCH) && query(CL_IMAGE_SLICE_PITCH)))
        return false;
    flags = access | host;
    return create();
}

// Leaves the parent unused: this image has memory of its own.
bool GpuImage3D::alias(const Parent&, const GpuShape& shape, cl_mem_flags, cl_mem_flags) {
    return allocate(shape, CL_MEM_READ_WRITE, CL_MEM_ALLOC_HOST_PTR);
}

bool GpuSvmMemory::allocate(const GpuShape& shape, cl_mem_flags, cl_mem_flags) {
    if (address) return true;
    extents = GpuExtents(shape);
    is_alias = false;
    if (extents.bytes) address = tarn_clSVMAlloc(runtime.context, CL_MEM_READ_WRITE, extents.bytes, 0);
    return address != nullptr;
}

// The address is computed, not asked of the driver, and holds only as long as the parent's memory
// does.
bool GpuSvmMemory::alias(const Parent& parent, const GpuShape& shape, cl_mem_flags, cl_mem_flags) {
    if (address) return true;
    extents = GpuExtents(shape);
    is_alias = true;
    address = static_cast<std::byte*>(parent.native_handle) + parent.offset;
    return true;
}

void* GpuSvmMemory::map() {
    if (!address) return nullptr;
    // Blocking, so that the processor may use the address on return. Coarse-grained memory may be
    // touched only between this and unmap().
    const cl_int error = tarn_clEnqueueSVMMap(runtime.queue, CL_TRUE, CL_MAP_READ | CL_MAP_WRITE, address,
                                              extents.bytes, 0, nullptr, nullptr);
    return error ? nullptr : address;
}

bool GpuSvmMemory::unmap() { return !tarn_clEnqueueSVMUnmap(runtime.queue, address, 0, nullptr, nullptr); }

bool GpuSvmMemory::release() {
    if (is_alias) address = nullptr;           // its parent frees it
    if (!address) return true;
    cl_event freed = nullptr;
    if (tarn_clEnqueueSVMFree(runtime.queue, 1, &address, nullptr, nullptr, 0, nullptr, &freed)) return false;
    // Cleared once the release is queued, so that a failed wait can't lead to a second one. If
    // queuing fails, the address stays for another try.
    address = nullptr;
    const cl_int waited = tarn_clWaitForEvents(1, &freed);
    // The event is released before the wait's result is looked at, so it goes in either case.
    return !tarn_clReleaseEvent(freed) && !waited;
}
