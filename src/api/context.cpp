/*
 * Ends a pipeline before the manager whose memory it was given, and after a burst sets up a new
 * manager over the emptied buffer.
 */
#include "api/context.h"

#include <algorithm>

int VrlContext::release_pipeline() {
    const int status = pipeline ? Tenebra_Uninit(std::exchange(pipeline, nullptr)) : nothing_to_do;
    MMemMgrDestroy(std::exchange(mem_mgr, nullptr));
    return status;
}

void VrlContext::end_burst() {
    std::ranges::fill(added, false);
    for (Buffer<uint16_t>& copy : copies) copy = {};
    if (!mem_mgr) return;
    MMemMgrDestroy(mem_mgr);
    work_buffer.clear();
    mem_mgr = MMemMgrCreate(work_buffer.data(), work_buffer.size());
}

int32_t picture_height(int32_t width, int32_t height) {
    // 4000 x 3008 becomes 4000 x 3000.
    return height > 8 && int64_t{width} * height % 2048 == 0 && width % 64 != 0 ? height - 8 : height;
}
