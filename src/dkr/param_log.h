// Says in the log what goes into a run, from level 1 on.
#pragma once
#include <vector>

#include "common/records.h"
#include "dkr/state.h"

// 2: a frame or the output hasn't the size of the set-up.
int param_log(MemMgrHandle memory, const TenebraState& state, const std::vector<_tag_RAWImage>& frames,
              const TenebraInitParam& setup, const KVIMOFFSCREEN& output);
