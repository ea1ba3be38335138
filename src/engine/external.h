// The head of an external object: a block of the caller's, which several nets may be attached to and share values in.
//
// As in a net's block, what lies inside is named by its distance from the start.
#pragma once
#include "engine/net_block.h"

#pragma pack(push, 1)
struct TarnExternal {
    static constexpr uint32_t takes_statistics = 1;    // of `flags`: else layers use those that the object holds
    static constexpr uint32_t wants_device_copy = 1;   // of `device_flags`

    uint32_t size;             // of the whole block, bytes
    uint32_t reserved[10];
    uint32_t backend;
    uint32_t reserved2[2];
    uint32_t flags;
    uint32_t device_flags;
    uint32_t entry_count, entries;     // where a word for each entry lies, which tells its place
    uint32_t device_copy;      // where the pointer to its copy on the GPU lies; that starts as null
};

// The statistics of one normalisation. The data of both tensors lie in the object.
struct TarnExternalEntry {
    uint32_t id;
    float factor;
    TarnTensor first, second;
};
#pragma pack(pop)
static_assert(offsetof(TarnExternal, backend) == 44 && offsetof(TarnExternal, flags) == 56);
static_assert(offsetof(TarnExternal, entry_count) == 64 && offsetof(TarnExternal, device_copy) == 72);
