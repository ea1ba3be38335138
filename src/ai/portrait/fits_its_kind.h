// Whether the networks of a model take what its kind feeds them, and give what the kind reads. After this nothing that
// runs a model looks at a size again.
#pragma once
#include "ai/portrait/handle.h"

bool fits_its_kind(const QSegHandle& handle);
