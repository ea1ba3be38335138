// The block that a net lives in, from its model: header, layers, tensors and kernel states.
//
// A model's graph is copied into memory and used in place. Everything inside refers to everything else by its distance
// from the start of the block, so the same bytes work at any address; distance 0 stands for "none".
//
//     TarnTensor& tensor = *at<TarnTensor>(net, first(net, layer.inputs));
//     for (const uint32_t layer : entries(net, net->layers)) ...
//
// These records are a stored format: packed, some fields unaligned. Never point an ordinary type at them.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

struct TarnRuntimeTable;
struct TarnDevice;

// The low four bits are the bytes of one element.
enum class TarnDataType : uint32_t { none = 0, f32 = 20, f16 = 34, u8 = 49, i32 = 68, i16 = 82 };
constexpr uint32_t element_size(TarnDataType type) { return uint32_t(type) & 15; }

enum class TarnBackendId : uint32_t { none = 0, cpu = 2, opencl = 3, hexagon = 4, vpu = 6, vulkan = 13 };

// How a tensor's elements follow one another. Packed weights have further codes.
enum class TarnLayout : uint32_t {
    nchw = 0, plain = 2, nhwc = 4, ncdhw = 18, ndhwc = 19,
    packed_1x1 = 35, packed_3x3 = 36, packed_3x3_stride_2 = 37, winograd_3x3 = 38,      // weights of convolutions
    nv21 = 16, nv12 = 17, yv12 = 23, i420 = 24, i422 = 25, yuyv = 26, uyvy = 46,        // a camera's image, and
    y_plane = 39, u_plane = 40, v_plane = 41, uv_plane = 42, vu_plane = 43,             // its planes one by one
};
constexpr bool is_semi_planar(TarnLayout layout) { return layout == TarnLayout::nv21 || layout == TarnLayout::nv12; }

// What the engine's functions return, unless they say otherwise.
enum TarnStatus : int {
    tarn_ok = 0,
    tarn_no_room = 1,            // a buffer is too small, or memory is exhausted
    tarn_bad_argument = 2,       // also a layer that can't be what it says
    tarn_no_backend = 3,         // also a kernel that the GPU doesn't have
    tarn_mismatch = 5,           // model, weights, workspace or version don't fit one another
    tarn_interrupted = 6,
    tarn_no_data = 7,            // a run without weights, workspace or a caller's buffer, or one that the GPU fails
    tarn_no_plan = 8,            // for a partial run
    tarn_no_opencl = 9,          // its runtime can't be set up
    tarn_not_completed = 100,    // a request to the VPU
    tarn_unsupported = 101,      // by this back end
    tarn_busy = 1000,            // another thread runs this net on the DSP
};

#pragma pack(push, 1)

struct Word {
    uint32_t value = 0;
    Word() = default;
    constexpr Word(uint32_t v) : value(v) {}
    constexpr operator uint32_t() const { return value; }
};

// Up to one entry lies in the record itself; of two or more, value is where they are.
struct TarnIndexList {
    Word value;
    uint32_t count = 0;
};

struct TarnArenaVector {
    uint32_t capacity, size, offset;
};

// Free extents of an address range of its own, such as the workspace.
struct TarnFreeList {
    uint32_t capacity, count, storage;
};

struct TarnExtent {
    uint32_t offset, size;
};

// Dimensions are always stored as N, C, H, W, D.
enum Dimension { dim_n, dim_c, dim_h, dim_w, dim_d, dimensions };

// The unions hold what means one thing on one back end and another elsewhere.
struct TarnTensor {
    uint32_t backend_word[2];
    union {
        uint32_t data;          // constants, everywhere: from 8 bytes before the weights blob on
        uint32_t slot;          // else, on CPU, OpenCL and Vulkan: 1 + the planned block, or slot of the pool; 0: none
    };
    uint32_t reserved;
    TarnDataType type;
    TarnLayout layout;
    union {
        uint32_t align[5];      // CPU: [1] rounds a plane, [3] a row, [4] a row of five dimensions, in elements
        uint32_t extent[5];     // OpenCL: the storage; [0] the row pitch, [0] × [1] the plane, in elements
    };
    int32_t dims[dimensions];
    float scale;
    int32_t zero_point;
    uint64_t reserved2;
    union {
        void* host;             // CPU
        void* device;           // a memory object of the GPU
    };
    uint32_t producer;          // the layer that writes it
    union {
        uint32_t planned_size;  // CPU: bytes that the memory plan holds for it; stored as 0: for the stored shape
        uint32_t alias;         // OpenCL images: the place in the shared buffer
    };
    uint32_t backend_words[4];
};
static_assert(sizeof(TarnTensor) == 112 && offsetof(TarnTensor, align) == 24 && offsetof(TarnTensor, dims) == 44);
static_assert(offsetof(TarnTensor, host) == 80 && offsetof(TarnTensor, planned_size) == 92);

// What every layer begins with; the parameters of its operator follow.
struct TarnLayer {
    Word type;                  // reference to its operator type
    uint32_t state;             // of the kernel that runs it; 0: none chosen
    TarnIndexList outputs, inputs;
    TarnIndexList constants;    // weights, bias, slopes: they belong to the layer
};
static_assert(sizeof(TarnLayer) == 32);

enum NetFlags : uint32_t {
    inputs_changed = 1, outputs_changed = 2, must_reshape = 4,
    owns_workspace = 32, has_subnet = 64, runs_partially = 128,
    has_extension = 0x10000000,   // options, scalars, the external object, partial runs
};

struct TarnNet {
    uint32_t size;              // of the block: the arena's end
    uint32_t free_count;        // extents of the arena; 1 in a stored model
    const TarnRuntimeTable* runtime;
    uint32_t version[4];        // of the engine that wrote the model: major, minor, patch, build
    uint64_t model_id;          // that of the weights
    uint32_t arena_start;       // where the stored records end
    TarnBackendId backend;
    TarnDevice* device;
    uint64_t weights;           // address, less 8: offsets into both begin at 8
    uint64_t workspace;
    uint32_t weights_size;
    TarnFreeList parameter_heap;
    uint32_t workspace_size;    // bytes that the model needs
    TarnFreeList workspace_heap;
    TarnArenaVector tensors, inputs, layers, outputs;   // each in the order of execution
    uint32_t net_state;         // the back end's own record; 0: nothing gets prepared
    uint32_t flags;
    const void* options;
    uint32_t extension;         // 0 none, 1 external objects, 2 partial runs too
    TarnArenaVector scalar_ids, scalar_values;          // ids ascend; values are places in the block
    union {
        uint32_t workspace_tensor;  // CPU: the one that layers work in; 0: none
        uint32_t shared_buffer;     // OpenCL images: bytes of the buffer that tensors alias
    };
    void* external;
    TarnArenaVector partial_inputs, partial_layers, partial_outputs;
};
static_assert(sizeof(TarnNet) == 244 && offsetof(TarnNet, weights) == 56 && offsetof(TarnNet, tensors) == 104);
static_assert(offsetof(TarnNet, net_state) == 152 && offsetof(TarnNet, extension) == 168 &&
              offsetof(TarnNet, external) == 200);

struct TarnWeights {
    uint32_t version[4];
    uint64_t model_id;
    uint8_t reserved[104];      // then the data
};
static_assert(sizeof(TarnWeights) == 128);

#pragma pack(pop)

constexpr uint32_t round_up(uint32_t n, uint32_t step) { return (n + step - 1) / step * step; }

template <class T> T* at(TarnNet* net, uint32_t offset) {
    static_assert(alignof(T) == 1, "only packed records lie in the block");
    return reinterpret_cast<T*>(reinterpret_cast<std::byte*>(net) + offset);
}

inline std::span<Word> entries(TarnNet* net, const TarnArenaVector& vector) {
    return {at<Word>(net, vector.offset), vector.size};
}
inline std::span<Word> entries(TarnNet* net, TarnIndexList& list) {
    return {list.count == 1 ? &list.value : at<Word>(net, list.value), list.count};
}
inline uint32_t first(TarnNet* net, TarnIndexList& list) { return list.count ? uint32_t(entries(net, list)[0]) : 0; }

inline bool has_flag(const TarnNet* net, uint32_t flag) { return (net->flags & flag) != 0; }
