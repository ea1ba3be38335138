// The places that a bilinear resize on Vulkan reads, as a table in its net's arena.
#pragma once
#include "engine/net_block.h"

namespace ops {
// For each column of the output, then for each row: the two samples of the input as int32, and as a float how near the
// second it lies. The float record's state gets the table's offset, behind its pipeline. 1: the arena is full.
int vk_resize_bilinear_coord_table(TarnNet* net, uint32_t state, uint32_t layer);
}
