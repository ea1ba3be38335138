// The base library's memory. A manager hands out blocks of a buffer that its maker owns; a null manager stands
// for the process heap. Every block is aligned to 16 bytes.
//
//     MemMgrHandle manager = MMemMgrCreate(buffer, size);      // null when it can't manage the buffer
//     void* block = MMemAlloc(manager, 4096);                  // null when the buffer is full
//     MMemFree(manager, block);
//     MMemMgrDestroy(manager);                                 // its blocks end with it
//
// Code of our own takes its memory through Buffer (common/buffer.h), which frees it on every way out.
#pragma once
#include <cstddef>

struct MemMgr;
using MemMgrHandle = MemMgr*;

extern "C" {
MemMgrHandle MMemMgrCreate(void* buffer, size_t size);
void MMemMgrDestroy(MemMgrHandle manager);
void* MMemAlloc(MemMgrHandle manager, size_t size);
void MMemFree(MemMgrHandle manager, void* block);
void* MMemCpy(void* to, const void* from, size_t size);
void* MMemSet(void* to, int value, size_t size);
}

#ifndef NORVALE_WITH_TAMRIN
// What tests ask of our own functions, which stand in wherever the base library is missing.
namespace host {
// The n-th allocation from now on fails, once, wherever it comes from; 0: none. Returns how many were asked for
// since the last call.
int fail_allocation(int n);
// From now on blocks of the heap lie so many bytes beyond a multiple of 16. Call it while none is held.
void shift_blocks(int bytes);
// Blocks of a manager, or of the heap, that are still held. Those that a manager ended with count as the heap's.
int blocks_held(MemMgrHandle manager = nullptr);
}
#endif
