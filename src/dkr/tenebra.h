// The night pipeline: sets itself up once, then turns any number of bursts into one clean RAW frame each.
//
//     TenebraState* state = nullptr;
//     int status = Tenebra_Init(memory, &state, &setup);
//     status = Tenebra_Run(memory, state, frames, &setup, &output, {callback, user_data});
//     Tenebra_Uninit(state);                     // after a failed Tenebra_Init too
//
// Settings of the run in progress are process-wide (common/settings.h): one call at a time.
#pragma once
#include <vector>

#include "common/records.h"
#include "dkr/camera_state.h"
#include "dkr/state.h"

const LibVersion* Tenebra_GetVersion();

int Tenebra_Init(MemMgrHandle memory, TenebraState** state, TenebraInitParam* setup);
int Tenebra_Uninit(TenebraState* state);

// Frames are packed: rows follow one another without a gap. The pipeline works on their samples in place. The output
// has their size and format. A run that ends early leaves there what its last stage wrote, which may have 14 bits.
int Tenebra_Run(MemMgrHandle memory, TenebraState* state, const std::vector<_tag_RAWImage>& frames,
                TenebraInitParam* setup, KVIMOFFSCREEN* output, const Cancel& cancel);

// A burst from a tripod has three exposures, of which the normal one comes last. Makes of it what a hand-held burst
// looks like; 2 when the number of frames leaves no normal one.
int tripodInput2Hand(const std::vector<_tag_RAWImage>& frames, std::vector<_tag_RAWImage>& hand);
