// Writes what a burst comes with into a text file, for whoever looks into a bad picture.
//
// The property persist.vendor.norvale.vrl.dumprawinfo switches it on when it names this very version: "v6.12523".
// Files go to /data/vendor/camera/, one for each call of NOR_VRL_Process.
#pragma once
#include "api/context.h"

void dump_raw_info(const VrlContext& context, const VrlFaceInput* faces, int32_t scene_mode);
