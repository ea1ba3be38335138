// The block of a net that is being built: it grows with the net. Places in it stay; pointers last until it grows.
#pragma once
#include <vector>

#include "engine/net_block.h"

namespace ops {
class GrowingBlock {
public:
    GrowingBlock();                                 // with the header of an empty net

    TarnNet* net() const { return reinterpret_cast<TarnNet*>(const_cast<std::byte*>(bytes.data())); }
    // Afterwards there is room for one more layer, and for the plan of all tensors.
    void make_room();
    // What is free at the end goes, but for a little that a net may want while it lives.
    std::vector<std::byte> close() &&;

private:
    std::vector<std::byte> bytes;
};
}
