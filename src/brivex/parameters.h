// What a run is told: printed, checked, and fitted to the camera mode.
//
//     const __tag_rect crop = brivex_check(md);       // throws Fault(bad_argument), with a line in the log
#pragma once
#include "brivex/brivex.h"

// No frame has been touched yet when it refuses. Returns the part of the frames that is worked on: its sides are
// multiples of 16, and its first cell is blue, green / green, red.
__tag_rect brivex_check(qm_brivex_param* md);

inline bool wants_lens_shading(const qm_brivex_param& md) {
    return md.stepmask & step_lens_shading && md.lsctable.i32Width >= 3 && md.lsctable.i32Height >= 3;
}
