// What a burst's handle keeps, and which frames it takes.
#pragma once
#include <array>

#include "burst/burst.h"
#include "burst/fetch.h"
#include "common/raw_format.h"

struct HDRPHandle {
    MemMgrHandle memory;
    QHDRP_Params params;
    std::array<QHDRP_Transform, VRL_MAX_FRAMES> transform;
    int refIndex;
    __tag_rect validRect;      // px of the full frames
};

inline RawFormat format_of(const KVIMOFFSCREEN& frame) {
    const RawFormat format(frame.u32PixelArrayFormat);
    require(format.depth >= 10 && format.depth <= 14, unsupported_format);
    return format;
}
