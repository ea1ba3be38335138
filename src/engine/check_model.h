// Whether a model from outside may be run: a damaged one must never lead the engine out of its block.
//
// Back ends that run layers themselves call it first of all. From then on every reference between records holds, no two
// records overlap, and no pointer is left that was stored with the model. What an operator's parameters say is the
// operator's own to check.
//
//     if (const int status = check_model(net)) return status;      // 2: a record that isn't built here, 5: damaged
#pragma once
#include "engine/net_block.h"

int check_model(TarnNet* net);
