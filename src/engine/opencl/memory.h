// A tensor's memory on the GPU: a buffer, an image or shared virtual memory, behind one interface.
//
// An object is made empty, gets its memory once by allocate or alias, and gives it back when it ends.
//
//     GpuBufferMemory buffer;
//     if (buffer.allocate({TarnDataType::f32, w, h, c, {4, 4, 1}}, CL_MEM_READ_WRITE, 0))
//         buffer.write(data, shape, pitches);
#pragma once
#include "engine/opencl/opencl.h"
#include "engine/opencl/runtime.h"

// What a memory object is made for; each extent is rounded up to its alignment.
struct GpuShape {
    TarnDataType type;
    uint32_t w, h, c;
    ClAlignment align;
};

// The same, rounded. Without bytes when that makes nothing, or more than kernels can count in an int.
struct GpuExtents {
    GpuExtents() = default;
    explicit GpuExtents(const GpuShape& shape);
    uint32_t element = 4, w = 0, h = 0, c = 0, bytes = 0;
};

class GpuMemory {
public:
    struct Parent {
        int32_t offset;                        // bytes
        void* native_handle;
        void* mapped_pointer;
        int32_t external_handle;
    };

    GpuMemory() = default;
    GpuMemory(const GpuMemory&) = delete;
    GpuMemory& operator=(const GpuMemory&) = delete;

    virtual bool allocate(const GpuShape& shape, cl_mem_flags access, cl_mem_flags host) = 0;
    virtual bool alias(const Parent& parent, const GpuShape& shape, cl_mem_flags access, cl_mem_flags host) = 0;
    virtual void* map() = 0;                   // waits for the queue; one mapping at a time
    virtual bool unmap() = 0;
    virtual bool clear();
    virtual bool release() = 0;
    // In one run, for a host that has the object's own pitches. False also for more than it holds.
    virtual bool write(const void* from, const ClCopyShape& shape, const ClPitches& host) = 0;
    virtual bool read(void* to, const ClCopyShape& shape, const ClPitches& host) = 0;
    virtual int32_t external_handle() const { return -1; }     // nothing here imports memory
    virtual void* mapped_pointer() const = 0;
    virtual void* native_handle() const = 0;   // a cl_mem, or the shared memory's address
    virtual void* buffer_handle() = 0;         // the same memory as a buffer; null: can't be had
    virtual uint32_t byte_size() = 0;
    virtual uint32_t row_pitch() = 0;          // elements
    virtual uint32_t plane_pitch() = 0;
    virtual ~GpuMemory() = default;

protected:
    TarnClRuntime& runtime = tarn_cl_runtime();
    GpuExtents extents;
};

// What buffers and images share: a cl_mem that can be mapped.
class GpuMemObject : public GpuMemory {
public:
    void* map() final;
    bool unmap() override;
    bool release() override;
    void* mapped_pointer() const override { return mapped; }
    void* native_handle() const override { return object; }
    ~GpuMemObject() override { GpuMemObject::release(); }

protected:
    virtual void* map_all(cl_map_flags access) = 0;
    bool was_stuck();                          // then what it holds is lost; tries again to end the mapping

    cl_mem object = nullptr;
    void* mapped = nullptr;
    bool is_stuck = false;                     // the driver didn't end the mapping
    cl_mem_flags flags = CL_MEM_READ_WRITE;
};

class GpuBufferMemory final : public GpuMemObject {
public:
    bool allocate(const GpuShape& shape, cl_mem_flags access, cl_mem_flags host) override;
    bool alias(const Parent& parent, const GpuShape& shape, cl_mem_flags access, cl_mem_flags) override;
    bool write(const void* from, const ClCopyShape& shape, const ClPitches& host) override;
    bool read(void* to, const ClCopyShape& shape, const ClPitches& host) override;
    void* buffer_handle() override { return object; }
    uint32_t byte_size() override { return extents.bytes; }
    uint32_t row_pitch() override { return extents.w; }
    uint32_t plane_pitch() override { return extents.w * extents.h; }

private:
    void* map_all(cl_map_flags access) override;
};

// Four elements that follow one another share a texel. The pitches are the driver's, and known from the first mapping.
class GpuImage : public GpuMemObject {
public:
    bool release() override;
    bool write(const void* from, const ClCopyShape& shape, const ClPitches& host) override;
    bool read(void* to, const ClCopyShape& shape, const ClPitches& host) override;
    void* buffer_handle() override;
    uint32_t byte_size() override { return plane_pitch() * extents.c * extents.element; }
    uint32_t row_pitch() override { return learn_pitches(), row; }
    uint32_t plane_pitch() override { return learn_pitches(), plane; }
    ~GpuImage() override { GpuImage::release(); }

protected:
    explicit GpuImage(cl_mem_object_type kind) { description.image_type = kind; }
    bool describe(const GpuShape& shape);
    size_t query(cl_uint name) const;          // what one vendor's driver tells before an image exists; 0: failed
    bool create();

    cl_image_format format = {CL_RGBA, CL_FLOAT};
    cl_image_desc description = {};
    uint32_t row = 0, plane = 0;

private:
    void* map_all(cl_map_flags access) override;
    bool is_flat() const { return description.image_type == CL_MEM_OBJECT_IMAGE2D; }
    void learn_pitches();
    template <class Copy> bool copy_mapped(const ClCopyShape& shape, Copy&& copy);

    cl_mem view = nullptr;
};

// A row of the image for each plane.
class GpuImage2D final : public GpuImage {
public:
    GpuImage2D() : GpuImage(CL_MEM_OBJECT_IMAGE2D) {}
    bool allocate(const GpuShape& shape, cl_mem_flags, cl_mem_flags) override;
    // Shares the parent's memory on Qualcomm's GPUs alone.
    bool alias(const Parent& parent, const GpuShape& shape, cl_mem_flags, cl_mem_flags) override;
};

class GpuImage3D final : public GpuImage {
public:
    GpuImage3D() : GpuImage(CL_MEM_OBJECT_IMAGE3D) {}
    bool allocate(const GpuShape& shape, cl_mem_flags access, cl_mem_flags host) override;
    bool alias(const Parent&, const GpuShape& shape, cl_mem_flags, cl_mem_flags) override;            // never shares
};

// Reached by mapping alone.
class GpuSvmMemory final : public GpuMemory {
public:
    bool allocate(const GpuShape& shape, cl_mem_flags, cl_mem_flags) override;
    bool alias(const Parent& parent, const GpuShape& shape, cl_mem_flags, cl_mem_flags) override;
    void* map() override;
    bool unmap() override;
    bool release() override;
    bool write(const void*, const ClCopyShape&, const ClPitches&) override { return false; }
    bool read(void*, const ClCopyShape&, const ClPitches&) override { return false; }
    void* mapped_pointer() const override { return nullptr; }
    void* native_handle() const override { return address; }
    void* buffer_handle() override { return address; }
    uint32_t byte_size() override { return extents.bytes; }
    uint32_t row_pitch() override { return extents.w; }
    uint32_t plane_pitch() override { return extents.w * extents.h; }
    ~GpuSvmMemory() override { release(); }

private:
    void* address = nullptr;
    bool is_alias = false;
};
