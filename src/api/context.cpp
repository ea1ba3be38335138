#include "api/context.h"

#include <sys/mman.h>

#include <algorithm>

WorkBuffer::WorkBuffer(size_t size) : size_(size) {
    void* const mapping = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (mapping == MAP_FAILED) throw Fault(no_memory, "no working buffer of " + std::to_string(size) + " bytes");
    data_ = mapping;
}

WorkBuffer::~WorkBuffer() {
    if (data_) munmap(data_, size_);
}

int VrlContext::release_pipeline() {
    const int status = pipeline ? Tenebra_Uninit(std::exchange(pipeline, nullptr)) : nothing_to_do;
    MMemMgrDestroy(std::exchange(mem_mgr, nullptr));
    return status;
}

void VrlContext::end_burst() {
    std::ranges::fill(added, false);
    for (Buffer<uint16_t>& copy : copies) copy = {};
}

int32_t picture_height(int32_t width, int32_t height) {
    return height > 8 && int64_t{width} * height % 2048 == 0 && width % 64 != 0 ? height - 8 : height;
}
