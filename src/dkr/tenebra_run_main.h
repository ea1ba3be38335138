// The stages of one burst, in their order.
#pragma once
#include <vector>

#include "common/records.h"
#include "dkr/state.h"

// The caller's frames in his order, and those that the run works on: the same ones, or what became of a tripod burst.
int Tenebra_Run_Main(MemMgrHandle memory, TenebraState& state, const std::vector<_tag_RAWImage>& input,
                     const std::vector<_tag_RAWImage>& working, TenebraInitParam& setup, KVIMOFFSCREEN& output,
                     const Cancel& cancel);
