// What a Vulkan record keeps in its layer's state. States are a stored format, and start as zeros behind their tag.
//
//     struct State {
//         Word tag;
//         VulkanScratch padded;
//         VulkanPipeline padding, main;
//         void list(VulkanHandles each) { each(padded, padding, main); }     // all that points anywhere
//     };
#pragma once
#include "engine/net_block.h"
#include "engine/vulkan/size.h"

struct TarnVkMemory;
struct TarnVkPipeline;

namespace ops {
#pragma pack(push, 1)
struct VulkanPipeline {
    TarnVkPipeline* object;
};
struct VulkanBuffer {                 // the state's own
    TarnVkMemory* memory;
};
struct VulkanScratch {                // the pool's
    TarnVkMemory* memory;
};
#pragma pack(pop)

// Clears handles: those that a model brings are only forgotten, those of a prepared layer destroyed.
class VulkanHandles {
public:
    enum Origin { stored, prepared };
    explicit VulkanHandles(Origin origin) : origin(origin) {}
    template <class... Handles> void operator()(Handles&... handles) const { (clear(handles), ...); }

private:
    void clear(VulkanPipeline& pipeline) const;
    void clear(VulkanBuffer& buffer) const;
    void clear(VulkanScratch& scratch) const { scratch.memory = nullptr; }
    Origin origin;
};

#pragma pack(push, 1)
// Of a record with one pass, where it has nothing else.
struct VulkanState {
    Word tag;
    VulkanPipeline pipeline;
    TarnVkSize local;                 // zeros: not chosen yet
    void list(VulkanHandles each) { each(pipeline); }
};
// Of a record with a pass for each item of each of its parts: the sources of a concat, the pieces of a slice.
struct VulkanPartsState {
    static constexpr uint32_t most_passes = 8;
    Word tag;
    VulkanPipeline pipelines[most_passes];
    TarnVkSize locals[most_passes];   // one for each part

    void list(VulkanHandles each) {
        for (VulkanPipeline& pipeline : pipelines) each(pipeline);
    }
};
#pragma pack(pop)
}
