// Keeps the masks of a film from flickering: each is drawn towards the one before, then cleaned of specks.
//
// The first mask is only kept. 5: the handle doesn't ask for it; 2: its work size isn't that of the mask; 3: an odd
// side; 4: no memory. After any of these the mask before is still the older one.
#pragma once
#include "ai/portrait/handle.h"

int QSEG_TemporalSmooth(QSegHandle& handle, uint8_t* mask);
