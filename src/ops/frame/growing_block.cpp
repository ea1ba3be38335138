#include "ops/frame/growing_block.h"

#include <algorithm>
#include <cstring>

#include "engine/arena.h"
#include "engine/registry.h"

namespace ops {
namespace {
constexpr uint32_t first_block = 256 << 10, spare = 64 << 10;    // bytes; no layer takes as much as is kept spare
constexpr uint32_t for_each_tensor = 256;     // bytes for its place in the plan, and lists that grow

TarnExtent& last_extent(TarnNet* net) { return *at<TarnExtent>(net, net->size - 8 * net->free_count); }
}

GrowingBlock::GrowingBlock() : bytes(first_block) {
    TarnNet* const n = tarn_arena_init(bytes.data(), first_block);
    tarn_arena_alloc(n, sizeof(TarnNet) - 8);                    // the header lies where the arena begins
    std::copy_n(tarn_op_registry()->version, 4, n->version);
    tarn_freelist_init(n, offsetof(TarnNet, parameter_heap), 8 + sizeof(TarnWeights), 0xc0000000);
    n->flags = inputs_changed | outputs_changed | must_reshape | has_extension;
    n->extension = 2;
}

// The list of free extents lies at the block's end, and moves with it.
void GrowingBlock::make_room() {
    while (last_extent(net()).size < spare + for_each_tensor * net()->tensors.size) {
        const uint32_t size = net()->size, list = 8 * net()->free_count;
        bytes.resize(2 * size_t{size});
        std::memcpy(&bytes[2 * size_t{size} - list], &bytes[size - list], list);
        net()->size = 2 * size;
        last_extent(net()).size += size;
    }
}

std::vector<std::byte> GrowingBlock::close() && {
    TarnNet* const n = net();
    n->arena_start = last_extent(n).offset;
    n->size = n->arena_start + 1024;
    n->free_count = 1;
    bytes.resize(n->size);
    return std::move(bytes);
}
}
