// The compiled graph of a sub-network, as the layer's first constant holds it.
//
//     const SubnetBlob blob(net, layer);            // throws 2 where it is damaged, or doesn't fit the layer
#pragma once
#include <vector>

#include "ops/frame/layer.h"

namespace ops {
#pragma pack(push, 1)
struct SubnetHeader {
    uint32_t version;
    char magic[4];
    uint32_t mode, reserved;                  // of subtype 9
    uint32_t inputs, outputs;
    std::byte region[96];
    uint32_t payload;                         // where it begins; it ends with the blob
};
// One for each input follows the header, then one for each output.
struct SubnetDescriptor {
    std::byte reserved[20];
    uint32_t element_word;
    uint32_t dims[4];
    std::byte tail[88];
};
#pragma pack(pop)
static_assert(sizeof(SubnetHeader) == 124 && sizeof(SubnetDescriptor) == 128);

struct SubnetBlob {
    SubnetBlob(TarnNet* net, uint32_t layer);

    std::vector<const std::byte*> tails() const;      // of all descriptors

    const SubnetHeader* header;
    std::span<const SubnetDescriptor> descriptors;
    std::span<const std::byte> payload;
};
}
