#include "case.h"

Cases detection_cases() { return {}; }
