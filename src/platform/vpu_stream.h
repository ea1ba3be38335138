// The stream of requests to the VPU: what the engine expects of "libvpu.so".
//
//     VpuRequest* request = stream->slots->acquire(stream, stream->slots->algorithm(stream, name), 0);
//
// Its objects are called through tables of slots: a class with a virtual destructor would shift them. Where a slot
// tells success, that is bit 0 of its result.
#pragma once
#include <cstddef>
#include <cstdint>

struct VpuAlgorithm;

// One buffer of a request.
struct VpuBuffer {
    uint32_t plane_count = 1;
    uint32_t descriptor, offset = 0, length, plane_size;
    uint32_t reserved[9] = {};
    uint32_t size, count = 1, port;
};
static_assert(sizeof(VpuBuffer) == 68 && offsetof(VpuBuffer, size) == 56);

struct VpuParameters {
    uint8_t bytes[26] = {0xff, 100, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xff, 0, 0, 0, 0xff, 0xff, 0xff, 0xff};
};

struct VpuRequest {
    struct Slots {
        void* unused[3];
        void (*add_buffer)(VpuRequest*, const VpuBuffer*);
        uint32_t (*set_property)(VpuRequest*, const void* property, uint32_t size);
        uint32_t (*set_parameters)(VpuRequest*, const VpuParameters*);
    };
    const Slots* slots;
};

struct VpuStream {
    struct Slots {
        VpuAlgorithm* (*algorithm)(VpuStream*, const char* name);      // null: unknown
        VpuRequest* (*acquire)(VpuStream*, VpuAlgorithm*, uint32_t);
        void (*release)(VpuStream*, VpuRequest*);
        void* unused[8];
        uint32_t (*queue)(VpuStream*, VpuRequest*, uint32_t);
        uint32_t (*wait)(VpuStream*, VpuRequest*);
        void* unused2[5];
        void (*destroy)(VpuStream*);
    };
    const Slots* slots;

    __attribute__((visibility("default"))) static VpuStream* createInstance();      // the library's: ask dlsym for it
};
static_assert(offsetof(VpuStream::Slots, queue) == 11 * sizeof(void*));
static_assert(offsetof(VpuStream::Slots, destroy) == 18 * sizeof(void*));

constexpr const char* vpu_create_instance_symbol = "_ZN9VpuStream14createInstanceEv";
constexpr const char* vpu_version_symbol = "_Z13getVPUVersionv";
