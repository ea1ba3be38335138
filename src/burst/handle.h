// What a burst's handle keeps.
#pragma once
#include <array>

#include "burst/burst.h"
#include "burst/fetch.h"

struct HDRPHandle {
    MemMgrHandle memory;
    uint32_t convMode;
    int threadMode = QHDRP_single_pass;
    QHDRP_Params params = {};
    std::array<QHDRP_Transform, VRL_MAX_FRAMES> transform = {};
    int refIndex = 0;
    __tag_rect validRect = {};   // px of the full frames
    int Error_HVX = 0;           // the region worker's failure; nothing clears it
};
