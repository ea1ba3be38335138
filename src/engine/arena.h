// Memory inside a net's block, and the small containers that live in it.
//
// First fit over a list of free extents that is stored at the very end of the block and grows downward: the entry
// nearest the end is the lowest extent, the last one reaches up to the list itself.
//
//     uint32_t record = tarn_arena_alloc(net, 112);        // 0: the block is full
//     tarn_arena_free(net, record, 112);
//
// A block belongs to one thread at a time.
#pragma once
#include "engine/net_block.h"

// Null for a block that can't hold anything. Sizes count in steps of 8 bytes.
TarnNet* tarn_arena_init(void* block, uint32_t size);
uint32_t tarn_arena_alloc(TarnNet* net, uint32_t size);
void tarn_arena_free(TarnNet* net, uint32_t offset, uint32_t size);
void tarn_arena_dump(TarnNet* net);

// Zeroed entries. 1: the block is full.
int tarn_list_alloc(TarnNet* net, TarnIndexList* list, uint32_t count);
void tarn_list_free(TarnNet* net, TarnIndexList* list);

// Grows on its own; when the block is full, an insertion changes nothing. Zeros are never stored.
void tarn_vec_init(TarnNet* net, TarnArenaVector* vector, uint32_t capacity);
void tarn_vec_free(TarnNet* net, TarnArenaVector* vector);
void tarn_vec_insert(TarnNet* net, TarnArenaVector* vector, uint32_t position, uint32_t value);
void tarn_vec_erase(TarnNet* net, TarnArenaVector* vector, uint32_t position);
void tarn_vec_shrink(TarnNet* net, TarnArenaVector* vector);
int tarn_vec_contains(TarnNet* net, const TarnArenaVector* vector, uint32_t value);
// False: the block is full.
inline bool append(TarnNet* net, TarnArenaVector* vector, uint32_t value) {
    const uint32_t before = vector->size;
    tarn_vec_insert(net, vector, before, value);
    return vector->size > before;
}

// First fit over any range of addresses, in steps of 4; the list itself is named by its place in the block.
void tarn_freelist_init(TarnNet* net, uint32_t list, uint32_t base, uint32_t size);
uint32_t tarn_freelist_alloc(TarnNet* net, uint32_t list, uint32_t size);
void tarn_freelist_free(TarnNet* net, uint32_t list, uint32_t offset, uint32_t size);
void tarn_freelist_destroy(TarnNet* net, uint32_t list);
void tarn_freelist_dump(TarnNet* net, uint32_t list);
