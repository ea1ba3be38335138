// Buffers of ION, mapped into the process. The libraries are loaded (library.h).
//
// All but the last two answer 1, or 0 for a failure; allocating and freeing then say why on standard output.
#pragma once
#include <cstdint>

int tarn_ion_alloc(int client, int32_t size, int32_t alignment, int32_t cached, uint32_t* descriptor, void** address);
int tarn_ion_free(int client, int32_t size, uint32_t descriptor, void* address);

int tarn_ion_cache_flush(int client, uint32_t descriptor, void* address, uint32_t size);        // before a device reads
int tarn_ion_cache_invalidate(int client, uint32_t descriptor, void* address, uint32_t size);   // after it has written

int tarn_ion_open_nn();                        // a client, or −1
int tarn_ion_close(int client);                // 0
