/*
 * Maps, clears and unmaps anonymous memory, with the length rounded up to whole large pages each
 * time.
 */
#include "common/mapping.h"

#include "common/check.h"
#include "platform/pages.h"

namespace {
// Linux lays mappings of whole large pages where such pages can lie.
size_t in_large_pages(size_t size) { return (size + large_page - 1) / large_page * large_page; }
}

Mapping::Mapping(size_t size) : size_(size) {
    const size_t whole = in_large_pages(size);
    void* const mapping = mmap(nullptr, whole, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    // A size of 0 ends here too, since mmap refuses an empty length.
    if (mapping == MAP_FAILED) throw Fault(no_memory, "no mapping of " + std::to_string(size) + " bytes");
    data_ = mapping;
    prefer_large_pages(data_, whole);
}

Mapping::~Mapping() {
    // The length must be rounded as it was for mmap, or the tail would stay mapped.
    if (data_) munmap(data_, in_large_pages(size_));
}

void Mapping::clear() { give_back_pages(data_, in_large_pages(size_)); }
