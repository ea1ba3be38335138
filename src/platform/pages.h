// The memory behind a large buffer, wherever that comes from. Only pages that lie wholly inside it are touched.
//
//     prefer_large_pages(buffer, size);      // before its first use: fewer faults, where the system has such pages
//     give_back_pages(buffer, size);         // the buffer stays, what it holds doesn't
#pragma once
#include <sys/mman.h>

#include <cstddef>
#include <cstdint>

constexpr size_t large_page = 2 << 20;

inline void advise_pages(void* buffer, size_t size, int advice) {
    constexpr uintptr_t page = 16384;         // the largest that phones have
    const uintptr_t start = (reinterpret_cast<uintptr_t>(buffer) + page - 1) / page * page;
    const uintptr_t end = (reinterpret_cast<uintptr_t>(buffer) + size) / page * page;
    if (start < end) madvise(reinterpret_cast<void*>(start), end - start, advice);
}
inline void prefer_large_pages(void* buffer, size_t size) { advise_pages(buffer, size, MADV_HUGEPAGE); }
inline void give_back_pages(void* buffer, size_t size) { advise_pages(buffer, size, MADV_DONTNEED); }
