// OpenCL as operators and other users of the GPU see it: the shared runtime, tensors' memory, copies, kernels.
//
// Unless a function says otherwise it answers 0, or −1 when it fails; one that makes something answers null. Nothing
// here locks but the runtime's references and its programs. Who makes calls of his own includes entry_points.h too.
//
//     const ClReference runtime;                       // false: no OpenCL here
//     TarnClKernelHandle relu = {};
//     tarn_cl_kernel_create(&relu, "relu", TarnDataType::f16);
//     void* const memory = tarn_cl_mem_handle(tarn_cl_tensor_memory(tensor));
//     tarn_cl_kernel_set_arg(&relu, sizeof memory, &memory);
//     ...
//     tarn_cl_kernel_set_work_size(&relu, w, h, d, c, n);
//     tarn_cl_kernel_run(&relu);
//     tarn_cl_kernel_release(&relu);
#pragma once
#include <array>
#include <initializer_list>
#include <string_view>

#include "engine/net_block.h"

class GpuMemory;
struct TarnClKernel;

// The runtime, which lives while somebody holds a reference.
int tarn_cl_init();
int tarn_cl_release();                         // 1
int tarn_cl_ext_init();                        // 0 or tarn_no_opencl, as the next one
int tarn_cl_ext_release();
struct _cl_platform_id* tarn_cl_get_platform();
struct _cl_device_id* tarn_cl_get_device();
struct _cl_context* tarn_cl_get_context();
struct _cl_command_queue* tarn_cl_get_queue();
int tarn_cl_finish();
int tarn_cl_flush();
int tarn_cl_uses_buffers();                    // 0: tensors lie in images, for which there are no kernels

// Keeps the runtime, and with it the programs that have been built.
class ClReference {
public:
    ClReference() = default;
    ~ClReference() { if (held) tarn_cl_release(); }
    ClReference(const ClReference&) = delete;
    ClReference& operator=(const ClReference&) = delete;
    explicit operator bool() const { return held; }

private:
    bool held = tarn_cl_init() == 0;
};

// A tensor's memory; all 0 for a tensor without. Pitches count elements.
inline GpuMemory* tarn_cl_tensor_memory(const TarnTensor& tensor) { return static_cast<GpuMemory*>(tensor.device); }
uint32_t tarn_cl_tensor_mem_size(const TarnTensor* tensor);
uint32_t tarn_cl_tensor_row_pitch(const TarnTensor* tensor);
uint32_t tarn_cl_tensor_plane_size(const TarnTensor* tensor);
inline uint32_t tarn_cl_ext_tensor_mem_size(const TarnTensor* tensor) { return tarn_cl_tensor_mem_size(tensor); }
inline uint32_t tarn_cl_ext_tensor_row_pitch(const TarnTensor* tensor) { return tarn_cl_tensor_row_pitch(tensor); }
inline uint32_t tarn_cl_ext_tensor_plane_size(const TarnTensor* tensor) { return tarn_cl_tensor_plane_size(tensor); }
struct _cl_mem* tarn_cl_ext_tensor_buffer(const TarnTensor* tensor);

// How a layout is stored. Planes have the pitches of the tensor's extents; tables and plain buffers those of their
// memory, with a row for each channel.
enum class ClStorage { none, planes, table, plain };
ClStorage tarn_cl_storage(TarnLayout layout);

// Memory of w × h × c elements, each extent rounded up to its alignment. Unless tensors lie in images, those who ask
// for an image get a buffer.
using ClAlignment = std::array<uint32_t, 3>;
GpuMemory* tarn_cl_mem_create_buffer(TarnDataType type, uint32_t w, uint32_t h, uint32_t c, ClAlignment align);
GpuMemory* tarn_cl_mem_create_read_only(TarnDataType type, uint32_t w, uint32_t h, uint32_t c, ClAlignment align);
GpuMemory* tarn_cl_mem_create_write_only(TarnDataType type, uint32_t w, uint32_t h, uint32_t c, ClAlignment align);
GpuMemory* tarn_cl_mem_create_image2d(TarnDataType type, uint32_t w, uint32_t h, uint32_t c, ClAlignment align = {});
GpuMemory* tarn_cl_mem_create_image3d(TarnDataType type, uint32_t w, uint32_t h, uint32_t c, ClAlignment align);
GpuMemory* tarn_cl_mem_create_device_only(TarnLayout layout, TarnDataType type, uint32_t w, uint32_t h, uint32_t c);
GpuMemory* tarn_cl_mem_create_for_layout(TarnLayout layout, TarnDataType type, uint32_t w, uint32_t h, uint32_t c);
// A view of the parent from a byte on. It outlives the parent's object.
enum class ClAccess { read, write };           // of kernels
GpuMemory* tarn_cl_mem_create_alias(GpuMemory* parent, int32_t offset, TarnLayout layout, TarnDataType type, uint32_t w,
                                    uint32_t h, uint32_t c, ClAccess access = ClAccess::read);
void* tarn_cl_mem_handle(const GpuMemory* memory);             // a kernel's argument
uint32_t tarn_cl_mem_size(GpuMemory* memory);                  // bytes
void tarn_cl_mem_destroy(GpuMemory* memory);

// Copies wait for the queue. One that doesn't fit the memory or its pitches fails, and moves nothing.
struct ClCopyShape {
    uint32_t element_size;
    uint32_t row_length, rows = 1, planes = 1, blocks = 1, items = 1;
};
struct ClPitches {                             // elements
    uint64_t row, plane, block;
    uint64_t item = 0;                         // the host's; 0, and on the device: blocks follow one another throughout
};
// What lies between rows, planes and blocks becomes 0 on the device, and stays as it is on the host.
int tarn_cl_mem_write(const ClCopyShape& shape, const void* from, const ClPitches& host, GpuMemory* to,
                      ClPitches device);
int tarn_cl_mem_read(const ClCopyShape& shape, GpuMemory* from, ClPitches device, void* to, const ClPitches& host);
// (value − zero point) × scale, from bytes or int32 into halves.
int tarn_cl_mem_write_dequant_fp16(const ClCopyShape& shape, const void* from, TarnDataType from_type,
                                   const ClPitches& host, GpuMemory* to, TarnDataType to_type, ClPitches device,
                                   int32_t zero_point, float scale);
// Frames of row_length × rows luma, then their interleaved chroma: dense on the host, a plane each on the device.
int tarn_cl_mem_write_yuv420sp(const ClCopyShape& shape, const void* from, const ClPitches& host, GpuMemory* to,
                               ClPitches device);
int tarn_cl_mem_read_yuv420sp(const ClCopyShape& shape, GpuMemory* from, ClPitches device, void* to,
                              const ClPitches& host);

// For sizes that come from a model: 2⁶² stands for all products from there on.
uint64_t bounded_product(std::initializer_list<uint64_t> factors);

// A kernel as its operator's state holds it: part of the format of models.
#pragma pack(push, 1)
struct TarnClKernelHandle {
    TarnClKernel* kernel;
    uint32_t x, y, z;                          // W, H and C of the first work size: tuning runs with them
    uint32_t local_x, local_y, local_z;        // used where all three are set, and divide the global size
    uint32_t variant;                          // which launch record and entry point
    uint32_t next_argument;                    // whoever binds sets it back to 0
    uint32_t extent3, extent5;                 // D and N of the first work size
    uint32_t tuned;                            // without a local size: the driver chooses one
    uint32_t reserved[5];
};
#pragma pack(pop)
static_assert(sizeof(TarnClKernelHandle) == 72 && offsetof(TarnClKernelHandle, tuned) == 48);
using TarnClKernelSlot = TarnClKernelHandle;

// Leaves the handle empty when there is no such kernel. Halves choose half precision.
void tarn_cl_kernel_create(TarnClKernelHandle* handle, const char* name, TarnDataType type);
bool tarn_cl_kernel_is(const TarnClKernelHandle* handle, std::string_view name);       // as it was asked for
int tarn_cl_kernel_set_arg(TarnClKernelHandle* handle, size_t size, const void* value);
// In elements, not in work items. A D or an N of 0 counts as 1.
int tarn_cl_kernel_set_work_size(TarnClKernelHandle* handle, uint32_t w, uint32_t h, uint32_t d, uint32_t c,
                                 uint32_t n);
size_t tarn_cl_kernel_work_group_limit(const TarnClKernelHandle* handle);      // in work items; 0: unknown
uint32_t tarn_cl_kernel_max_work_group(TarnClKernelHandle* handle);    // that, down to a power of two
int tarn_cl_kernel_run(TarnClKernelHandle* handle);                    // doesn't wait; an empty handle succeeds
void tarn_cl_kernel_release(TarnClKernelHandle* handle);

// Runs the bound kernel with many local sizes and notes the fastest in the handle, for its next work size. The second
// form is for a kernel with an argument of local memory, which holds a tile with its border.
void tarn_cl_kernel_tune(TarnClKernelHandle* handle);
void tarn_cl_kernel_tune_ex(TarnClKernelHandle* handle, int32_t local_memory_argument);

// A local size along x for a row of n elements; notes it in the handle too.
uint32_t tarn_cl_set_local_size_1d(uint32_t n, TarnClKernelHandle* handle);
// All bits set in the lanes that the last four of `channels` fill. Lanes have 16 bits for halves, else 32.
std::array<uint32_t, 4> tarn_cl_channel_tail_mask(uint32_t channels, TarnDataType type);
// Constants of bytes or int32 get memory of halves, and keep their type. 0, or 1 for want of memory.
int tarn_cl_tensors_to_fp16(TarnNet* net, TarnIndexList* constants);
