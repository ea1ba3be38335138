// Memory that the host shares with an accelerator: one pool of at most 800 blocks for the process.
//
//     void* weights = dsp_malloc(size);                    // null on a phone with neither a DSP nor a VPU
//     tarn_shm_flush(weights, size);                       // before the device reads it
//     tarn_shm_free(weights);
//
// When the library is loaded, the pool takes the DSP's allocator if there is one, and else the VPU's.
// Any thread may call.
#pragma once
#include <cstdint>

void* dsp_malloc(uint32_t size);
void* tarn_shm_alloc_request(uint32_t size);   // the same, of the kind that the engine takes for itself
void tarn_shm_free(void* block);               // nothing for an address that isn't a block's

// Over the whole block, whatever the size says. False: it is a block of the pool, and its caches aren't in order.
bool tarn_shm_flush(const void* block, uint32_t size);
bool tarn_shm_invalidate(const void* block, uint32_t size);
void tarn_shm_barrier();                       // waits for any of the above that is under way

// Of the block that begins at the address; 0: none does.
uint32_t tarn_shm_is_block(const void* block);
uint32_t tarn_shm_block_size(const void* block);
uint32_t tarn_shm_block_handle(const void* block);

// Of the block that holds the address; 0: none does. A device counts from the block's handle.
uint32_t tarn_shm_block_kind(const void* address);             // 1: a request's
uint64_t tarn_shm_device_address(const void* address);
void* tarn_shm_host_address(uint64_t device_address);

// They run by themselves, when the library is loaded and when it goes.
void tarn_accel_init();
void tarn_accel_teardown();
void tarn_accel_fini();
