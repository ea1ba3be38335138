// What a record may ask of the plan of the pool, while it describes its layer.
#pragma once
#include "ops/frame/target.h"

namespace ops {
// The first output gets the first input's slot, which then lives as long as both.
void share_slot(Finishing& f);
}
