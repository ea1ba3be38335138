// What a burst's handle keeps, and how its frames are read.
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

struct RawFormat {
    int32_t depth, pattern;
};
inline RawFormat format_of(const KVIMOFFSCREEN& frame) {
    RawFormat format = {0, 0};
    parse_raw_format(frame.u32PixelArrayFormat, &format.depth, &format.pattern);
    require(format.depth >= 10 && format.depth <= 14, unsupported_format);
    return format;
}

inline Out16 samples(const KVIMOFFSCREEN& frame) {
    const int pitch = frame.i32Pitch[0] ? frame.i32Pitch[0] / 2 : frame.i32Width;
    return {reinterpret_cast<uint16_t*>(frame.pu8Plane[0]), frame.i32Height, frame.i32Width, pitch};
}
