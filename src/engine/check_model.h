// Whether a model from outside may be run: a damaged one must never lead the engine out of its block.
//
// Back ends that run layers themselves call it first of all. From then on every reference between records holds, no two
// records overlap, and no pointer is left that was stored with the model. What an operator's parameters say is the
// operator's own to check.
//
//     if (const int status = check_model(net)) return status;      // 2: a record that isn't built here, 5: damaged
#pragma once
#include "engine/net_block.h"

int check_model(TarnNet* net);
// For back ends that hand the whole net to a device: only what the host itself reads. That is the layers at the edges,
// the outputs' tensors, and the places of scalars.
int check_edges(TarnNet* net);

// What a record's `survey` works with. That function takes the parts of the block that its state refers to before it
// reads them, clears the pointers that were stored, and throws a Fault for what can't be. The net's tensors have been
// taken before the net state is surveyed, and both of them, with the layer, before a kernel's state.
class ModelPieces {
public:
    virtual void take(uint32_t offset, uint64_t size) = 0;           // inside the block, and nobody else's
    virtual void take_vector(const TarnArenaVector& vector) = 0;

protected:
    ~ModelPieces() = default;
};
